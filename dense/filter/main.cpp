// FilterDSM OPTIONS ANSWER: finds the ground among the points of a tile.
#include "dense/filter/ground_points.h"
#include "dense/task.h"

int main(int count, char** words) { return vexa::runTask(count, words, "FilterDSM", vexa::classifyGround); }
