// Key properties of a raster and its bands, such as a wavelength. Texts, numbers, arrays and objects keep their types.
// Names are compared without letter case.
//
// Texts and numbers are stored in the raster's metadata, where other programs can read and change them. The companion
// file has the types of the numbers, and all other values.
#pragma once

#include "platform/com/variant.h"
#include "platform/raster_store/raster_source.h"

namespace vexa {

// Band 0 is the raster itself. Empty if there is no such property.
std::optional<Variant> keyProperty(const RasterSource& source, const std::string& name, int32_t band = 0);
std::map<std::string, Variant> keyProperties(const RasterSource& source, int32_t band = 0);
// An empty value removes the property. Raises when an object has no stored form.
void setKeyProperty(RasterSource& source, const std::string& name, const std::optional<Variant>& value,
                    int32_t band = 0);
// Copies the types and other values to a raster that has the same metadata already.
void copyKeyProperties(const std::string& from, const std::string& to);

}  // namespace vexa
