// Opens whatever stands for a raster in an argument: the path of a file, of a variable in a file, of a stored function,
// of a catalog of images or of an image in one; a name object; an open dataset; a raster; a band; a chain of functions.
// All code that takes rasters from callers uses it, so that all accept the same:
//
//     const Ref<IRaster> raster = rasterBehind(argument);  // as a map shows it, whatever lies south-up or turned
//     const SourceBands pixels = shownPixels(argument);    // the same pixels as a source
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/com/variant.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/raster_source.h"

namespace vexa {

// Opens a dataset of any kind by its path. Raises the error of OpenFromFile.
Ref<IUnknown> openDataset(const std::string& path);
// Opens paths and names; other objects are returned unchanged. Raises E_INVALIDARG without an object.
Ref<IUnknown> openedInput(const Variant& input);

// The caller's own raster, or a new one over all bands of another object.
Ref<IRaster> rasterBehind(const Variant& input);
Ref<IRaster> rasterOver(const std::shared_ptr<const PixelSource>& source);
// The pixels as they are now. If a file is north-up in its map, its own pixels are returned, without a raster around
// them.
SourceBands shownPixels(const Variant& input);

// The file behind a dataset that shows its pixels; null for a computed dataset.
std::shared_ptr<RasterSource> fileBehind(const Ref<IUnknown>& dataset);
// All bands of a file in its own cells, including edits that its dataset hasn't saved yet, and later ones.
std::shared_ptr<const PixelSource> editedPixels(const std::shared_ptr<RasterSource>& file,
                                                const Ref<IUnknown>& dataset);

}  // namespace vexa
