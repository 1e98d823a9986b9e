/*
 * Merges running sums, keeps histograms wide enough for their values and turns both into results.
 * Values enter through `add`, which updates `running` and then the bin; `finish` divides bins by
 * the weight and clears the sums, and the queries at the end read those fractions together with
 * sampleCount. When a range grows, widenHistogram defines coarser bins and takeBins moves the old
 * weights into them. The sign of `resolution` is shared state: above 0 the histogram counts,
 * otherwise it is off.
 */
#include "statistics/band_statistics.h"

#include "platform/com/error.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Rounds up to a power of two.
double powerFrom(double value) {
    // frexp gives a fraction from 0.5 to below 1, and exactly 0.5 for powers of two: 5 is 0.625 *
    // 2^3 and becomes 8, while 4 is 0.5 * 2^3 and stays 4. Zero becomes a tiny width that
    // constrains nothing.
    int exponent = 0;
    const double fraction = std::frexp(std::max(value, 1e-300), &exponent);
    return std::ldexp(1, fraction == 0.5 ? exponent - 1 : exponent);
}

}  // namespace

void Covariance::merge(const Covariance& other) {
    if (!(other.pairs > 0)) return;
    const double all = pairs + other.pairs, share = other.pairs / all;
    const double da = other.meanA - meanA, db = other.meanB - meanB;
    // Until `finish`, value is the mean product of distances, not their sum. Merging the single
    // pairs (0, 0) and (2, 4) gives 2 * 4 * 0.5 * 0.5 = 2.
    value = value * (pairs / all) + other.value * share + da * db * (pairs / all) * share;
    meanA += da * share;
    meanB += db * share;
    pairs = all;
}

void Covariance::finish() {
    if (!(pairs > 0)) return;
    value = pairs > 1 ? value * pairs / (pairs - 1) : 0;
    pairs = 0;
}

void Moments::merge(const Moments& other) {
    minimum = std::min(minimum, other.minimum);
    maximum = std::max(maximum, other.maximum);
    // Extremes are merged before this check because `add` also records them for values of weight
    // 0.
    if (!(other.weight > 0)) return;
    const double all = weight + other.weight, distance = other.mean - mean;
    squares += other.squares + distance * distance * (other.weight * weight / all);
    if (!(squares <= largestNumber)) squares = largestNumber;
    mean += distance * (other.weight / all);
    weight = all;
}

void BandStatistics::reset() {
    std::vector<Covariance> kept = std::move(covariances);
    *this = {};
    covariances = std::move(kept);
}

void BandStatistics::defineHistogram(int32_t count, double width, double low, double high) {
    if (count >= 0) bins.assign(static_cast<size_t>(count), 0);
    limitMin = low;
    limitMax = high;
    resolution = width;
    if (!(high >= low)) return;  // without a range there is no histogram
    if (!(width > 0)) resolution = 1;
    limitMax = std::max(high, low + resolution);
}

void BandStatistics::defineHistogramOver(double low, double high, double narrowest) {
    constexpr int32_t count = 256;
    double width = 1, start = low;  // for a single value, the right bin width isn't known yet
    if (low < high) {
        // Dividing before subtracting keeps the range of very large values from overflowing. From
        // 3 to 1026 the width is 4 at first, but bins aligned to multiples of 4 would have to
        // number 257, so the loop doubles it to 8.
        width = std::max(powerFrom(high / count - low / count), powerFrom(narrowest));
        while (std::floor(high / width) - std::floor(low / width) >= count) width *= 2;
        start = std::floor(low / width) * width;
    }
    defineHistogram(count, width, start, high);
    // defineHistogram has set limitMax at least one bin above the start. Restoring it lets
    // widenHistogram recognize a single value by limitMin == limitMax.
    limitMax = high;
}

bool BandStatistics::isAligned() const {
    return powerFrom(resolution) == resolution && std::floor(limitMin / resolution) * resolution == limitMin;
}

// The bin width needed to take over the bins of `part`. A single value fits into bins of any width.
double BandStatistics::coarsenessOf(const BandStatistics& part) const {
    if (part.running.minimum < part.running.maximum) return part.resolution;
    return hasFractions ? 0 : std::min(part.resolution, 1.0);
}

void BandStatistics::widenHistogram(double low, double high, double narrowest) {
    const double end = limitMin + static_cast<double>(bins.size()) * resolution;
    const bool flat = limitMin == limitMax;
    // The width for a single value is provisional, so a different value leads to new bins even if
    // it would fit into the present ones.
    const bool reaches = flat ? low == limitMin && high == limitMin : low >= limitMin && high < end;
    if (resolution > 0 && reaches && resolution >= narrowest) {
        limitMax = std::max(limitMax, high);
        return;
    }
    if (!(running.weight > 0)) return defineHistogramOver(low, high, narrowest);
    if (!(resolution > 0)) return;  // switched off, because values are missing in the histogram
    // The copy is needed because defining the new bins clears the old ones.
    const BandStatistics before = *this;
    defineHistogramOver(std::min(low, running.minimum), std::max(high, running.maximum),
                        std::max(narrowest, coarsenessOf(before)));
    takeBins(before);
}

void BandStatistics::takeBins(const BandStatistics& from) {
    const double inside = from.isAligned() ? 0 : 0.5;  // a bin that spans two new bins is assigned by its middle
    for (size_t i = 0; i < from.bins.size(); ++i) {
        if (!(from.bins[i] > 0)) continue;
        const double value = (static_cast<double>(i) + inside) * from.resolution + from.limitMin;
        // Clamping keeps a bin's position within the values really seen. For a single value it
        // restores that value exactly: 5 in a bin from 4 to 8 is moved as 5, not 4.
        addToHistogram(std::clamp(value, from.running.minimum, from.running.maximum), from.bins[i]);
    }
}

void BandStatistics::addToHistogram(double value, double weight) {
    if (bins.empty()) bins.assign(256, 0);
    const double bin = (value - limitMin) / resolution + edgeTolerance();
    // A value less than one bin below limitMin still counts in the first bin.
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
        size_t usedBinCount = 0;
        for (size_t i = 0; i < bins.size(); ++i) {
            bins[i] /= weight;
            if (bins[i] > 0) usedBinCount = i + 1;
        }
        // For integers from 0, empty bins at the end are dropped: if 9 is the greatest value, 10
        // of 256 bins remain.
        if (resolution == 1 && limitMin == 0) {
            limitMax = running.maximum;
            bins.resize(std::min(bins.size(), std::max<size_t>(usedBinCount, 1)));
        }
    }
    running.weight = running.mean = running.squares = 0;
}

void BandStatistics::finishCovariances() {
    for (Covariance& covariance : covariances) covariance.finish();
}

std::vector<double> BandStatistics::covarianceValues() const {
    std::vector<double> values;
    for (const Covariance& covariance : covariances) values.push_back(covariance.value);
    return values;
}

void BandStatistics::setCovarianceValues(const std::vector<double>& values) {
    covariances.clear();
    for (const double value : values) covariances.push_back({.value = value});
}

BandStatistics BandStatistics::finished() const {
    BandStatistics copy = *this;
    copy.finish();
    copy.finishCovariances();
    return copy;
}

void BandStatistics::resume(const Moments& from) {
    running = from;
    sampleCount = 0;
    // Fractions become weights again, but bins dropped by `finish` don't return. Call
    // widenHistogram before adding greater values, or they switch the histogram off.
    for (double& bin : bins) bin *= from.weight;
}

void BandStatistics::merge(const BandStatistics& other) {
    // Merging changes bins and sums while reading `other`, so merging with itself needs a copy.
    if (&other == this) return merge(BandStatistics(other));
    if (!(other.running.weight > 0)) return;
    if (covariances.size() < other.covariances.size()) {
        if (running.weight > 0)
            fail(E_INVALIDARG, "The statistics are of different numbers of bands, so they can't be merged.");
        covariances.resize(other.covariances.size());
    }
    for (size_t i = 0; i < other.covariances.size(); ++i) covariances[i].merge(other.covariances[i]);
    hasFractions |= other.hasFractions;
    if (running.weight == 0) {
        bins = other.bins;
        resolution = std::max(other.resolution, 0.0);
        limitMin = other.limitMin;
        limitMax = other.limitMax;
    } else if (!(resolution > 0 && other.resolution > 0)) {
        // If either histogram lacks values, the merged one would too, so it stays off.
        resolution = 0;
    } else if (resolution == other.resolution && limitMin == other.limitMin) {
        bins.resize(std::max(bins.size(), other.bins.size()));
        limitMax = std::max(limitMax, other.limitMax);
        for (size_t i = 0; i < other.bins.size(); ++i) bins[i] += other.bins[i];
    } else {
        widenHistogram(other.running.minimum, other.running.maximum, coarsenessOf(other));
        takeBins(other);
    }
    // This comes last because widenHistogram and takeBins need `running` to describe only the
    // values already in the present bins.
    running.merge(other.running);
}

std::optional<double> BandStatistics::valueAt(double wanted) const {
    if (!hasHistogram()) return {};
    double seen = sampleCount * 1e-9;  // tolerance, because fractions are rounded: 49 times 1/49 is less than 1
    for (size_t i = 0; i < bins.size(); ++i) {
        seen += sampleCount * bins[i];
        // Skipping empty bins makes percentile 0 return the first bin in use.
        if (bins[i] > 0 && seen >= wanted) return static_cast<double>(i) * resolution + limitMin;
    }
    return {};
}

std::optional<double> BandStatistics::exactValue(std::optional<double> binEdge) const {
    if (running.minimum == running.maximum) return running.minimum;
    const bool areIntegers = resolution == 1 && !hasFractions && limitMin == std::floor(limitMin);
    return areIntegers ? binEdge : std::nullopt;
}

std::optional<double> BandStatistics::majority() const {
    if (!hasHistogram()) return {};
    const auto best = std::max_element(bins.begin(), bins.end());
    if (!(*best > 0) || std::find(best + 1, bins.end(), *best) != bins.end()) return {};
    return static_cast<double>(best - bins.begin()) * resolution + limitMin;
}

std::optional<double> BandStatistics::minority() const {
    if (!hasHistogram()) return {};
    auto rarestBin = bins.end();
    bool unique = false;
    for (auto bin = bins.begin(); bin != bins.end(); ++bin) {
        if (!(*bin > 0)) continue;
        // A rarer bin cancels an earlier tie: counts 3, 2, 2, 1 give the last bin, but 3, 2, 2
        // give nothing.
        if (rarestBin == bins.end() || *bin < *rarestBin) {
            rarestBin = bin;
            unique = true;
        } else if (*bin == *rarestBin) unique = false;
    }
    if (!unique) return {};
    return static_cast<double>(rarestBin - bins.begin()) * resolution + limitMin;
}

}  // namespace vexa
