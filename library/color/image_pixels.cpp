#include "color/image_pixels.h"

#include "pixel/viewed_bands.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Pixels of the image to read between two calls of `goesOn`: some tenths of a second.
constexpr double mostAtOnce = 1 << 24;

// The rows from `first` on. `first` is a multiple of 8, so that the validity bits of the rows begin at a byte.
Plane rowsOf(const Plane& plane, int32_t first, int32_t count) {
    const auto width = static_cast<size_t>(plane.width), before = static_cast<size_t>(first) * width;
    return {static_cast<uint8_t*>(plane.pixels) + before * static_cast<size_t>(bytesPerPixel(plane.type)),
            {plane.mask.data() + before / 8, static_cast<size_t>(count) * width},
            plane.width,
            count,
            plane.type};
}

}  // namespace

OwnedPlanes readOnto(const GridGeometry& cells, const SourceBands& image, const MosaicColors& mosaic,
                     const std::function<void()>& goesOn) {
    OwnedPlanes imagePlanes(cells.columns, cells.rows, static_cast<size_t>(mosaic.bands()), mosaic.type);
    const ViewedBands view(image, {.grid = cells, .reference = mosaic.reference, .xform = {}, .transformations = {}});
    const GridGeometry& own = image.shape().grid;
    const double parts = std::ceil(static_cast<double>(own.cellCount()) / mostAtOnce);
    const int32_t together = (static_cast<int32_t>(cells.rows / parts) / 8 + 1) * 8;
    for (int32_t row = 0; row < cells.rows; row += together) {
        if (goesOn) goesOn();
        const int32_t rows = std::min(together, cells.rows - row);
        std::vector<Plane> planes;
        for (const Plane& band : imagePlanes) planes.push_back(rowsOf(band, row, rows));
        view.read(1, {0, static_cast<double>(row), static_cast<double>(cells.columns), static_cast<double>(rows)},
                  planes);
    }
    return imagePlanes;
}

OwnedPlanes readShown(const GridGeometry& cells, const SourceBands& image, const MosaicColors& mosaic,
                      const PlaneCorrection* correction, const std::function<void()>& goesOn) {
    OwnedPlanes planes = readOnto(cells, image, mosaic, goesOn);
    if (correction) correction->apply(1, cells, mosaic.reference, planes);
    return planes;
}

}  // namespace vexa
