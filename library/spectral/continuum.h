// Continuum removal: divides a spectrum by the upper convex hull of its values over the wavelengths. The result is 1
// where the spectrum touches the hull, and shows the depth of absorption bands elsewhere.
#pragma once

#include <vector>

namespace vexa {

// Wavelengths may be in any order. Deleted channels are ignored and keep their value.
std::vector<double> removeContinuum(const std::vector<double>& values, const std::vector<double>& wavelengths);

}  // namespace vexa
