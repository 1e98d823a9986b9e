// What stands for a raster wherever one is asked for: the path of a file, of a variable in one, of a stored function, of a
// catalog of images or of one of these; a name object; an open dataset; a raster; a band; a chain of functions. Who takes
// a raster from a caller asks here, so that all take the same:
//
//     const Ref<IRaster> raster = rasterBehind(argument);  // as a map shows it, whatever lies south-up or turned
//     const SourceBands pixels = shownPixels(argument);    // the same pixels as a source
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/com/variant.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/raster_source.h"

namespace vexa {

// Of any kind that has a path. Raises what OpenFromFile answers.
Ref<IUnknown> openDataset(const std::string& path);
// The dataset in place of its path or name, any other object as it is; none raises E_INVALIDARG.
Ref<IUnknown> openedInput(const Variant& input);

// The caller's own raster, or a new one over all bands of anything else.
Ref<IRaster> rasterBehind(const Variant& input);
Ref<IRaster> rasterOver(const std::shared_ptr<const PixelSource>& source);
// As it is now. A file that lies upright in its map is read itself.
SourceBands shownPixels(const Variant& input);

// The file of a dataset that shows nothing else; null for those that are computed.
std::shared_ptr<RasterSource> fileBehind(const Ref<IUnknown>& dataset);
// All bands of a file in its own cells, with edits that its dataset keeps aside, also with later ones.
std::shared_ptr<const PixelSource> editedPixels(const std::shared_ptr<RasterSource>& file,
                                                const Ref<IUnknown>& dataset);

}  // namespace vexa
