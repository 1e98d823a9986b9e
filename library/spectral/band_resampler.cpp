#include "spectral/band_resampler.h"

#include "platform/com/error.h"
#include "spectral/spectrum.h"

#include <Eigen/Core>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vexa {
namespace {

constexpr double minValue = 1e-12;  // lower limit for values and wavelengths in Gaussian weighting
// Standard deviation of a Gaussian with a full width at half maximum of 1.
constexpr double deviationOfWidth = 0.42466090014400953;

double dot(const double* a, const double* b, size_t count) {
    using Numbers = Eigen::Map<const Eigen::VectorXd>;
    const auto size = static_cast<Eigen::Index>(count);
    return Numbers(a, size).dot(Numbers(b, size));
}

}  // namespace

BandLimits limitsBetween(const std::vector<double>& centres) {
    const size_t count = centres.size();
    if (count < 2) fail(E_INVALIDARG, "One centre alone doesn't tell how wide its band is.");
    BandLimits bands{.centres = centres};
    for (size_t i = 0; i + 1 < count; ++i) bands.upper.push_back((centres[i] + centres[i + 1]) / 2);
    bands.lower = bands.upper;
    bands.lower.insert(bands.lower.begin(), centres[0] - (bands.upper[0] - centres[0]));
    bands.upper.push_back(centres[count - 1] + (centres[count - 1] - bands.lower[count - 1]));
    // Where centres change direction, as in the order red, green, blue, infrared, the midpoints to both neighbours lie
    // on the same side. Such a band becomes symmetric about its centre.
    const auto turns = [&](size_t i) {
        return i > 0 && i + 1 < count && (centres[i] - centres[i - 1]) * (centres[i + 1] - centres[i]) < 0;
    };
    for (size_t i = 1; i + 1 < count; ++i) {
        if (!turns(i)) continue;
        const double before = std::abs(centres[i] - centres[i - 1]), after = std::abs(centres[i + 1] - centres[i]);
        const auto [less, more] = std::minmax(before, after);
        // A small step back between two changes of direction is the overlap of two detectors, and says nothing about
        // the bands' width.
        const bool areOverlapping = less < more / 3 && turns(before < after ? i - 1 : i + 1);
        const double half = (areOverlapping ? more : less) / 2;
        bands.lower[i] = centres[i] - half;
        bands.upper[i] = centres[i] + half;
    }
    return bands;
}

BandResampler::BandResampler(std::vector<double> wavelengths, double factor, BandLimits bands, int32_t method)
    : wavelengths_(std::move(wavelengths)), bands_(std::move(bands)), gaussian_(method == GaussianWeighting) {
    if (!gaussian_ && method != BoxMean) fail(E_NOTIMPL, "This way of resampling isn't known.");
    for (double& wavelength : wavelengths_) {
        if (!gaussian_ && !(wavelength > 0)) fail(E_FAIL, "The library has wavelengths that aren't positive.");
        wavelength = wavelength >= minValue || !gaussian_ ? wavelength * factor : std::nan("");
    }
    for (size_t band = 0; band < bands_.centres.size(); ++band) {
        const std::vector<double> allWeights = weightsOf(band);
        Taps taps{.firstChannel = 0, .count = 0, .weights = weights_.size(), .total = 0, .largestWeight = 0};
        if (!allWeights.empty()) taps.largestWeight = *std::ranges::max_element(allWeights);
        // Smaller weights can't change any digit of the result.
        const auto matters = [&](double weight) { return weight > taps.largestWeight * 1e-20; };
        const auto first = std::ranges::find_if(allWeights, matters);
        const auto last = std::find_if(allWeights.rbegin(), allWeights.rend(), matters).base();
        if (first < last) {
            taps.firstChannel = static_cast<size_t>(first - allWeights.begin());
            taps.count = static_cast<size_t>(last - first);
            taps.total = std::accumulate(first, last, 0.0);
            weights_.insert(weights_.end(), first, last);
        }
        taps_.push_back(taps);
    }
}

std::vector<double> BandResampler::weightsOf(size_t band) const {
    // Descending centres have limits in reverse order.
    const auto [lower, upper] = std::minmax({bands_.lower[band], bands_.upper[band]});
    const double slack = 1e-9 * upper;  // a conversion of units may move a wavelength slightly off a limit
    const double deviation = (upper - lower) * deviationOfWidth;
    std::vector<double> weights;
    for (double wavelength : wavelengths_) {
        const double z = (wavelength - bands_.centres[band]) / deviation;
        const double weight =
            gaussian_ ? std::exp(-z * z / 2) : wavelength >= lower - slack && wavelength <= upper + slack;
        weights.push_back(weight > 0 ? weight : 0);
    }
    return weights;
}

std::vector<double> BandResampler::resample(const std::vector<double>& values) const {
    if (values.size() != wavelengths_.size()) fail(E_FAIL, "A spectrum hasn't as many values as its sensor has bands.");
    std::vector<double> countedValues(values.size()), counts(values.size());
    bool allCount = true;
    for (size_t i = 0; i < values.size(); ++i) {
        const bool counts_ = std::isfinite(values[i]) && values[i] >= (gaussian_ ? minValue : 0);
        countedValues[i] = counts_ ? values[i] : 0;
        counts[i] = counts_;
        allCount = allCount && counts_;
    }
    std::vector<double> bandValues;
    bandValues.reserve(taps_.size());
    for (size_t band = 0; band < taps_.size(); ++band) {
        const Taps& taps = taps_[band];
        const double* weights = weights_.data() + taps.weights;
        double sum = dot(weights, countedValues.data() + taps.firstChannel, taps.count);
        double total = allCount ? taps.total : dot(weights, counts.data() + taps.firstChannel, taps.count);
        if (total <
            taps.largestWeight * 1e-3) {  // all important channels were deleted, so use the more distant ones, too
            const std::vector<double> all = weightsOf(band);
            sum = dot(all.data(), countedValues.data(), all.size());
            total = dot(all.data(), counts.data(), all.size());
        }
        bandValues.push_back(total > 0 ? sum / total : deletedChannel);
    }
    return bandValues;
}

}  // namespace vexa
