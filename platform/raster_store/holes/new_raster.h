// A raster that a host creates has a mask first, as nobody knows yet which value will stand for no data. Once all of its
// bands have the same value, that takes the mask's place: masked cells get the value, and the mask is deleted. So each
// band has holes of its own, whether the host sets the value before the pixels or after them.
//
// Photos keep their mask, since black in one band is a colour there, and so do lossy files, which would blur the value.
// There the cells become holes that have the value in all bands when it is set.
#pragma once

#include "platform/raster_core/plane_view.h"

#include <optional>
#include <span>

namespace vexa {

class RasterSource;

// Call it when the value of a band was set. `oldValue`: the one that it had before. Rasters of other processes keep their
// masks.
void markByNoData(RasterSource& file, std::optional<double> oldValue);

// Call it before pixels are written. GeoPackages have a band of opacity that hosts may not know of. In a new one, cells
// that get a colour become opaque, until the host writes that band itself.
void makeOpaque(RasterSource& file, int32_t firstBand, int32_t column, int32_t row, std::span<const Plane> planes);

}  // namespace vexa
