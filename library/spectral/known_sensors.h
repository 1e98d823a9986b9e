// Band limits of common multispectral sensors, in the order of the bands. Bands may overlap.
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
std::optional<KnownSensor> knownSensor(std::string_view name);  // ignores letter case

}  // namespace vexa
