#include "platform/raster_store/gdal_gaps/picture_tiles.h"

namespace vexa {

WholeTiles::WholeTiles(GDALDataset& dataset, const CellWindow& part, const GdalErrors& errors) {
    const bool hasTiles = EQUAL(dataset.GetDriverName(), "GPKG") || EQUAL(dataset.GetDriverName(), "MBTiles");
    if (!hasTiles || dataset.GetRasterBand(dataset.GetRasterCount())->GetColorInterpretation() != GCI_AlphaBand) return;
    int width = 0, height = 0;
    dataset.GetRasterBand(1)->GetBlockSize(&width, &height);
    for (int64_t y = part.row / height; y * height < part.row + part.rows; ++y)
        for (int64_t x = part.column / width; x * width < part.column + part.columns; ++x)
            for (GDALRasterBand* band : dataset.GetBands()) {
                GDALRasterBlock* const block = band->GetLockedBlockRef(static_cast<int>(x), static_cast<int>(y));
                if (!block) errors.raise("can't be read", STG_E_READFAULT);
                blocks_.emplace_back(block)->MarkDirty();
            }
}

}  // namespace vexa
