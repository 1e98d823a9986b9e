/*
 * Sorts values into histogram bins, gives the edges of a bin and finds the limits that cut a
 * percentage off both ends. The arithmetic is in HistogramBins, which works with bins of equal
 * width or, if breaks are present, with edges from that list. RasterHistogram keeps such bins as
 * its state, stores and loads them, and offers the arithmetic through interfaces that answer with
 * result codes. The two functions at the end build histograms from plain counts or from a stored
 * band histogram.
 */
#include "statistics/raster_histogram.h"

#include "platform/core/persisted.h"

#include <algorithm>
#include <numeric>
#include <tuple>

namespace vexa {

// With a minimum of 0, a width of 2.5 and four bins, 6 gives 2.4 and so bin 2. Values outside the
// range go to the first or last bin, so 10 and 99 both give 3.
int32_t HistogramBins::binOf(double value) const {
    if (breaks.empty()) {
        const double bin = (value - minimum) / width;
        // Also catches NaN, which arises when the width is 0 and the value equals the minimum.
        if (!(bin > 0)) return 0;
        return bin < count ? static_cast<int32_t>(bin) : count - 1;
    }
    if (!(value > breaks.front())) return 0;
    // A value on a break belongs to the bin that begins there: with breaks {0, 1, 5}, 1 goes to
    // bin 1. The last break has no bin of its own, so min puts 5 into bin 1 too. The search needs
    // ascending breaks.
    const auto above = std::upper_bound(breaks.begin(), breaks.end(), value);
    return std::min(static_cast<int32_t>(above - breaks.begin()), count) - 1;
}

std::pair<double, double> HistogramBins::edgesOf(int32_t bin) const {
    if (bin < 0 || bin >= count) fail(E_INVALIDARG, "The histogram has no such bin.");
    // There is one break more than there are bins, so bin + 1 exists for the last bin too.
    if (!breaks.empty()) return {breaks[static_cast<size_t>(bin)], breaks[static_cast<size_t>(bin) + 1]};
    const double lower = bin * width + minimum;
    return {lower, lower + width};
}

// First skips falling counts at both ends, then moves inwards from each end until the percentage
// is exceeded. With counts {1, 2, 94, 3} and 2 percent on both sides, the limits are the lower
// edge of bin 1 and the upper edge of bin 3.
std::pair<double, double> HistogramBins::percentClip(double low, double high, int32_t leading, int32_t trailing) const {
    if (count < 1) fail(E_PENDING, "The histogram is empty.");
    if (counts.empty()) fail(E_FAIL, "The histogram has no counts.");
    const auto& c = counts;
    const int32_t lastBin = count - 1;
    const auto countAt = [&](int32_t bin) { return c[static_cast<size_t>(bin)]; };
    int32_t start = 0, end = lastBin;
    while (start < leading && start < lastBin && countAt(start) > countAt(start + 1)) ++start;
    // The two limits differ in kind: leading is the furthest bin the start may reach, trailing the
    // lowest index the end may reach. 0 turns the second one off.
    if (trailing > 0 && trailing < lastBin)
        while (end > trailing && end > start && countAt(end) > countAt(end - 1)) --end;

    // Leading bins that were skipped don't count toward the total, but trailing ones do.
    const double total = std::accumulate(c.begin() + start, c.end(), 0.0);
    if (total == 0) fail(E_FAIL, "The histogram counts nothing.");
    int32_t lowBin = start, highBin = end;
    // The position is tested before the count is added, so the loop can't leave the list. At 0
    // percent it still passes over empty bins, since a sum of 0 isn't above 0.
    for (double sum = 0; lowBin < lastBin && (sum += countAt(lowBin)) <= total / 100 * low;) ++lowBin;
    for (double sum = 0; highBin > start && (sum += countAt(highBin)) <= total / 100 * high;) --highBin;
    return {edgesOf(lowBin).first, edgesOf(highBin).second};
}

namespace {

class RasterHistogram final
    : public Object<RasterHistogram, IRasterHistogram, IRasterHistogramImpl, IBinFunction, StreamForm<RasterHistogram>,
                    VersionForm<RasterHistogram>, XmlForm<RasterHistogram>, JsonForm<RasterHistogram>> {
public:
    static constexpr Guid clsid = classes::RasterHistogram;
    static constexpr auto className = "RasterHistogram";
    static constexpr Versions versions{-1, -1, -1, -1, 1};

    struct State : HistogramBins {
        void fields(auto& a) {
            if (a.stream) {
                Variant array;
                if (!a.reading && !counts.empty()) array = counts;
                a("Counts", array);
                // An empty Variant isn't an array and leaves the counts as they are.
                if (a.reading && array.isArray()) counts = array.list<double>();
                a("Min", minimum);
                a("Max", maximum);
                a("BinWidth", width);
                a("Size", count);
                a("Bins", breaks);
            } else {
                a("Size", count);
                a("Min", minimum);
                a("Max", maximum);
                // the earlier counts belong to other bins
                if (a.reading) {
                    counts.clear();
                    breaks.clear();
                }
                a("Counts", counts);
                // When writing, the breaks are left out if there are none; when reading they are
                // asked for each time.
                if (a.reading || !breaks.empty()) a("Bins", breaks);
                // The text form doesn't carry the width, so it is derived here: 0 to 10 in four
                // bins gives 2.5.
                if (a.reading && count > 0 && maximum > minimum) width = (maximum - minimum) / count;
            }
        }
        void check() {
            // A negative count is raised to 0 before the conversion, which would otherwise make it
            // a huge number.
            const auto bins = static_cast<size_t>(std::max(count, 0));
            if (count < 0 || (!counts.empty() && counts.size() < bins) ||
                (!breaks.empty() && breaks.size() != bins + 1))
                fail(E_FAIL, "The stored histogram doesn't have as many bins as it says.");
            // Surplus counts are cut off. Having no counts at all is allowed and stays so.
            counts.resize(std::min(counts.size(), bins));
        }
    };
    State state;

    HRESULT get_Counts(VARIANT* counts) override {
        if (!counts) return E_POINTER;
        return guarded([&] {
            VariantClear(counts);  // the caller's variable may hold an earlier answer
            if (!state.counts.empty()) *counts = Variant(state.counts).detach();
        });
    }
    HRESULT put_Counts(VARIANT* counts) override {
        if (!counts) return E_POINTER;
        return guarded([&] {
            const Variant array(*counts);
            if (!array.isArray()) fail(E_INVALIDARG, "The counts of the histogram aren't an array.");
            State fresh = state;
            fresh.counts = array.list<double>();
            fresh.count = static_cast<int32_t>(fresh.counts.size());
            // Compared before the state is replaced, as it needs the old number of bins.
            if (fresh.count != state.count) fresh.breaks.clear();  // the breaks belong to another number of bins
            state = std::move(fresh);
        });
    }
    // The object is its own bin function, so later changes to the histogram show there as well.
    HRESULT get_BinFunction(IBinFunction** function) override { return give(function, Ref<IBinFunction>(this)); }

    HRESULT Initialize(int32_t count, double minimum, double maximum, const double* breaks,
                       const double* counts) override {
        // Cleared before the arguments are checked, so a failed call leaves a histogram without
        // bins rather than the old one.
        state.counts.clear();
        state.breaks.clear();
        state.count = 0;
        // The negated comparison refuses NaN as well. Equal limits are allowed and give a width of
        // 0.
        if (count < 1 || !counts || !(minimum <= maximum)) return E_INVALIDARG;
        return guarded([&] {
            State fresh{{count, minimum, maximum, (maximum - minimum) / count, {counts, counts + count}, {}}};
            // Callers pass only the lower edge of each bin; the maximum is appended as the upper
            // edge of the last.
            if (breaks) {
                fresh.breaks.assign(breaks, breaks + count);
                fresh.breaks.push_back(maximum);
            }
            state = std::move(fresh);
        });
    }
    HRESULT GetRange(int32_t* bins, double* minimum, double* maximum) override {
        if (!bins || !minimum || !maximum) return E_POINTER;
        *bins = state.count;
        *minimum = state.minimum;
        *maximum = state.maximum;
        return S_OK;
    }
    HRESULT ComputePercentClip(double lowPercent, double highPercent, double* low, double* high) override {
        if (!low || !high) return E_POINTER;
        return guarded(
            [&] { std::tie(*low, *high) = state.percentClip(lowPercent, highPercent, leading_, trailing_); });
    }
    PROPERTY(int32_t, LeadingSkipLimit, leading_);
    PROPERTY(int32_t, TrailingSkipIndex, trailing_);
    HRESULT get_HasBins(VARIANT_BOOL* has) override { return give(has, state.count >= 1); }

    HRESULT get_BinCount(int32_t* count) override { return give(count, state.count); }
    // Two interfaces declare GetBinIndex; this implements both.
    HRESULT GetBinIndex(double value, int32_t* bin) override { return give(bin, state.binOf(value)); }
    HRESULT GetBinRange(int32_t bin, double* upper, double* lower) override {
        if (!upper || !lower) return E_POINTER;
        // The interface asks for the upper edge first, edgesOf returns the lower one first; tie
        // puts them in the right place.
        return guarded([&] { std::tie(*lower, *upper) = state.edgesOf(bin); });
    }
    HRESULT Reserved() override { return S_OK; }

private:
    // By default the start may move as far as bin 10, and the end isn't moved.
    int32_t leading_ = 10, trailing_ = 0;
};
REGISTER_CLASS(RasterHistogram);

}  // namespace

Ref<IRasterHistogram> newHistogram(const std::vector<double>& counts) {
    const Ref<RasterHistogram> histogram = make<RasterHistogram>();
    // Fills the state directly because Initialize refuses an empty list. Minimum, maximum and
    // width keep their initial values.
    histogram->state.counts = counts;
    histogram->state.count = static_cast<int32_t>(counts.size());
    return histogram;
}
Ref<IRasterHistogram> newHistogram(const BandHistogram& stored) {
    const std::vector<double> counts(stored.counts.begin(), stored.counts.end());
    const Ref<RasterHistogram> histogram = make<RasterHistogram>();
    // Initialize copies the counts, so the local list may go afterwards. A stored histogram
    // without counts raises here.
    check(histogram->Initialize(static_cast<int32_t>(counts.size()), stored.minimum, stored.maximum, nullptr,
                                counts.data()));
    return histogram;
}

}  // namespace vexa
