// Rasters for commands that compute functions over them: a dataset as a whole, on the map or in its image space, single
// bands, and slices as bands. Whatever is made here belongs to the command; the caller's rasters show what they showed.
#pragma once

#include <vexa/multidimensional.h>
#include <vexa/raster_dataset.h>
#include <vexa/ref.h>

#include <string>

namespace vexa {

Ref<IRaster> rasterOf(IUnknown* dataset, bool inImageSpace);  // on the map, too, where there is no image space

// One of its pyramid levels as a dataset of its own, whose cells are those of the level; from 1 on, each has half as many a
// side as the one before.
Ref<IRasterDataset2> levelOf(IRasterDataset2* dataset, int32_t level);

// At a path: a dataset, or an image of a catalog ("City.qmd/Raster.OBJECTID=7").
Ref<IRaster> openRaster(const std::string& path, bool inImageSpace);

// What has no slices is shown as it is.
Ref<IRasterDataset2> withSlices(IUnknown* raster, IMultidimensionalDefinition* definition);
Ref<IRaster> chosenSlices(IUnknown* raster, IMultidimensionalDefinition* definition);
Ref<IRaster> bandOf(IRaster* raster, int32_t band);  // counted from 0

// A band, or as many as the raster has there, for each value of the dimension, rising. Without names those that come
// first.
Ref<IRaster> slicesAsBands(IMultidimensionalRaster2* raster, std::string variable = {}, std::string dimension = {});

}  // namespace vexa
