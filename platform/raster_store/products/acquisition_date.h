// When an image was taken, as whoever delivered it tells.
#pragma once

#include "platform/raster_store/raster_source.h"

#include <map>
#include <optional>
#include <string>

namespace vexa {

std::optional<double> acquisitionDate(const RasterSource& image);  // days since 1899-12-30
// By its metadata; those of some suppliers stand in domains of their own.
using Metadata = std::map<std::string, std::string>;
std::optional<double> acquisitionDate(const Metadata& own, const Metadata& imagery = {}, const Metadata& landsat = {});

// Photos tell it in whole seconds of their camera's clock.
inline constexpr auto photoDateProperty = "EXIF_DateTimeOriginal";
std::optional<double> photoDate(std::string told);  // "2016:06:23 16:32:06"

}  // namespace vexa
