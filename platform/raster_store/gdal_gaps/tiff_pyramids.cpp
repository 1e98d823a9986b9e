#include "platform/raster_store/gdal_gaps/tiff_pyramids.h"

#include "platform/raster_store/gdal_gaps/tiff_file.h"

#include <set>

namespace vexa {

namespace {

constexpr uint64_t reduced = 1, mask = 4;  // what a directory's image is

// Takes the directories of all images of a kind out of the chain. The bytes stay in the file.
bool dropImages(const std::string& path, uint64_t kind) {
    TiffFile file(path);
    if (!file) return false;
    const auto isOfKind = [&](uint64_t directory) {
        const auto [place, width] = file.kindOf(directory);
        return (file.number(place, width) & kind) != 0;
    };

    std::vector<std::pair<uint64_t, std::string>> changes;  // links with their new targets
    std::set<uint64_t> directories;
    bool hasSkipped = false;
    uint64_t link = file.linkToFirst();
    for (uint64_t directory = file.number(link, file.placeWidth()); directory != TiffFile::noDirectory;) {
        const uint64_t behind = file.linkBehind(directory), nextDirectory = file.number(behind, file.placeWidth());
        const bool goes = !directories.empty() && isOfKind(directory);     // the first directory is the raster itself
        if (!file || !directories.insert(directory).second) return false;  // it is damaged
        if (!goes) {
            if (hasSkipped) changes.emplace_back(link, file.placeAsBytes(directory));
            link = behind;
        }
        hasSkipped = goes;
        directory = nextDirectory;
    }
    if (hasSkipped) changes.emplace_back(link, file.placeAsBytes(TiffFile::noDirectory));
    if (changes.empty()) return false;
    file.write(changes);
    return true;
}

}  // namespace

bool dropTiffPyramids(const std::string& path) { return dropImages(path, reduced); }
bool dropTiffMask(const std::string& path) { return dropImages(path, mask); }

}  // namespace vexa
