// How the datum of a reference leads to WGS 84, by seven numbers. IMAGINE files tell it beside the datum's name, and other
// programs go by the numbers alone: zeros, which GDAL writes where it knows several ways, put a map of Britain 160 m off.
#pragma once

#include "platform/geometry/spatial_reference.h"

#include <array>
#include <optional>

class OGRSpatialReference;

namespace vexa {

using PlaceNumbers = std::optional<std::array<double, 6>>;  // of the raster: each country has its own way

// The same reference, with the numbers where its datum has some.
SpatialReference withDatumShift(const SpatialReference& reference, const PlaceNumbers& place);
// What a file told, without numbers that say no more than the datum's name does: it would be a system of its own for all who
// compare.
SpatialReference withoutUsualShift(const OGRSpatialReference& told, const PlaceNumbers& place);

}  // namespace vexa
