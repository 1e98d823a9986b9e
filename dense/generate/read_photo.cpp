#include "dense/generate/read_photo.h"

#include "adjustment_engine/documents.h"
#include "platform/com/error.h"
#include "platform/com/variant.h"
#include "platform/core/path.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/raster_source.h"

#include <nlohmann/json.hpp>

#include <algorithm>

namespace vexa {
namespace {

// The file behind a chain of functions, which itself has a name that nobody knows.
std::string knownName(const std::string& path, std::shared_ptr<const PixelSource> source) {
    for (Origin next; (next = source->originOf(1)).source;) source = next.source;
    const auto file = std::dynamic_pointer_cast<const RasterSource>(source);
    return splitPath(file ? file->path() : path).name;
}

void copyRow(const std::vector<const uint8_t*>& bands, cv::Mat& pixels, int row) {
    uint8_t* target = pixels.ptr(row);
    const auto columns = static_cast<size_t>(pixels.cols);
    if (bands.size() == 1) {
        std::copy_n(bands[0], columns, target);
        return;
    }
    for (size_t i = 0; i < columns; ++i)
        for (size_t band = 0; band < 3; ++band) *target++ = bands[band][i];
}

// Fills in whole rows, a part at a time, so that no second copy of the photo is in memory.
void readPixels(const PixelSource& source, cv::Mat& pixels, cv::Mat1b& mask) {
    const SourceShape shape = *source.shape();
    const int columns = shape.grid.columns, rows = shape.grid.rows;
    const size_t count = shape.bands.size() < 3 ? 1 : 3;
    pixels.create(rows, columns, count == 1 ? CV_8UC1 : CV_8UC3);
    const int atOnce = std::max(512, shape.blockHeight);
    for (int top = 0; top < rows; top += atOnce) {
        const int height = std::min(atOnce, rows - top);
        const OwnedPlanes planes(columns, height, count, PT_U8);
        source.read(1, {0.0, static_cast<double>(top), static_cast<double>(columns), static_cast<double>(height)},
                    planes);
        std::vector<const uint8_t*> bands;
        for (const Plane& plane : planes) bands.push_back(static_cast<const uint8_t*>(plane.pixels));
        for (int row = 0; row < height; ++row) {
            copyRow(bands, pixels, top + row);
            for (const uint8_t*& band : bands) band += columns;
        }
        for (const Plane& plane : planes) {
            if (plane.mask.allValid()) continue;
            if (mask.empty()) mask = cv::Mat1b(rows, columns, uint8_t{255});
            plane.mask.forEachRun(false, 0, plane.size(), [&](size_t first, size_t end) {
                std::fill_n(mask[top] + first, end - first, uint8_t{0});
            });
        }
    }
}

}  // namespace

Photo readPhoto(const Json& image) {
    const std::string path = textIn(image, names::name);
    std::string name = splitPath(path).name;
    try {
        const auto source = pixelsBehind(Variant(path));
        name = knownName(path, source);
        const Json& model = objectIn(image, names::model);
        if (textIn(model, names::type) != names::frame)
            fail(E_INVALIDARG, "only photos of frame cameras can be matched");
        const GridGeometry grid = source->shape()->grid;
        Photo photo{PhotoRays(model, grid.columns, grid.rows), {}, {}};
        readPixels(*source, photo.pixels, photo.mask);
        return photo;
    } catch (const Failure& failure) {
        const bool isNamed = failure.text().find(name) != std::string::npos;
        fail(failure.code(), (isNamed ? "" : name + ": ") + failure.text());
    }
}

}  // namespace vexa
