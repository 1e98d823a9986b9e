/*
 * Makes images of floats from a pixel source or from a larger image, with NaN wherever there is no
 * data. The sources report missing pixels apart from the values, so both readers fill them in
 * before they return. Reading an area resamples it in one go, while reading a window goes strip by
 * strip straight into the result.
 */
#include "matching/gray_image.h"

#include "platform/com/numbers.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/owned_plane.h"

#include <algorithm>

namespace vexa {

GrayImage GrayImage::part(const CellWindow& window) const {
    GrayImage partImage(static_cast<int32_t>(window.columns), static_cast<int32_t>(window.rows));
    // The new image starts as holes, so only the overlap is copied. A window from column -2 on
    // gets the image's column 0 at its own column 2.
    const CellWindow inside = window.intersection({0, 0, columns, rows});
    for (int64_t y = 0; y < inside.rows; ++y) {
        const float* from = row(static_cast<int32_t>(inside.row + y)) + inside.column;
        std::copy_n(from, std::max<int64_t>(inside.columns, 0),
                    partImage.row(static_cast<int32_t>(inside.row - window.row + y)) + (inside.column - window.column));
    }
    return partImage;
}

GrayImage readGray(const PixelSource& source, int32_t band, const CellArea& area, int32_t columns, int32_t rows,
                   Resampling resampling) {
    const OwnedPlane read(columns, rows, PT_F32);
    source.read(band, area, read.plane(), resampling);
    const auto view = read.plane().as<float>();
    // Must come before the copy: the image that is returned has no mask, only values.
    view.fillInvalid(GrayImage::hole);
    GrayImage image(view.width, view.height);
    std::copy_n(view.pixels, view.size(), image.pixels.data());
    return image;
}

GrayImage readGray(const PixelSource& source, int32_t band, const CellWindow& window) {
    // A source may need many times the memory of the pixels that it returns, so it isn't asked for all at once.
    constexpr int32_t rowsAtOnce = 512;
    GrayImage image(in32Bits(window.columns), in32Bits(window.rows));
    for (int32_t y = 0; y < image.rows; y += rowsAtOnce) {
        // The last strip is shorter: 1200 rows are read as 512, 512 and 176.
        const CellWindow part{window.column, window.row + y, image.columns, std::min(rowsAtOnce, image.rows - y)};
        const OwnedMask mask(static_cast<size_t>(part.columns * part.rows), true);
        // The plane lies over the image's own rows, so reading and filling write straight into the
        // result.
        const Plane plane{image.row(y), mask, image.columns, static_cast<int32_t>(part.rows), PT_F32};
        source.read(band, asArea(part), plane, Resampling::nearest);
        plane.as<float>().fillInvalid(GrayImage::hole);
    }
    return image;
}

}  // namespace vexa
