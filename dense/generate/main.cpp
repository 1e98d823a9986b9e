// GenerateDSM OPTIONS ANSWER: finds the ground that photos show, and writes it as a point cloud.
#include "dense/generate/matched_cloud.h"

#include <vexa/runtime.h>

#include "platform/com/error.h"

#include <opencv2/core/utility.hpp>

#include <filesystem>

int main(int count, char** words) {
    cv::setNumThreads(1);  // as many programs run as there are cores
    return vexa::runTask(count, words, "GenerateDSM", [](const vexa::Task& task) {
        // Chains of functions are classes of the raster library.
        const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
        vexa::check(vexa::LoadServer((folder / "libvexaraster.so").c_str()));
        try {
            vexa::matchPhotos(task);
        } catch (const cv::Exception& error) {
            if (error.code == cv::Error::StsNoMem) throw std::bad_alloc();
            throw;
        }
    });
}
