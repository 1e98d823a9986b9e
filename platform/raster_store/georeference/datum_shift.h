// The seven parameters of a Helmert transformation from a datum to WGS 84 (TOWGS84). IMAGINE files store them beside
// the datum's name, and other programs use only the parameters. GDAL writes zeros where it knows several
// transformations, which would displace a map of Britain by 160 m.
#pragma once

#include "platform/geometry/spatial_reference.h"

#include <array>
#include <optional>

class OGRSpatialReference;

namespace vexa {

// The raster's geotransform. It is needed because the best parameters differ from country to country.
using PlaceNumbers = std::optional<std::array<double, 6>>;

// Adds the parameters to the reference, if its datum has any.
SpatialReference withDatumShift(const SpatialReference& reference, const PlaceNumbers& place);
// The reference of a file without the parameters, if they are the usual ones of its datum. With them it would count as
// a different reference in comparisons.
SpatialReference withoutUsualShift(const OGRSpatialReference& reference, const PlaceNumbers& place);

}  // namespace vexa
