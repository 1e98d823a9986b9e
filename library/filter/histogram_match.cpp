#include "filter/histogram_match.h"

#include "platform/com/error.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vexa {
namespace {

constexpr double mostValues = 1 << 24;  // no table needs to be longer, and a damaged histogram mustn't ask for one

bool hasUnitBins(const CountedValues& histogram) {
    return (histogram.maximum - histogram.minimum) / static_cast<double>(histogram.counts.size()) == 1;
}

// The value of the first bin: bins of whole numbers begin half a unit before it.
size_t firstValue(const CountedValues& histogram) {
    const double first = histogram.minimum + (hasUnitBins(histogram) ? 0.5 : 0);
    if (!(first < mostValues)) fail(E_INVALIDARG, "The histogram's values are too large for a table.");
    return first > 0 ? static_cast<size_t>(first) : 0;
}

std::vector<double> laidInto(size_t length, const CountedValues& histogram) {
    const size_t first = firstValue(histogram);
    if (first + histogram.counts.size() > length) fail(E_INVALIDARG, "The histograms cover different values.");
    std::vector<double> counts(length);
    std::copy(histogram.counts.begin(), histogram.counts.end(), counts.begin() + static_cast<ptrdiff_t>(first));
    return counts;
}

}  // namespace

std::vector<double> scaledSums(std::span<const double> counts) {
    const double top = counts.size() < 256 ? 255 : 4095;
    std::vector<double> sums(counts.size());
    std::partial_sum(counts.begin(), counts.end(), sums.begin());
    const double total = sums.empty() ? 0 : sums.back();
    for (double& sum : sums) sum = std::min(std::ceil(sum * top / total), top);
    return sums;
}

std::vector<int32_t> matchHistograms(const CountedValues& given, const CountedValues& wished) {
    if (given.counts.empty() || wished.counts.empty()) fail(E_INVALIDARG, "A histogram has no counts.");
    std::vector<double> from = given.counts, to = wished.counts;
    if (hasUnitBins(given) && hasUnitBins(wished)) {
        const size_t length = std::max(firstValue(given) + from.size(), firstValue(wished) + to.size());
        from = laidInto(length, given);
        to = laidInto(length, wished);
    } else if (from.size() < to.size()) {
        from = laidInto(to.size(), given);
    } else if (to.size() < from.size()) {
        to = laidInto(from.size(), wished);
    }

    std::vector<int32_t> table(from.size());
    std::iota(table.begin(), table.end(), 0);
    const auto empty = [](const std::vector<double>& counts) {
        return !(std::accumulate(counts.begin(), counts.end(), 0.0) > 0);
    };
    if (empty(from) || empty(to)) return table;  // nothing to go by: every value stays
    from = scaledSums(from);
    to = scaledSums(to);
    size_t reached = 0;
    for (size_t i = 0; i < from.size(); ++i) {
        while (reached + 1 < to.size() && to[reached] < from[i]) ++reached;
        table[i] = static_cast<int32_t>(reached);
    }
    return table;
}

}  // namespace vexa
