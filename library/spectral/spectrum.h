// Spectra and band sets as plain values. A spectrum has a value for each wavelength of the band set whose id it
// carries; nothing here ties the two counts together.
#pragma once

#include <vexa/spectral.h>

#include <cmath>
#include <limits>
#include <map>
#include <string>
#include <vector>

namespace vexa {

// What published libraries write where a channel was deleted, and what a resampled band gets that no value reaches.
inline constexpr double deletedChannel = -1.23e34;
inline bool isMeasured(double value) { return std::isfinite(value) && value > -1e33; }  // also after a 32-bit float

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
    // Stored beside the wavelengths, since a band set may be known by its file's name alone.
    double minimum = std::numeric_limits<double>::quiet_NaN(), maximum = minimum;
    int32_t count = 0;

    void measure(const std::vector<double>& all);  // takes their smallest, largest and count; -1 when there are none
};

}  // namespace vexa
