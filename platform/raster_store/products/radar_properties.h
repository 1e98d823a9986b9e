// What radar products say of their geometry, under the names that all transforms of radar images read: "SAR_Product_..." from
// the annotation of Sentinel-1 and RADARSAT-2 products, and the record of complex images in NITF files as it stands.
#pragma once

#include "platform/com/variant.h"
#include "platform/raster_store/raster_source.h"

namespace vexa {

// Empty for all other rasters, and where the annotation can't be read.
std::map<std::string, Variant> radarProperties(const RasterSource& source);

// Of an annotation's text; they raise E_FAIL for one that lacks something.
std::map<std::string, Variant> sentinel1Properties(const std::string& annotation);
std::map<std::string, Variant> radarsat2Properties(const std::string& annotation);

}  // namespace vexa
