#include "platform/mosaic/moved_images.h"

#include "platform/core/path.h"
#include "platform/raster_store/path_tests.h"

#include <bit>
#include <cmath>

namespace vexa {
namespace {

// Ignores differences of two seconds, to which archives and some disks round times, and of whole hours, because they
// may store the local time of another zone.
bool areSameTime(int64_t a, int64_t b) {
    const double seconds = static_cast<double>(a - b) / 1e9;
    return std::abs(std::remainder(seconds, 3600)) <= 2 && std::abs(seconds) < 86400;
}

}  // namespace

ImageMark markOf(const ItemRecord& image) {
    const std::string &path = image.raster.path, file = ExtractFileName(path);
    std::string name = splitPath(path).name;
    if (file != path) {
        name = path;
        name.erase(path.find(file), file.size());
    }
    const GridGeometry grid = image.raster.grid();
    return {name, std::bit_cast<int64_t>(grid.left), std::bit_cast<int64_t>(grid.top)};
}

// Copies often lose their time, but two packed files hardly ever have the same size by chance. Rows of older versions
// have only the stamp of all files of an image.
bool MovedImages::MissingFile::isSame(const ItemRecord& image) const {
    if (content == 0) return stamp != 0 && stamp == image.stamp;
    return content == image.content && (!image.raster.compression.empty() || areSameTime(time, image.time));
}

void MovedImages::add(int64_t row, const ItemRecord& missingImage) {
    missingFiles_.emplace(markOf(missingImage),
                          MissingFile{row, missingImage.content, missingImage.time, missingImage.stamp});
}

int64_t MovedImages::popRowOf(const ImageMark& mark, const ItemRecord& image) {
    auto match = missingFiles_.end();
    for (auto [file, end] = missingFiles_.equal_range(mark); file != end; ++file) {
        if (!file->second.isSame(image)) continue;
        if (match != missingFiles_.end()) return 0;
        match = file;
    }
    return match == missingFiles_.end() ? 0 : missingFiles_.extract(match).mapped().row;
}

}  // namespace vexa
