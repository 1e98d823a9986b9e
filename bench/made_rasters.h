// Rasters that the benchmarks work on: smooth slopes with a little grain, as most images have.
#pragma once

#include "platform/raster_core/convert.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/raster_writer.h"

// `x` and `y` are the place of the plane in its raster.
inline void fillPlane(const vexa::Plane& plane, int32_t x = 0, int32_t y = 0) {
    plane.mask.setAll();
    vexa::visitPlane(plane, [&](auto view) {
        for (int32_t row = 0; row < view.height; ++row)
            for (int32_t column = 0; column < view.width; ++column) {
                const int32_t across = x + column, down = y + row;
                view.at(column, row) = vexa::pixelValue<decltype(view.at(0, 0))>(
                    (across / 16 + down / 9 + (across * 31 + down * 17) % 7) % 250);
            }
    });
}

// NoData outside a scene that lies askew in its raster, and in small clouds over it.
inline void makeHoles(const vexa::Plane& plane) {
    for (int32_t y = 0; y < plane.height; ++y)
        for (int32_t x = 0; x < plane.width; ++x) {
            const double u = (x + 0.3 * y) / plane.width, v = (y - 0.3 * x) / plane.height;
            const bool isScene = u > 0.25 && u < 1.05 && v > -0.05 && v < 0.75;
            const bool isCloud = (x / 64 * 7 + y / 64 * 13) % 41 == 0;
            plane.mask.put(static_cast<size_t>(y) * plane.width + x, isScene && !isCloud);
        }
}

inline void makeTiff(const std::string& path, const vexa::NewRaster& shape) {
    vexa::RasterWriter writer(path, vexa::formatNamed("TIFF"), shape, true);
    vexa::forEachTile(shape.columns, shape.rows, 512, 512, [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        const vexa::OwnedPlane tile(width, height, shape.type);
        fillPlane(tile.plane(), x, y);
        writer.write(x, y, std::vector(static_cast<size_t>(shape.bands), tile.plane()));
    });
    writer.finish();
}
