// Units of wavelengths, and the bands that a raster describes in its properties.
#pragma once

#include "spectral/spectrum.h"

#include <string_view>

namespace vexa {

// The unit with this name in any spelling. If the name is unknown, the unit is inferred from the size of the
// wavelengths.
int32_t unitsOf(std::string_view name, const std::vector<double>& wavelengths);

// The factor that converts wavelengths from one unit to another. Raises E_NOTIMPL for unknown units.
double unitFactor(int32_t from, int32_t to);

// Bands with known limits have them in `lower` and `upper`; others have only `centres`.
struct RasterBandSet {
    std::string name;
    std::vector<double> lower, upper, centres;
    int32_t units = Micrometers;
};
RasterBandSet bandsOf(IUnknown* raster);

}  // namespace vexa
