// Spectra on other bands. How much each band takes of which channel is worked out once for a band set; the spectra then
// only add up.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace vexa {

struct BandLimits {
    std::vector<double> lower, upper, centres;
};
// Neighbours meet halfway between their centres; the outer ones, and those that don't lie between their neighbours, are symmetric.
// It takes two of them to tell a width.
BandLimits limitsBetween(const std::vector<double>& centres);

class BandResampler {
public:
    // `factor` turns the wavelengths into the unit of the bands; methods are those of SpectralResampling.
    BandResampler(std::vector<double> wavelengths, double factor, BandLimits bands, int32_t method);

    // One value a band; that of a deleted channel where nothing reaches it.
    std::vector<double> resample(const std::vector<double>& values) const;

private:
    struct Taps {               // the channels of a band that matter
        size_t first, count;    // in the spectrum
        size_t weights;         // where theirs begin
        double total, largest;  // of all weights
    };
    std::vector<double> weightsOf(size_t band) const;  // for all channels

    std::vector<double> wavelengths_;
    BandLimits bands_;
    bool gaussian_;
    std::vector<Taps> taps_;
    std::vector<double> weights_;
};

}  // namespace vexa
