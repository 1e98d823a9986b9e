// The continuum of a spectrum is the upper hull of its values over the wavelengths; what remains when they are divided
// by it are the depths of its absorption bands, 1 where the spectrum touches its hull.
#pragma once

#include <vector>

namespace vexa {

// Wavelengths may come in any order. Deleted channels take no part and stay as they are.
std::vector<double> removeContinuum(const std::vector<double>& values, const std::vector<double>& wavelengths);

}  // namespace vexa
