// GenerateDSM OPTIONS ANSWER: finds the ground that pairs of photos show, and writes it as a point cloud.
#include "dense/generate/ground_cells.h"
#include "dense/generate/read_photo.h"
#include "dense/las_writer.h"
#include "dense/task.h"

#include <vexa/runtime.h>

#include "platform/com/error.h"
#include "platform/com/text.h"

#include <opencv2/core/utility.hpp>

#include <filesystem>

namespace vexa {
namespace {

void generate(const Task& task) {
    if (equalNoCase(textIn(task.json, "method"), "ETM"))
        fail(E_INVALIDARG, "With the method ETM, nothing is known of the cameras: take SGM.");
    // One program runs for each core.
    cv::setNumThreads(1);
    check(LoadServer((std::filesystem::read_symlink("/proc/self/exe").parent_path() / "libvexaraster.so").c_str()));
    const Photo left = readPhoto(objectIn(task.json, "limage")), right = readPhoto(objectIn(task.json, "rimage"));
    GroundCells cells(task.cell);
    matchPair(left, right, {.cell = task.cell, .area = task.extent},
              [&](const MatchedPoint& point) { cells.add(point); });
    LasWriter cloud(task.output, task.reference, task.extent, task.cell);
    cells.forEach([&](const MatchedPoint& point) {
        const auto& [x, y, z] = point.place;
        LasPoint las{{x, y, z}, 0};
        for (size_t band = 0; band < 3; ++band) las.color[band] = static_cast<uint16_t>(point.color[band] * 257);
        cloud.add(las);
    });
    cloud.finish();
}

}  // namespace
}  // namespace vexa

int main(int count, char** words) { return vexa::runTask(count, words, "GenerateDSM", vexa::generate); }
