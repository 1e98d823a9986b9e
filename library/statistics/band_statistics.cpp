#include "statistics/band_statistics.h"

#include "platform/com/error.h"

#include <algorithm>
#include <cmath>

namespace vexa {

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
    pairs = 0;
}

void Moments::merge(const Moments& other) {
    minimum = std::min(minimum, other.minimum);
    maximum = std::max(maximum, other.maximum);
    if (!(other.weight > 0)) return;
    const double all = weight + other.weight, distance = other.mean - mean;
    squares += other.squares + distance * distance * (other.weight * weight / all);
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
    if (!(high >= low)) return;  // no range, so no histogram
    if (!(width > 0)) resolution = 1;
    limitMax = std::max(high, low + resolution);
}

void BandStatistics::defineHistogramOver(double low, double high) {
    defineHistogram(high > low ? 256 : 1, (high - low) / 255, low, high);
    limitMax = high;  // also of a single value: nobody knows yet how fine the bins for others must be
    running.minimum = low;
    running.maximum = high;
}

void BandStatistics::addToHistogram(double value, double weight) {
    if (bins.empty()) bins.assign(256, 0);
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
    for (double& bin : bins) bin *= from.weight;
}

void BandStatistics::merge(const BandStatistics& other) {
    if (&other == this) return merge(BandStatistics(other));
    if (!(other.running.weight > 0)) return;
    if (covariances.size() < other.covariances.size()) {
        if (running.weight > 0) fail(E_INVALIDARG, "Only statistics of equally many bands can be merged.");
        covariances.resize(other.covariances.size());
    }
    if (running.weight == 0) {
        bins.assign(other.bins.size(), 0);
        resolution = other.resolution, limitMin = other.limitMin, limitMax = other.limitMax;
    }
    running.merge(other.running);
    for (size_t i = 0; i < other.covariances.size(); ++i) covariances[i].merge(other.covariances[i]);
    if (!(resolution > 0 && other.resolution > 0)) {
        resolution = 0;
        return;
    }
    const auto binOf = [this](double value, double tolerance) { return (value - limitMin) / resolution + tolerance; };
    const auto take = [&](const std::vector<double>& weights, double width, double low) {
        for (size_t i = 0; i < weights.size(); ++i) {
            if (!(weights[i] > 0)) continue;
            // The values themselves lie within the limits, also where the bin that they come from begins before.
            const double bin = binOf(static_cast<double>(i) * width + low, 0.0001);
            const double last = static_cast<double>(bins.size() - 1);
            bins[bin > 0 ? static_cast<size_t>(std::min(bin, last)) : 0] += weights[i];
        }
    };
    const double low = running.minimum, high = running.maximum;
    if (low < limitMin || high > limitMax || !(binOf(high, 0.001) < static_cast<double>(bins.size()))) {
        const std::vector<double> before = std::move(bins);
        const double width = resolution, from = limitMin;
        defineHistogramOver(low, high);
        take(before, width, from);
    }
    take(other.bins, other.resolution, other.limitMin);
}

std::optional<double> BandStatistics::percentile(double percent) const {
    if (!hasHistogram()) return {};
    const double wanted = std::floor(sampleCount * percent / 100);
    double seen = sampleCount * 1e-9;  // shares are rounded: 49 times a 49th is less than 1
    for (size_t i = 0; i < bins.size(); ++i) {
        seen += sampleCount * bins[i];
        if (seen >= wanted) return static_cast<double>(i) * resolution + limitMin;
    }
    return {};
}

std::optional<double> BandStatistics::majority() const {
    if (!hasHistogram()) return {};
    const auto best = std::max_element(bins.begin(), bins.end());
    if (!(*best > 0) || std::find(best + 1, bins.end(), *best) != bins.end()) return {};
    return static_cast<double>(best - bins.begin()) * resolution + limitMin;
}

std::optional<double> BandStatistics::minority() const {
    if (!hasHistogram()) return {};
    auto best = bins.end();
    bool unique = false;
    for (auto bin = bins.begin(); bin != bins.end(); ++bin) {
        if (!(*bin > 0)) continue;
        if (best == bins.end() || *bin < *best) best = bin, unique = true;
        else if (*bin == *best) unique = false;
    }
    if (!unique) return {};
    return static_cast<double>(best - bins.begin()) * resolution + limitMin;
}

}  // namespace vexa
