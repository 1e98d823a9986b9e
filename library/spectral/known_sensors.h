// The bands of common multispectral sensors, in band order: they may overlap.
#pragma once

#include <vexa/spectral.h>

#include <optional>
#include <string_view>
#include <vector>

namespace vexa {

struct KnownSensor {
    Guid id;
    int32_t units;
    std::vector<double> lower, upper;
};
std::optional<KnownSensor> knownSensor(std::string_view name);  // in any letter case

}  // namespace vexa
