// FuseDSM OPTIONS ANSWER: joins the clouds of all pairs of photos into that of one tile.
#include "dense/fuse/fused_cloud.h"
#include "dense/las_writer.h"
#include "dense/task.h"

int main(int count, char** words) {
    return vexa::runTask(count, words, "FuseDSM", [](const vexa::Task& task) { vexa::fuseClouds(task); });
}
