/*
 * Gathers mean, spread, extremes, covariance and a weighted histogram for a band, in partial
 * results that can be merged. While gathering, the histogram holds plain weights and the moments
 * hold sums. finish() turns these into fractions and a deviation, then clears the running weight,
 * so merging has to come before it. The percentile, majority and minority queries read the
 * finished histogram.
 */
#include "statistics/band_statistics.h"

#include <algorithm>
#include <cmath>

namespace vexa {

// Until finish(), value is divided by pairs, not pairs - 1. Merging single pairs (0, 0) and (2, 4)
// gives 2 * 4 * 0.5 * 0.5 = 2, which finish() turns into 2 * 2 / 1 = 4.
void Covariance::merge(const Covariance& other) {
    if (!(other.pairs > 0)) return;
    const double all = pairs + other.pairs, share = other.pairs / all;
    const double da = other.meanA - meanA, db = other.meanB - meanB;
    value = value * (pairs / all) + other.value * share + da * db * (pairs / all) * share;
    meanA += da * share;
    meanB += db * share;
    pairs = all;
}

void Covariance::finish() {
    if (!(pairs > 0)) return;
    value = pairs > 1 ? value * pairs / (pairs - 1) : 0;
    // Zero pairs make a second finish() harmless.
    pairs = 0;
}

void Moments::merge(const Moments& other) {
    minimum = std::min(minimum, other.minimum);
    maximum = std::max(maximum, other.maximum);
    if (!(other.weight > 0)) return;
    const double all = weight + other.weight, distance = other.mean - mean;
    // The squares are summed about each part's own mean, so the gap between the means must be
    // added before mean and weight change. Means 2 and 6 with weights 1 and 3 add 16 * 3 / 4 = 12.
    squares += other.squares + distance * distance * (other.weight * weight / all);
    mean += distance * (other.weight / all);
    weight = all;
}

void BandStatistics::reset() {
    // The covariances outlive the reset, contents included.
    std::vector<Covariance> kept = std::move(covariances);
    *this = {};
    covariances = std::move(kept);
}

void BandStatistics::defineHistogram(int32_t count, double width, double low, double high) {
    // A negative count leaves the bins as they are.
    if (count >= 0) bins.assign(static_cast<size_t>(count), 0);
    limitMin = low;
    limitMax = high;
    resolution = width;
    if (!(high >= low)) return;  // no range, so no histogram
    if (!(width > 0)) resolution = 1;
    limitMax = std::max(high, low + resolution);
}

void BandStatistics::defineHistogramOver(double low, double high) {
    // Dividing by 255 puts high itself in the last of the 256 bins: 0 to 510 gives width 2, and
    // 510 / 2 = 255.
    defineHistogram(256, (high - low) / 255, low, high);
    running.minimum = low;
    running.maximum = high;
}

void BandStatistics::addToHistogram(double value, double weight) {
    if (bins.empty()) bins.assign(256, 0);
    // The small addition offsets rounding: 0.3 / 0.1 comes out just under 3 and would otherwise
    // fall into bin 2.
    const double bin = (value - limitMin) / resolution + 0.001;
    if (bin > -1 && bin < static_cast<double>(bins.size())) bins[static_cast<size_t>(std::max(bin, 0.0))] += weight;
    else resolution = -resolution;
}

void BandStatistics::finish() {
    const double weight = running.weight;
    if (!(weight > 0)) return;
    mean = running.mean;
    sampleCount = weight;
    deviation = std::sqrt(running.squares / (weight > 1 ? weight - 1 : weight));
    if (resolution > 0) {
        size_t used = 0;
        for (size_t i = 0; i < bins.size(); ++i) {
            bins[i] /= weight;
            if (bins[i] > 0) used = i + 1;
        }
        // Bins of width 1 from 0 lose their empty tail, but at least one stays.
        if (resolution == 1 && limitMin == 0) {
            limitMax = running.maximum;
            bins.resize(std::min(bins.size(), std::max<size_t>(used, 1)));
        }
    }
    running.weight = running.mean = running.squares = 0;
}

void BandStatistics::finishCovariances() {
    for (Covariance& covariance : covariances) covariance.finish();
}

void BandStatistics::merge(const BandStatistics& other) {
    if (!(other.running.weight > 0)) return;
    if (running.weight == 0)
        defineHistogram(static_cast<int32_t>(other.bins.size()), other.resolution, other.limitMin, other.limitMax);
    running.merge(other.running);
    for (size_t i = 0; i < std::min(covariances.size(), other.covariances.size()); ++i)
        covariances[i].merge(other.covariances[i]);
    // Without two usable histograms only the moments and covariances are merged.
    if (!(resolution > 0 && other.resolution > 0)) {
        resolution = 0;
        return;
    }
    const auto take = [this](const std::vector<double>& weights, double width, double low) {
        for (size_t i = 0; i < weights.size(); ++i) {
            const double bin = (static_cast<double>(i) * width + low - limitMin) / resolution + 0.0001;
            if (weights[i] > 0 && bin > -1 && bin < static_cast<double>(bins.size()))
                bins[static_cast<size_t>(std::max(bin, 0.0))] += weights[i];
        }
    };
    const double low = running.minimum, high = running.maximum;
    if (low < limitMin || high > limitMax || (resolution == 1 && high - low >= static_cast<double>(bins.size()))) {
        // The old bins, width and start must be saved before the new layout overwrites them. If 0
        // to 255 grows to 0 to 510, old bin 100 lands in bin 50.
        const std::vector<double> before = std::move(bins);
        const double width = resolution, from = limitMin;
        defineHistogramOver(low, high);
        take(before, width, from);
    }
    take(other.bins, other.resolution, other.limitMin);
}

std::optional<double> BandStatistics::percentile(double percent) const {
    if (!hasHistogram()) return {};
    // The bins are fractions by now, so sampleCount turns them back into counts.
    const double wanted = std::floor(sampleCount * percent / 100);
    double seen = 0;
    for (size_t i = 0; i < bins.size(); ++i) {
        seen += sampleCount * bins[i];
        if (seen >= wanted) return static_cast<double>(i) * resolution + limitMin;
    }
    return {};
}

std::optional<double> BandStatistics::majority() const {
    if (!hasHistogram()) return {};
    const auto best = std::max_element(bins.begin(), bins.end());
    // A tie for the highest bin has no answer.
    if (!(*best > 0) || std::find(best + 1, bins.end(), *best) != bins.end()) return {};
    return static_cast<double>(best - bins.begin()) * resolution + limitMin;
}

std::optional<double> BandStatistics::minority() const {
    if (!hasHistogram()) return {};
    auto best = bins.end();
    bool unique = false;
    for (auto bin = bins.begin(); bin != bins.end(); ++bin) {
        if (!(*bin > 0)) continue;
        // A smaller bin clears an earlier tie: 3, 3, 1 yields the third bin.
        if (best == bins.end() || *bin < *best) best = bin, unique = true;
        else if (*bin == *best) unique = false;
    }
    if (!unique) return {};
    return static_cast<double>(best - bins.begin()) * resolution + limitMin;
}

}  // namespace vexa
