// Spectra and band sets as plain values. A spectrum refers to its band set by id, and should have a value for each of
// its wavelengths; these structs don't check that.
#pragma once

#include <vexa/spectral.h>

#include <cmath>
#include <limits>
#include <map>
#include <string>
#include <vector>

namespace vexa {

// Marks deleted channels in published libraries. Resampled bands get it if no valid channel contributes.
inline constexpr double deletedChannel = -1.23e34;
// Has a tolerance, since deletedChannel may have been rounded to a 32-bit float.
inline bool isMeasured(double value) { return std::isfinite(value) && value > -1e33; }

struct SpectralEntry {
    Guid id;
    std::string name;
    std::map<std::string, std::string> characteristics;
};

struct Spectrum : SpectralEntry {
    Guid sensorId;
    std::vector<double> values;
    double scaleFactor = 1;
};

struct BandSet : SpectralEntry {
    std::vector<double> wavelengths;
    int32_t units = Micrometers;
    // The range is stored separately from the wavelengths, as a band set may be known by its file name only.
    double minimum = std::numeric_limits<double>::quiet_NaN(), maximum = minimum;
    int32_t count = 0;

    void measure(const std::vector<double>& all);  // sets minimum, maximum and count; -1 for an empty list
};

}  // namespace vexa
