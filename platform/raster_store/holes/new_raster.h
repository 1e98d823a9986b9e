// A raster that a host creates has a mask first, as nobody knows yet which value will stand for no data. Once all of its
// bands have the same value, that takes the mask's place: masked cells get the value, and the mask is deleted. So each
// band has holes of its own, whether the host sets the value before the pixels or after them.
//
// Photos keep their mask, since black in one band is a colour there, and so do lossy files, which would blur the value.
// There the cells become holes that have the value in all bands when it is set.
#pragma once

#include <optional>

namespace vexa {

class RasterSource;

// Call it when the value of a band was set. `oldValue`: the one that it had before. Rasters of other processes keep their
// masks.
void markByNoData(RasterSource& file, std::optional<double> oldValue);

}  // namespace vexa
