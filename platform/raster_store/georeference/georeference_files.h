// Georeferences in files beside a raster: projections, transforms, and the text files that suppliers add to satellite
// images. GDAL's drivers read world files and their own companions; this file deals with what they don't know.
#pragma once

#include <vexa/ref.h>

#include "platform/geometry/spatial_reference.h"
#include "platform/raster_store/raster_info.h"

#include <array>
#include <optional>
#include <vector>

class GDALDataset;

namespace vexa {

// Stores a transform from the raster's own coordinates to the map, as XML in the companion a.tif.aux.xml; null removes
// it. The transform starts from the geotransform of the file at that time. If another program changes the geotransform
// later, the transform is ignored, since it would displace the raster.
void storeXform(const RasterInfo& raster, IUnknown* xform);
Ref<IUnknown> storedXform(const RasterInfo& raster);  // null if there is none, or it is outdated

// The path of a.prj beside a.tif, which holds the reference of a raster without one; empty if there is no such file.
std::string prjFileOf(const std::string& raster);
// Reads the reference from the .prj file; unknown if it can't be read.
SpatialReference referenceBeside(const std::string& raster);
// The same, but unknown if the raster has no georeference.
SpatialReference referenceBeside(const std::string& raster, GDALDataset& dataset);

// Endings after the raster's stem of files with rational polynomial coefficients.
inline constexpr std::array coefficientTexts{"_rpc.txt", "_RPC.TXT", ".rpb", ".RPB"};
// Rational polynomial coefficients (RPC) from a_rpc.txt or a.rpb, or else from the raster's own tags. The order is: the
// offsets of line, sample, latitude, longitude and height, then their scales, then 20 coefficients each of the line's
// numerator and denominator, and of the sample's. Empty if there are none; raises E_FAIL when one is missing.
std::optional<std::array<double, 90>> readCoefficients(const std::string& raster);

// Ground control points from a_gcp.txt. Each line has "column row x y" and optionally a height. Or there are four lines
// "x y height" for the centres of the corner pixels, clockwise from the upper left one.
std::vector<GroundPoint> readControlPoints(const std::string& raster, int32_t columns, int32_t rows);

}  // namespace vexa
