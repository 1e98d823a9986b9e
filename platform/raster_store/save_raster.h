// Saves a whole raster as a new file, which may replace the source itself.
#pragma once

#include "platform/raster_store/descriptions.h"
#include "platform/raster_store/georeference/file_place.h"
#include "platform/raster_store/formats.h"
#include "platform/raster_store/raster_source.h"

namespace vexa {

using Progress = std::function<bool(double done)>;  // `done` runs from 0 to 1; returning false stops with E_CANCELLED

struct CopyOptions {
    std::optional<rstPixelType> type;  // empty: the type of the source
    std::optional<CellWindow> part;    // within the source; empty: all of it
    // Replace the georeference and colours that the source's file has.
    std::optional<FilePlace> place;
    std::optional<Colors> colors;
    std::vector<std::string> options;
    bool replace = false;
    Progress progress;
};
// Copies pixels with their validity, georeference, colours, tables and descriptions, as far as the format can hold
// them.
std::shared_ptr<RasterSource> saveRaster(const RasterSource& source, const std::string& path,
                                         const RasterFormat& format, const CopyOptions& options = {});

// Removes the place of a photo's camera (EXIF). It belongs to the whole photo: a cut-out with it would be shown in the
// place of the whole. True if there was one.
bool dropPlaceOfPhoto(std::vector<Description>& all);

}  // namespace vexa
