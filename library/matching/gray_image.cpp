#include "matching/gray_image.h"

#include "platform/com/numbers.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/owned_plane.h"

#include <algorithm>

namespace vexa {

GrayImage GrayImage::part(const CellWindow& window) const {
    GrayImage partImage(static_cast<int32_t>(window.columns), static_cast<int32_t>(window.rows));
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
    view.fillInvalid(GrayImage::hole);
    GrayImage image(view.width, view.height);
    std::copy_n(view.pixels, view.size(), image.pixels.data());
    return image;
}

GrayImage readGray(const PixelSource& source, int32_t band, const CellWindow& window) {
    return readGray(source, band, asArea(window), in32Bits(window.columns), in32Bits(window.rows), Resampling::nearest);
}

}  // namespace vexa
