// The settings with which rasters are generated, measured and merged tile by tile, and the tiles that follow from them.
// Runs don't change the settings.
#pragma once

#include <vexa/raster.h>

#include "learning/generate/tile_run.h"
#include "platform/raster_core/pixel_source.h"

#include <algorithm>

namespace vexa {

struct TileSettings {
    Workers workers;
    int32_t factor = 4;  // width and height of a tile in blocks; below 1: as many as give 1024 cells
    int32_t scale = 1;   // tiles of rasters with slices are larger by up to this factor
    int32_t resampling = 0, level = -1;
    bool statistics = false;
    Ref<IPropertySet> options;
    Ref<IUnknown> shape;  // an IRasterInfo, for outputs that have no size yet
    Ref<ILog> log;

    // The tiles of a dataset that has this shape. `slices` is the number of slices in a tile; 0: the raster has none.
    // Files that don't lie upright in the map are divided, and read, in their own pixels.
    TileRun runOver(const Ref<IRasterDataset>& dataset, const SourceShape& raster, size_t slices = 0) const;
    // The tiles in which the dataset has data: inside of the boundary that the caller gives or that a catalog has.
    std::vector<TilePlace> placesOf(const Ref<IRasterDataset>& dataset, const TileRun& run) const;
    // Factor of the pyramid level to read, as a power of two.
    int32_t halvings() const { return std::clamp(level, -1, 30) + 1; }
    CommandOptions commandOptions(const TileSource& source, int32_t message, ITrackCancel* cancel) const;
};

inline void put(const TileRun& run, const char* name, const Variant& value) {
    setProperty(run.commonArguments.get(), name, value);
}

SourceShape shapeOf(const Ref<IRasterDataset>& dataset);
Ref<IGeodataXform> transformOf(const Ref<IRasterDataset>& dataset);
// An area of the map in the coordinates of the tiles. Extents become the bounding box of what they show.
Shape areaOnTiles(IGeometry* area, const TileRun& run);
Ref<IEnvelope> extentOnTiles(const Ref<IEnvelope>& extent, const TileRun& run);
// A definition for each slice of a file that stores slices as bands; empty if several slices have the same position.
std::vector<Ref<IMultidimensionalDefinition>> slicesIn(const Ref<IRasterDataset>& dataset);
// The tiles that touch the clipping mask of the dataset's bands (IRasterMaskPrivate); all tiles if there is no mask.
std::vector<TilePlace> placesUnmasked(const Ref<IRasterDataset>& dataset, const TileRun& run);

}  // namespace vexa
