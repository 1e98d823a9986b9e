// The imaging geometry of radar products, as key properties that all radar transforms read. Sentinel-1 and RADARSAT-2
// annotations become "SAR_Product_..." properties. NITF files keep their SICD text unchanged.
#pragma once

#include "platform/com/variant.h"
#include "platform/raster_store/raster_source.h"

namespace vexa {

// Empty for other rasters, and if the annotation can't be read.
std::map<std::string, Variant> radarProperties(const RasterSource& source);

// Properties from the text of an annotation. Raise E_FAIL if something is missing.
std::map<std::string, Variant> sentinel1Properties(const std::string& annotation);
std::map<std::string, Variant> radarsat2Properties(const std::string& annotation);

}  // namespace vexa
