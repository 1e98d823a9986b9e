// The date of acquisition from an image's metadata.
#pragma once

#include "platform/raster_store/raster_source.h"

#include <map>
#include <optional>
#include <string>

namespace vexa {

std::optional<double> acquisitionDate(const RasterSource& image);  // days since 1899-12-30
// The date from metadata. Some suppliers use GDAL domains of their own: `imagery` is the domain IMAGERY, and `landsat`
// is IMD.
using Metadata = std::map<std::string, std::string>;
std::optional<double> acquisitionDate(const Metadata& ownItems, const Metadata& imagery = {},
                                      const Metadata& landsat = {});

// Cameras write the date in whole seconds of their own clock.
inline constexpr auto photoDateProperty = "EXIF_DateTimeOriginal";
std::optional<double> photoDate(std::string told);  // "2016:06:23 16:32:06"

}  // namespace vexa
