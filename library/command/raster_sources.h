// Makes rasters for commands that apply functions: of a whole dataset, on the map or in image space, of single bands,
// and of slices as bands. They belong to the command, and the caller's rasters aren't changed.
#pragma once

#include <vexa/multidimensional.h>
#include <vexa/raster_dataset.h>
#include <vexa/ref.h>

#include <string>

namespace vexa {

Ref<IRaster> rasterOf(IUnknown* dataset, bool inImageSpace);  // on the map if the dataset has no image space

// A pyramid level as a raster of its own. Level 1 has half as many columns and rows as the raster, and so on.
Ref<IRaster> levelOf(const Ref<IRaster>& raster, int32_t level);

// `path` is a dataset or an image of a catalog ("City.qmd/Raster.OBJECTID=7").
Ref<IRaster> openRaster(const std::string& path, bool inImageSpace);

// The variable of a file such as netCDF ("ocean.nc/temp"), with its slices as bands: in the order of the named dimension,
// or without a name as in the file.
Ref<IRaster> openVariable(const std::string& path, const std::string& dimension, bool inImageSpace);

// Selects slices of a multidimensional raster.
Ref<IRasterDataset2> withSlices(IUnknown* raster, IMultidimensionalDefinition* definition);
Ref<IRaster> chosenSlices(IUnknown* raster, IMultidimensionalDefinition* definition);
Ref<IRaster> bandOf(IRaster* raster, int32_t band);  // counted from 0

// A raster with one band (or all of the raster's bands) for each value of a dimension, in increasing order. Without
// names, the first variable and its first dimension are used.
Ref<IRaster> slicesAsBands(IMultidimensionalRaster2* raster, std::string variable = {}, std::string dimension = {});

}  // namespace vexa
