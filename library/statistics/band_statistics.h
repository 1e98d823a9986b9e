// Statistics of one band, computed while values stream through: minimum and maximum, mean and standard deviation, a
// histogram if one is defined, and covariances with other bands. Infinite values and not-a-number are ignored. `finish`
// turns the running sums into results. Before that, statistics of different parts of a raster can be merged.
//
// A value outside the range of the histogram switches it off (`resolution` becomes negative), because a histogram that
// lacks values would be wrong. If the range isn't known beforehand, call `widenHistogram` before each block.
//
// Histograms made for a range have bins whose width is a power of two, with edges at multiples of it. Such histograms
// combine without loss: merging those of parts gives the histogram of the whole.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>
#include <vector>

namespace vexa {

// The covariance of two bands: of the pairs so far until `finish`, then the sample covariance.
struct Covariance {
    double pairs = 0, value = 0, meanA = 0, meanB = 0;

    void add(double a, double b) {
        ++pairs;
        const double da = (a - meanA) / pairs, db = (b - meanB) / pairs;
        meanA += da;
        meanB += db;
        value += (pairs - 1) * da * db - value / pairs;
    }
    void merge(const Covariance& other);
    void finish();
};

// Mean, variance and extremes of a set of values. Sums are updated by Welford's method (1962) and merged by that of
// Chan, Golub and LeVeque (1979).
struct Moments {
    static constexpr double largestNumber = std::numeric_limits<double>::max();
    double minimum = largestNumber, maximum = -largestNumber;
    double weight = 0, mean = 0, squares = 0;  // squares: sum of the squared distances from the mean

    void add(double value, double addedWeight) {  // `value` must be finite
        maximum = value > maximum ? value : maximum;
        minimum = value < minimum ? value : minimum;
        if (!(addedWeight > 0)) return;
        const double distance = value - mean;
        weight += addedWeight;
        mean += distance * addedWeight / weight;
        squares += (value - mean) * distance * addedWeight;
    }
    void merge(const Moments& other);
};

class BandStatistics {
public:
    static constexpr double largestNumber = Moments::largestNumber;

    Moments running;                 // minimum and maximum are also valid after `finish`
    double mean = 0, deviation = 0;  // valid after `finish`
    double sampleCount = 0;          // valid after `finish`

    // Bin i begins at limitMin + i * resolution and ends where the next one begins. limitMax is only the greatest
    // expected value. Bins hold weights until `finish`, and then fractions of 1.
    std::vector<double> bins;
    double resolution = 0, limitMin = largestNumber, limitMax = -largestNumber;
    bool hasFractions = false;            // false: each bin of width 1 holds a single integer
    std::vector<Covariance> covariances;  // one for each band

    bool isValid() const { return running.maximum >= running.minimum; }
    bool hasHistogram() const { return !bins.empty() && resolution > 0 && limitMax >= limitMin; }

    // Resets everything but the number of covariances.
    void reset();
    void defineHistogram(int32_t count, double width, double low, double high);
    // Defines 256 bins from `low` to `high` that are at least `narrowest` wide.
    void defineHistogramOver(double low, double high, double narrowest = 0);
    // Widens the histogram to include this range. Present bins are combined.
    void widenHistogram(double low, double high, double narrowest = 0);
    // An offset that is added to a value's bin number before truncation. If edges aren't multiples of the bin width,
    // values on an edge may otherwise fall into the bin below because of rounding.
    double edgeTolerance() const { return isAligned() ? 0 : 0.001; }

    void add(double value, double weight = 1) {
        if (!(value - value == 0)) return;
        hasFractions |= value != std::floor(value);
        running.add(value, weight);
        if (resolution > 0) addToHistogram(value, weight);
    }
    // Counts a value in its bin only. `running` must already include it.
    void addToHistogram(double value, double weight);

    void finish();
    void finishCovariances();
    std::vector<double> covarianceValues() const;
    void setCovarianceValues(const std::vector<double>& values);  // sets them as finished covariances
    BandStatistics finished() const;  // a finished copy, including covariances, while accumulation goes on
    // Continues to accumulate after `finish`. `from` has the sums from which the results were made.
    void resume(const Moments& from);
    // Both statistics must be unfinished. Raises E_INVALIDARG if the other one has covariances for more bands than
    // this.
    void merge(const BandStatistics& other);

    // Percentiles, median, majority and minority are the lower edge of a bin of the histogram; call `finish` first. Empty
    // without a histogram; majority and minority also if several bins have the same count.
    std::optional<double> percentile(double percent) const { return valueAt(std::floor(sampleCount * percent / 100)); }
    std::optional<double> median() const { return valueAt(sampleCount / 2); }  // the middle value of an odd number
    std::optional<double> majority() const;
    std::optional<double> minority() const;
    // Empty if a bin can contain several values, because any of them may be the median.
    std::optional<double> exactMedian() const { return exactValue(median()); }
    std::optional<double> exactMajority() const { return exactValue(majority()); }

private:
    std::optional<double> exactValue(std::optional<double> binEdge) const;
    // The lower edge of the first bin at which the cumulative count reaches `wanted`.
    std::optional<double> valueAt(double wanted) const;
    // The bins' edges are multiples of a width that is a power of two.
    bool isAligned() const;
    double coarsenessOf(const BandStatistics& part) const;
    void takeBins(const BandStatistics& from);
};

}  // namespace vexa
