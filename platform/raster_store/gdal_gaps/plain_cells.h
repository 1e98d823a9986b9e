// Writes the cells of plain files straight to their places, which needs no cache. GDAL would load and write whole rows for
// each part of a raster. If pixels have hundreds of bands, that takes many times as long.
#pragma once

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_store/gdal.h"

#include <span>
#include <vector>

namespace vexa {

// The cells of one part. An object belongs to one thread.
class PlainCells {
public:
    static bool areIn(GDALDataset& file);
    // False for parts with short rows, such as columns: each row takes a call of the system, and GDAL's cache collects them, if it
    // has room for all rows that the part touches.
    static bool areFaster(GDALDataset& file, const CellWindow& part);

    PlainCells(std::span<GDALRasterBand* const> bands, const CellWindow& part, const GdalErrors& errors);
    // Call it once for each band, in their order. If pixels have all bands, the last one writes them.
    void put(GDALRasterBand& band, const void* cells, GDALDataType type);

private:
    template<class Transfer> void eachRow(GDALRasterBand& first, Transfer&& transfer);  // by pread or pwrite
    [[noreturn]] void raise(GDALRasterBand& band) const;

    const std::span<GDALRasterBand* const> bands_;
    const CellWindow part_;
    const GdalErrors& errors_;
    size_t step_;  // from pixel to pixel, in bytes
    bool areTogether_;
    std::vector<uint8_t> pixels_;
};

}  // namespace vexa
