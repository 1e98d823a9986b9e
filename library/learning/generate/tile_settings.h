// What a host says of rasters that are made, measured or merged tile by tile, and the runs that follow from it. A run never
// changes it, so that the next one begins anew.
#pragma once

#include <vexa/raster.h>

#include "learning/generate/tile_run.h"
#include "platform/raster_core/pixel_source.h"

#include <algorithm>

namespace vexa {

struct TileSettings {
    Workers workers;
    int32_t factor = 4;  // a tile is so many blocks wide and high; below 1 as many as make 1024 cells
    int32_t scale = 1;   // where a raster has slices up to so many times more
    int32_t resampling = 0, level = -1;
    bool statistics = false;
    Ref<IPropertySet> options;
    Ref<IUnknown> shape;  // an IRasterInfo for outputs that have no cells yet
    Ref<ILog> log;

    // `slices`: how many a tile holds; 0: the raster has none.
    TileRun runOver(const SourceShape& raster, size_t slices = 0) const;
    // Tiles in which the dataset shows something: where the caller says, or where a catalog has images.
    std::vector<TilePlace> placesOf(const Ref<IRasterDataset>& dataset, const TileRun& run) const;
    int32_t halvings() const { return std::clamp(level, -1, 30) + 1; }  // of the columns and rows that are read
    CommandOptions commandOptions(const TileSource& source, int32_t message, ITrackCancel* cancel) const;
};

inline void put(const TileRun& run, const char* name, const Variant& value) {
    setProperty(run.common.get(), name, value);
}

SourceShape shapeOf(const Ref<IRasterDataset>& dataset);
// One that chooses each band of a file whose bands are slices. None where several lie at one place.
std::vector<Ref<IMultidimensionalDefinition>> slicesIn(const Ref<IRasterDataset>& dataset);
// Tiles that touch the area by which a caller has its bands clipped (IRasterMaskPrivate); without one all.
std::vector<TilePlace> placesUnmasked(const Ref<IRasterDataset>& dataset, const TileRun& run);

}  // namespace vexa
