// Whole rasters saved as new files, also over themselves.
#pragma once

#include "platform/raster_store/descriptions.h"
#include "platform/raster_store/georeference/file_place.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/raster_source.h"

namespace vexa {

using Progress = std::function<bool(double done)>;  // from 0 to 1; false stops (E_CANCELLED)

struct CopyOptions {
    std::optional<rstPixelType> type;  // that of the source
    std::optional<CellWindow> part;    // inside of the source; all of it
    // What the source shall say of itself, and its copy does, where it isn't what its file says.
    std::optional<FilePlace> place;
    std::optional<Colors> colors;
    std::vector<std::string> options;
    bool replace = false;
    Progress progress;
};
// Pixels with their validity, georeference, colours, tables and descriptions, as far as the format can hold them.
std::shared_ptr<RasterSource> saveRaster(const RasterSource& source, const std::string& path,
                                         const RasterFormat& format, const CopyOptions& options = {});

// From where a photo was taken follows where all of it lies: a part that told it would be shown in the place of the whole. True when
// it was told.
bool dropPlaceOfPhoto(std::vector<Description>& all);

}  // namespace vexa
