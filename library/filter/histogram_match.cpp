/*
 * Turns two histograms into a table from old to new pixel values. Both are first converted to
 * counts for whole numbers, then padded to one length and summed up to the same top value. A
 * single walk through both sums finds, for each old value, the first new one whose sum is at least
 * as great. Unusable histograms raise an error, while those with a total of zero give a table that
 * changes nothing.
 */
#include "filter/histogram_match.h"

#include "platform/com/error.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vexa {
namespace {

constexpr double mostValues = 1 << 24;  // limits the table, also for damaged histograms

// The number of pixels for each whole number from 0 on. A bin for a whole number begins half a unit below it; the count
// of a wider bin is spread over its values.
std::vector<double> countsOfValues(CountedValues histogram) {
    const size_t bins = histogram.counts.size();
    // For 256 bins with both edges at 0, the edges become -0.5 and 255.5, so bin i stands for the
    // value i.
    if (histogram.minimum == histogram.maximum) {  // without a range, bins have a width of 1
        histogram.minimum -= 0.5;
        histogram.maximum = histogram.minimum + static_cast<double>(bins);
    }
    const double width = (histogram.maximum - histogram.minimum) / static_cast<double>(bins);
    // The conditions are negated so that NaN fails them too.
    if (!(width > 0) || !(histogram.maximum < mostValues))
        fail(E_INVALIDARG, "The histogram's values are no numbers that a table can have.");
    if (width == 1) {
        // Zeros stand in for the values before the first bin: a minimum of 2.5 gives three of
        // them, and the first count gets index 3.
        std::vector<double> counts(static_cast<size_t>(std::max(histogram.minimum + 0.5, 0.0)));
        counts.insert(counts.end(), histogram.counts.begin(), histogram.counts.end());
        return counts;
    }
    std::vector<double> counts(static_cast<size_t>(std::max(std::ceil(histogram.maximum + 0.5), 1.0)));
    for (size_t i = 0; i < bins; ++i) {
        // The part of a bin below -0.5 is cut off, and its whole count is spread over the rest. A
        // bin that lies entirely below goes to value 0.
        const double first = std::max(histogram.minimum + static_cast<double>(i) * width, -0.5),
                     end = histogram.minimum + static_cast<double>(i + 1) * width;
        if (end <= first) {
            counts[0] += histogram.counts[i];
            continue;
        }
        // Value v covers v - 0.5 to v + 0.5 and gets its share of the bin. A bin from -0.5 to 1.5
        // with a count of 2 gives 1 each to the values 0 and 1.
        for (double value = std::floor(first + 0.5); value - 0.5 < end && value < static_cast<double>(counts.size());
             ++value)
            counts[static_cast<size_t>(value)] +=
                histogram.counts[i] * (std::min(end, value + 0.5) - std::max(first, value - 0.5)) / (end - first);
    }
    return counts;
}

}  // namespace

std::vector<double> scaledSums(std::span<const double> counts) {
    const double top = counts.size() < 256 ? 255 : 4095;
    std::vector<double> sums(counts.size());
    std::partial_sum(counts.begin(), counts.end(), sums.begin());
    const double total = sums.empty() ? 0 : sums.back();
    // The minimum is needed because rounding in the division could lift the last sum just above
    // top, and ceil would then add 1. The total must not be 0; matchHistograms returns earlier in
    // that case.
    for (double& sum : sums) sum = std::min(std::ceil(sum * top / total), top);
    return sums;
}

std::vector<int32_t> matchHistograms(const CountedValues& given, const CountedValues& wished) {
    if (given.counts.empty() || wished.counts.empty()) fail(E_INVALIDARG, "A histogram has no counts.");
    std::vector<double> givenSums = countsOfValues(given), wishedSums = countsOfValues(wished);
    // Equal lengths also make scaledSums choose the same top for both, without which the sums
    // couldn't be compared.
    givenSums.resize(std::max(givenSums.size(), wishedSums.size()));
    wishedSums.resize(givenSums.size());

    std::vector<int32_t> table(givenSums.size());
    std::iota(table.begin(), table.end(), 0);
    const auto empty = [](const std::vector<double>& counts) {
        return !(std::accumulate(counts.begin(), counts.end(), 0.0) > 0);
    };
    if (empty(givenSums) || empty(wishedSums)) return table;  // without counts, every value is kept
    givenSums = scaledSums(givenSums);
    wishedSums = scaledSums(wishedSums);
    // Never moves back, because sums of counts don't fall, so the walk takes linear time. Given
    // sums 64, 128, 192, 255 and wished sums 0, 0, 128, 255 lead to 2, 2, 3, 3.
    size_t reached = 0;
    for (size_t i = 0; i < givenSums.size(); ++i) {
        while (reached + 1 < wishedSums.size() && wishedSums[reached] < givenSums[i]) ++reached;
        table[i] = static_cast<int32_t>(reached);
    }
    return table;
}

}  // namespace vexa
