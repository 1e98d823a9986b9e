// Resamples spectra to other bands. The weights of the channels are computed once for a set of bands and used for all
// spectra.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace vexa {

struct BandLimits {
    std::vector<double> lower, upper, centres;
};
// Derives band limits from centres: neighbours meet at the midpoint, and the outermost bands are symmetric. Bands that
// don't lie between their neighbours are symmetric, too. Needs at least two centres.
BandLimits limitsBetween(const std::vector<double>& centres);

class BandResampler {
public:
    // `factor` converts the wavelengths to the unit of the bands. `method` is a SpectralResampling.
    BandResampler(std::vector<double> wavelengths, double factor, BandLimits bands, int32_t method);

    // Returns a value for each band; `deletedChannel` if no valid channel contributes.
    std::vector<double> resample(const std::vector<double>& values) const;

private:
    struct Taps {                     // the channels that contribute to a band
        size_t firstChannel, count;   // in the spectrum
        size_t weights;               // index of the first weight in `weights_`
        double total, largestWeight;  // sum and maximum of the weights
    };
    std::vector<double> weightsOf(size_t band) const;  // for all channels

    std::vector<double> wavelengths_;
    BandLimits bands_;
    bool gaussian_;
    std::vector<Taps> taps_;
    std::vector<double> weights_;
};

}  // namespace vexa
