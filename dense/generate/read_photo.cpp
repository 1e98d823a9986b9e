/*
 * Loads a photo for matching: opens the pixels behind its path, builds the camera for the size of
 * that raster, and copies the pixels strip by strip into one OpenCV matrix. A mask comes into
 * being only when some pixel lacks data. Failures on the way are raised again with the photo's
 * name in front.
 */
#include "dense/generate/read_photo.h"

#include "adjustment_engine/documents.h"
#include "platform/com/error.h"
#include "platform/com/variant.h"
#include "platform/core/path.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/raster_source.h"

#include <nlohmann/json.hpp>
#include <opencv2/imgproc.hpp>

#include <algorithm>

namespace vexa {
namespace {

// The file behind a chain of functions, which itself has a name that nobody knows.
std::string knownName(const std::string& path, std::shared_ptr<const PixelSource> source) {
    // Follows the first origin of each source down to the one that has none. If that isn't a
    // raster file, the name comes from the path itself.
    for (Origin next; (next = source->originOf(1)).source;) source = next.source;
    const auto file = std::dynamic_pointer_cast<const RasterSource>(source);
    return splitPath(file ? file->path() : path).name;
}

// Fills in some rows at a time, so that no second copy of the photo is in memory.
void readPixels(const PixelSource& source, bool withColors, cv::Mat& pixels, cv::Mat1b& mask) {
    const SourceShape shape = *source.shape();
    const int columns = shape.grid.columns, rows = shape.grid.rows;
    // With three bands or more, the first three count as red, green and blue; with fewer, only the
    // first is read.
    const bool isColored = shape.bands.size() >= 3;
    pixels.create(rows, columns, isColored && withColors ? CV_8UC3 : CV_8UC1);
    // Strips have at least 512 rows, or a whole block where blocks are taller. A photo of 1200
    // rows in low blocks is read as 512, 512 and 176.
    const int atOnce = std::max(512, shape.blockHeight);
    for (int top = 0; top < rows; top += atOnce) {
        const int height = std::min(atOnce, rows - top);
        const OwnedPlanes planes(columns, height, isColored ? 3 : 1, PT_U8);
        source.read(1, asArea({0, top, columns, height}), planes);
        std::vector<cv::Mat> bands;
        // These matrices only wrap the memory of `planes` and mustn't outlive it.
        for (const Plane& plane : planes) bands.emplace_back(height, columns, CV_8UC1, plane.pixels);
        // `target` shares its rows with `pixels`. OpenCV writes into them only because size and
        // type already fit; otherwise it would allocate new memory, and the photo would stay
        // unfilled.
        cv::Mat target = pixels.rowRange(top, top + height), colors;
        if (!isColored) bands[0].copyTo(target);
        else if (withColors) cv::merge(bands, target);
        else {
            cv::merge(bands, colors);
            cv::cvtColor(colors, target, cv::COLOR_RGB2GRAY);
        }
        for (const Plane& plane : planes) {
            if (plane.mask.allValid()) continue;
            if (mask.empty()) mask = cv::Mat1b(rows, columns, uint8_t{255});
            // Runs count through the whole strip and may cross the ends of rows, which works
            // because a newly made mask has no gaps between rows. A gap in one band is enough to
            // mask the pixel.
            plane.mask.forEachRun(false, 0, plane.size(), [&](size_t first, size_t end) {
                std::fill_n(mask[top] + first, end - first, uint8_t{0});
            });
        }
    }
}

}  // namespace

Photo readPhoto(const Json& image, bool withColors) {
    const std::string path = textIn(image, names::name);
    std::string name = splitPath(path).name;
    try {
        const auto source = pixelsBehind(Variant(path));
        // From here on, errors carry the name of the file behind the chain.
        name = knownName(path, source);
        const Json& model = objectIn(image, names::model);
        if (textIn(model, names::type) != names::frame)
            fail(E_INVALIDARG, "only photos of frame cameras can be matched.");
        const GridGeometry grid = source->shape()->grid;
        Photo photo{PhotoRays(model, grid.columns, grid.rows), {}, {}};
        readPixels(*source, withColors, photo.pixels, photo.mask);
        return photo;
    } catch (const Failure& failure) {
        const bool isNamed = failure.text().find(name) != std::string::npos;
        fail(failure.code(), (isNamed ? "" : name + ": ") + failure.text());
    }
}

}  // namespace vexa
