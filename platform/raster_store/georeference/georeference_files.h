// What tells the place of a raster in files beside it: projections, transforms, and what suppliers of satellite images hand
// out as texts. Formats read their own world files and companions; these are for what no format reads or writes.
#pragma once

#include <vexa/ref.h>

#include "platform/geometry/spatial_reference.h"
#include "platform/raster_store/raster_info.h"

#include <array>
#include <optional>
#include <vector>

class GDALDataset;

namespace vexa {

// A transform from the raster's own coordinates to the map, in its XML form in the companion a.tif.aux.xml. Null takes it
// away. It begins where the file says that its cells lie: once another program has said another place there, that one counts,
// and the transform would move it on.
void storeXform(const RasterInfo& raster, IUnknown* xform);
Ref<IUnknown> storedXform(const RasterInfo& raster);  // null when there is none that counts

// a.prj beside a.tif: the reference of rasters that tell none themselves. Empty without one.
std::string prjFileOf(const std::string& raster);
SpatialReference referenceBeside(const std::string& raster);  // what it says; unknown without one that can be read
// The same, but unknown where nothing places the raster, or where it tells of shapes, and these lie elsewhere by their
// numbers: in another map than the raster.
SpatialReference referenceBeside(const std::string& raster, GDALDataset& dataset);

// What texts with the coefficients of a model are called behind the raster's stem.
inline constexpr std::array coefficientTexts{"_rpc.txt", "_RPC.TXT", ".rpb", ".RPB"};
// The coefficients of a rational polynomial model from a_rpc.txt or a.rpb, else from the raster's own tags: offsets of line,
// sample, latitude, longitude and height, their scales, and 20 numbers each above and below the line for line and sample. None
// when there are none; raises E_FAIL when one is missing.
std::optional<std::array<double, 90>> readCoefficients(const std::string& raster);

// Points of the ground from a_gcp.txt: "column row x y" and perhaps a height on each line, or four lines "x y height" for
// the centres of the corner pixels, clockwise from the upper left one.
std::vector<GroundPoint> readControlPoints(const std::string& raster, int32_t columns, int32_t rows);

}  // namespace vexa
