// Statistics of one band while values stream through: extremes, mean and deviation, a histogram if one is defined, and
// covariances with other bands. What is no finite number counts for nothing. `finish` turns the running sums into results;
// until then two that saw different parts of a raster can be merged.
//
// A value outside the histogram switches it off (`resolution` turns negative) until it is defined anew: a histogram
// that misses values would lie. Who doesn't know the range beforehand has it widened before each block.
//
// Histograms that are made for a range have bins as wide as a power of two, and the bins of all of them have edges in
// common. So they combine without a loss: what is merged of parts is what the whole would have given.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>
#include <vector>

namespace vexa {

// How one band goes with another: over the pairs seen so far until it is finished, then the sample's covariance.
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

// Moments and extremes of some values, as they are found block by block.
struct Moments {
    static constexpr double most = std::numeric_limits<double>::max();
    double minimum = most, maximum = -most;
    double weight = 0, mean = 0, squares = 0;  // squares: of the distances from the mean

    void add(double value, double by) {  // not for what is no finite number
        maximum = value > maximum ? value : maximum;
        minimum = value < minimum ? value : minimum;
        if (!(by > 0)) return;
        const double distance = value - mean;
        weight += by;
        mean += distance * by / weight;
        squares += (value - mean) * distance * by;
    }
    void merge(const Moments& other);
};

class BandStatistics {
public:
    static constexpr double most = Moments::most;

    Moments running;                 // its extremes are those of the results as well
    double mean = 0, deviation = 0;  // when finished
    double sampleCount = 0;          // when finished

    // Bin i begins at limitMin + i * resolution, and ends where the next begins; limitMax only tells how far values were
    // expected to reach. Weights until it is finished, then shares of 1.
    std::vector<double> bins;
    double resolution = 0, limitMin = most, limitMax = -most;
    bool hasFractions = false;            // otherwise bins one wide have a whole number each
    std::vector<Covariance> covariances;  // one for each band

    bool isValid() const { return running.maximum >= running.minimum; }
    bool hasHistogram() const { return !bins.empty() && resolution > 0 && limitMax >= limitMin; }

    // Back to nothing; the number of covariances stays.
    void reset();
    void defineHistogram(int32_t count, double width, double low, double high);
    // As many bins as are usual, that reach from `low` to `high` and are at least as wide as said.
    void defineHistogramOver(double low, double high, double narrowest = 0);
    // Makes room for these values, too; the bins that there are combine.
    void widenHistogram(double low, double high, double narrowest = 0);
    // Added to a value's distance from limitMin in bins. Edges in odd places are met a little beside them.
    double edgeTolerance() const { return isAligned() ? 0 : 0.001; }

    void add(double value, double weight = 1) {
        if (!(value - value == 0)) return;
        hasFractions |= value != std::floor(value);
        running.add(value, weight);
        if (resolution > 0) addToHistogram(value, weight);
    }
    // Counts in its bin a value that `running` has got already.
    void addToHistogram(double value, double weight);

    void finish();
    void finishCovariances();
    std::vector<double> covarianceValues() const;
    void setCovarianceValues(const std::vector<double>& values);  // as finished ones
    BandStatistics finished() const;  // a copy with both done, for who must not end the accumulation
    // Goes on from statistics that were finished: `from` tells what they were made of.
    void resume(const Moments& from);
    // Both unfinished. E_INVALIDARG when the other has covariances that can't be found here.
    void merge(const BandStatistics& other);

    // The lower edge of a bin, of a finished histogram; nothing where there is none or where bins are equal.
    std::optional<double> percentile(double percent) const { return valueAt(std::floor(sampleCount * percent / 100)); }
    std::optional<double> median() const { return valueAt(sampleCount / 2); }  // the middle one of an odd number
    bool hasExactMedian() const {
        return running.minimum == running.maximum ||
               (resolution == 1 && !hasFractions && limitMin == std::floor(limitMin));
    }
    std::optional<double> majority() const;
    std::optional<double> minority() const;

private:
    std::optional<double> valueAt(double wanted) const;  // so many samples don't lie above it
    bool isAligned() const;                              // with those of all others that were made for a range
    double coarsenessOf(const BandStatistics& part) const;
    void takeBins(const BandStatistics& from);
};

}  // namespace vexa
