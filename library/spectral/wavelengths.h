// Wavelengths: their units, and the bands that a raster says it has.
#pragma once

#include "spectral/spectrum.h"

#include <string_view>

namespace vexa {

// By the unit's name in whatever spelling; by the size of the wavelengths when the name says nothing.
int32_t unitsOf(std::string_view name, const std::vector<double>& wavelengths);

// What turns wavelengths of one unit into those of another; E_NOTIMPL for units that aren't known.
double unitFactor(int32_t from, int32_t to);

// Bands with both limits have them in `lower` and `upper`, the others a value in `centres`.
struct RasterBandSet {
    std::string name;
    std::vector<double> lower, upper, centres;
    int32_t units = Micrometers;
};
RasterBandSet bandsOf(IUnknown* raster);

}  // namespace vexa
