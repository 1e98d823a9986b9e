// Properties that hosts give to a raster and its bands, such as a wavelength: texts, numbers, arrays and objects come back
// as what they were. Their names are found in any letter case.
//
// Texts and numbers stand among the raster's metadata, where other programs see them and may change them; the companion
// file keeps the types of numbers, and all other values.
#pragma once

#include "platform/com/variant.h"
#include "platform/raster_store/raster_source.h"

namespace vexa {

// Band 0 stands for the raster itself. None when there is no such property.
std::optional<Variant> keyProperty(const RasterSource& source, const std::string& name, int32_t band = 0);
std::map<std::string, Variant> keyProperties(const RasterSource& source, int32_t band = 0);
// None removes it. Raises when an object has no stored form.
void setKeyProperty(RasterSource& source, const std::string& name, const std::optional<Variant>& value,
                    int32_t band = 0);
// To a raster that has the same metadata already.
void copyKeyProperties(const std::string& from, const std::string& to);

}  // namespace vexa
