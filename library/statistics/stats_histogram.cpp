// StatsHistogram: BandStatistics as an object for hosts. It also converts them to the other objects that hold
// statistics.
#include "statistics/stats_histogram.h"

#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/com/variant.h"
#include "platform/core/persisted.h"
#include "statistics/band_histogram.h"
#include "statistics/raster_histogram.h"
#include "statistics/statistics_state.h"

#include <cmath>
#include <numeric>

namespace vexa {
namespace {

// A missing result is an error here, and the output then stays untouched. ComputeSum differs: it
// answers S_FALSE.
HRESULT giveFound(double* out, const std::optional<double>& value) {
    if (!out) return E_POINTER;
    if (!value) return E_FAIL;
    return give(out, *value);
}

// The elements of an array of doubles. Raises for any other value.
std::vector<double> doublesOf(const VARIANT* value) {
    // The type must be checked before elementsOf reads the data as doubles. The elements are
    // copied, so the result doesn't depend on the caller's array.
    const SAFEARRAY* array = value ? arrayOf(*value) : nullptr;
    if (!array || array->type != VT_R8) fail(E_INVALIDARG, "An array of doubles is needed.");
    const std::span<double> all = elementsOf<double>(array);
    return {all.begin(), all.end()};
}

HRESULT giveDoubles(VARIANT* out, const std::vector<double>& values) {
    return guarded([&] { return give(out, Variant(values)); });
}

// Hosts either set results directly or accumulate: AddValue or Merge, then Finish, then read.
// Plain properties return the fields as they stand and finish nothing. The To... methods work on a
// finished copy, so accumulation can go on afterwards, whereas GetStatistic finishes the state
// itself.
class StatsHistogram final : public Object<StatsHistogram, IStatsHistogram4, IStatsHistogramImpl,
                                           PersistedInText<StatsHistogram>, JsonStreamForm<StatsHistogram>> {
public:
    static constexpr Guid clsid = classes::StatsHistogram;
    static constexpr auto className = "StatsHistogram";
    static constexpr Versions versions{-1, 1, 1, 1, 2, 5, 6};
    using VersionWord = int32_t;
    using State = StatisticsState;
    // Public because statisticsOf hands out a reference to it.
    State state;

    // Texts were supported later than streams.
    HRESULT get_MinNamespaceSupported(BSTR* name) override { return give(name, namespaceOf(3)); }

    // Minimum and maximum have a single field, shared by the running and the finished form. Mean
    // and deviation are fields of their own, apart from running.mean and running.squares.
    PROPERTY(double, Minimum, state.running.minimum);
    PROPERTY(double, Maximum, state.running.maximum);
    PROPERTY(double, Mean, state.mean);
    PROPERTY(double, StandardDeviation, state.deviation);
    HRESULT get_SampleCount(double* count) override { return give(count, state.sampleCount); }

    // Sets the four results only. The sample count, the running sums and the histogram stay as
    // they are.
    HRESULT SetStatistics(double minimum, double maximum, double mean, double deviation) override {
        state.running.minimum = minimum;
        state.running.maximum = maximum;
        state.mean = mean;
        state.deviation = deviation;
        return S_OK;
    }
    HRESULT GetStatistics(double* minimum, double* maximum, double* mean, double* deviation) override {
        // All pointers are checked before the first write, so a failed call changes none of the
        // outputs.
        if (!minimum || !maximum || !mean || !deviation) return E_POINTER;
        *minimum = state.running.minimum;
        *maximum = state.running.maximum;
        *mean = state.mean;
        *deviation = state.deviation;
        return S_OK;
    }
    HRESULT SetState(double minimum, double maximum, double mean, double deviation, double runningMean,
                     double runningSquares, double runningWeight) override {
        // The fields of running are in another order than the parameters: the weight comes third,
        // before mean and squares, though it is the last parameter.
        state.running = {minimum, maximum, runningWeight, runningMean, runningSquares};
        state.mean = mean;
        state.deviation = deviation;
        return S_OK;
    }
    HRESULT GetState(double* minimum, double* maximum, double* mean, double* deviation, double* runningMean,
                     double* runningSquares, double* runningWeight) override {
        // Only the three running outputs are checked here. GetStatistics checks the other four.
        if (!runningMean || !runningSquares || !runningWeight) return E_POINTER;
        *runningMean = state.running.mean;
        *runningSquares = state.running.squares;
        *runningWeight = state.running.weight;
        return GetStatistics(minimum, maximum, mean, deviation);
    }

    // The cast selects the overload with a double weight. Without it, this method would call
    // itself forever.
    HRESULT AddValue(double value, int32_t count) override { return AddValue(value, static_cast<double>(count)); }
    HRESULT AddValue(double value, double weight) override {
        return guarded([&] {
            state.add(value, weight);
            // S_FALSE tells the host that the value was infinite or NaN. It is still a success
            // code, so a loop that only tests for failure goes on.
            return std::isfinite(value) ? S_OK : S_FALSE;
        });
    }
    HRESULT Finish() override { return state.finish(), S_OK; }
    HRESULT Reset() override { return state.reset(), S_OK; }
    HRESULT Merge(IStatsHistogram* other) override {
        // statisticsOf raises an error if the other object is no StatsHistogram, and guarded
        // returns that as the result.
        return guarded([&] { state.merge(statisticsOf(other)); });
    }
    HRESULT ResumeAccumulation(double minimum, double maximum, double weight, double runningMean,
                               double runningSquares) override {
        // Here the weight comes before the mean in the parameters, too, unlike in SetState.
        return state.resume({minimum, maximum, weight, runningMean, runningSquares}), S_OK;
    }
    HRESULT get_IsValid(VARIANT_BOOL* valid) override { return tell(valid, state.isValid()); }

    HRESULT get_HasHistogram(VARIANT_BOOL* has) override { return tell(has, state.hasHistogram()); }
    HRESULT SetHistogramRange(double minimum, double maximum) override {
        // 255 steps lie between 256 evenly spaced values, both limits included: 0 to 255 gives a
        // resolution of 1, 0 to 51 gives 0.2.
        return SetHistogramDefinition(0, (maximum - minimum) / 255, minimum, maximum);
    }
    HRESULT GetHistogramRange(double* minimum, double* maximum) override {
        return GetHistogramDefinition(nullptr, nullptr, minimum, maximum);
    }
    HRESULT SetHistogramDefinition(int32_t bins, double resolution, double minimum, double maximum) override {
        return guarded([&] { state.defineHistogram(bins, resolution, minimum, maximum); });
    }
    // Without a histogram, the range is that of the values.
    HRESULT GetHistogramDefinition(int32_t* bins, double* resolution, double* minimum, double* maximum) override {
        if (!minimum || !maximum) return E_POINTER;
        // Limits in reverse order mean that no range is defined. Equal limits count as defined, as
        // for a histogram of a single value. S_FALSE tells the caller that the range comes from
        // the values instead.
        const bool defined = !(state.limitMax < state.limitMin);
        if (bins) *bins = static_cast<int32_t>(state.bins.size());
        if (resolution) *resolution = state.resolution;
        *minimum = defined ? state.limitMin : state.running.minimum;
        *maximum = defined ? state.limitMax : state.running.maximum;
        return defined ? S_OK : S_FALSE;
    }
    HRESULT get_Histogram(VARIANT* bins) override {
        if (!bins) return E_POINTER;
        *bins = {};
        // The bins hold shares of the sample count, not counts. Multiply by SampleCount to get
        // counts back.
        return state.hasHistogram() ? giveDoubles(bins, state.bins) : S_FALSE;
    }
    HRESULT put_Histogram(VARIANT* bins) override {
        return guarded([&] {
            state.bins = doublesOf(bins);
            // The array holds counts, which become shares: {2, 6} gives a sample count of 8 and
            // bins of 0.25 and 0.75. The sum must be taken before the division. Limits and
            // resolution don't change here; they come from SetHistogramDefinition.
            state.sampleCount = std::accumulate(state.bins.begin(), state.bins.end(), 0.0);
            // Written with a negation so that a sum of NaN is refused as well as zero.
            if (!(state.sampleCount > 0)) fail(E_INVALIDARG, "The histogram counts nothing.");
            for (double& bin : state.bins) bin /= state.sampleCount;
        });
    }

    HRESULT SetCovarianceCount(int32_t bands) override {
        if (bands < 1) return E_INVALIDARG;
        // Replaces all entries, so covariances gathered before are lost. Indexes in the methods
        // below must be less than this count.
        return guarded([&] { state.covariances.assign(static_cast<size_t>(bands), {}); });
    }
    HRESULT SetCovariance(int32_t index, double mode, double value, double a, double b) override {
        Covariance* covariance = covarianceAt(index);
        if (!covariance || (mode != 0 && mode != 1)) return E_INVALIDARG;
        // Mode 1 adds the pair of values a and b and ignores value. Mode 0 sets a result: value is
        // the covariance, a and b are the two means, and the number of pairs is kept.
        if (mode == 1) covariance->add(a, b);
        else *covariance = {covariance->pairs, value, a, b};
        return S_OK;
    }
    HRESULT FinishCovariances() override { return state.finishCovariances(), S_OK; }
    HRESULT get_Covariances(VARIANT* covariances) override {
        if (!covariances) return E_POINTER;
        *covariances = {};
        // Without covariances the caller gets an empty variant and S_FALSE, not an empty array.
        if (state.covariances.empty()) return S_FALSE;
        return guarded([&] { return giveDoubles(covariances, state.covarianceValues()); });
    }
    HRESULT put_Covariances(VARIANT* covariances) override {
        return guarded([&] {
            const std::vector<double> values = doublesOf(covariances);
            if (values.empty()) fail(E_INVALIDARG, "There must be a covariance for each band.");
            state.setCovarianceValues(values);
        });
    }
    HRESULT GetCovarianceState(int32_t index, double* pairs, double* covariance, double* meanA,
                               double* meanB) override {
        const Covariance* pairStatistics = covarianceAt(index);
        if (!pairStatistics) return E_INVALIDARG;
        if (!pairs || !covariance || !meanA || !meanB) return E_POINTER;
        *pairs = pairStatistics->pairs;
        *covariance = pairStatistics->value;
        *meanA = pairStatistics->meanA;
        *meanB = pairStatistics->meanB;
        return S_OK;
    }
    HRESULT SetCovarianceState(int32_t index, double pairs, double covariance, double meanA, double meanB) override {
        Covariance* pairStatistics = covarianceAt(index);
        if (!pairStatistics) return E_INVALIDARG;
        *pairStatistics = {pairs, covariance, meanA, meanB};
        return S_OK;
    }

    HRESULT ComputeMedian(double* median) { return giveFound(median, state.median()); }
    HRESULT ComputeMode(double* mode) { return giveFound(mode, state.majority()); }
    HRESULT ComputeMajority(double* majority) { return ComputeMode(majority); }
    HRESULT ComputeMinority(double* minority) { return giveFound(minority, state.minority()); }
    HRESULT ComputePercentile(double percent, double* value) { return giveFound(value, state.percentile(percent)); }
    // The mean times the count gives the sum: 4 samples with a mean of 2.5 give 10. The output
    // isn't written if the statistics aren't valid.
    HRESULT ComputeSum(double* sum) { return state.isValid() ? give(sum, state.sampleCount * state.mean) : S_FALSE; }
    HRESULT GetStatistic(BSTR name, VARIANT* value) override {
        return guarded(value, [&] { return statistic(bstrToUtf8(name), *value); });
    }

    HRESULT ToRasterStatistics(IRasterStatistics** statistics) override {
        if (!statistics) return E_POINTER;
        *statistics = nullptr;
        if (!state.isValid()) return S_FALSE;
        return guarded([&] {
            const BandStatistics finishedState = state.finished();
            const auto rasterStatistics = create<IRasterStatistics3>(classes::RasterStatistics);
            check(rasterStatistics->put_Minimum(finishedState.running.minimum));
            check(rasterStatistics->put_Maximum(finishedState.running.maximum));
            check(rasterStatistics->put_Mean(finishedState.mean));
            check(rasterStatistics->put_StandardDeviation(finishedState.deviation));
            check(rasterStatistics->put_Count(finishedState.sampleCount));
            check(rasterStatistics->put_IsValid(VARIANT_TRUE));
            // Median and mode are passed on only if there are exact ones. Otherwise the new
            // object's own values stay.
            if (const auto median = finishedState.exactMedian()) check(rasterStatistics->put_Median(*median));
            if (const auto mode = finishedState.exactMajority()) check(rasterStatistics->put_Mode(*mode));
            Variant covariances(finishedState.covarianceValues());
            // An empty list isn't passed on. The cast is needed because put_Covariances takes a
            // pointer to a non-const VARIANT, while get() gives a const one.
            if (!finishedState.covariances.empty())
                check(rasterStatistics->put_Covariances(const_cast<VARIANT*>(&covariances.get())));
            return give(statistics, rasterStatistics);
        });
    }
    HRESULT ToRasterHistogram(IRasterHistogram** histogram) override {
        if (!histogram) return E_POINTER;
        *histogram = nullptr;
        if (!state.hasHistogram()) return S_FALSE;
        return guarded([&] { return give(histogram, newHistogram(histogramOf(state.finished()))); });
    }
    HRESULT ToUniqueValues(IUniqueValues** values) override {
        return guarded(values, [&] {
            const BandStatistics finishedState = state.finished();
            // Each bin must stand for exactly one integer. With a resolution of 1 but fractions, a
            // bin would cover a range such as 3 to 4, and its count would belong to no single
            // value.
            if (finishedState.resolution != 1 || finishedState.hasFractions || finishedState.bins.empty() ||
                !(finishedState.sampleCount > 0))
                return S_FALSE;
            const auto uniqueValues = create<IUniqueValues>(classes::UniqueValues);
            const auto adding = uniqueValues.query<IUniqueDoubleValues2>();
            if (!adding) fail(E_NOINTERFACE);
            for (size_t i = 0; i < finishedState.bins.size(); ++i) {
                int32_t position = 0;
                // Turns a bin back into a value and its count: with limitMin 10 and 8 samples, a
                // share of 0.25 in bin 2 adds the value 12 with count 2. Empty bins are left out,
                // since their values don't occur.
                if (finishedState.bins[i] > 0)
                    check(adding->AddDoubleEx(static_cast<double>(i) + finishedState.limitMin,
                                              finishedState.bins[i] * finishedState.sampleCount, &position));
            }
            return give(values, uniqueValues);
        });
    }

private:
    // Returns null for an index out of range, which callers report as E_INVALIDARG. The pointer is
    // valid only until state.covariances is assigned again.
    Covariance* covarianceAt(int32_t index) {
        const auto at = static_cast<size_t>(index);
        return index >= 0 && at < state.covariances.size() ? &state.covariances[at] : nullptr;
    }

    HRESULT statistic(const std::string& name, VARIANT& value) {
        using Getter = HRESULT (StatsHistogram::*)(double*);
        // Several names may lead to one getter. All getters have the same signature, so a new
        // statistic needs just a row here. Names are compared without regard to case.
        static constexpr struct {
            const char* name;
            Getter get;
        } known[] = {
            {"Min", &StatsHistogram::get_Minimum},
            {"Minimum", &StatsHistogram::get_Minimum},
            {"Max", &StatsHistogram::get_Maximum},
            {"Maximum", &StatsHistogram::get_Maximum},
            {"Mean", &StatsHistogram::get_Mean},
            {"STDV", &StatsHistogram::get_StandardDeviation},
            {"StandardDeviation", &StatsHistogram::get_StandardDeviation},
            {"Std", &StatsHistogram::get_StandardDeviation},
            {"Sum", &StatsHistogram::ComputeSum},
            {"Median", &StatsHistogram::ComputeMedian},
            {"Minority", &StatsHistogram::ComputeMinority},
            {"Majority", &StatsHistogram::ComputeMajority},
        };
        if (name.empty()) fail(E_INVALIDARG, "The name of the statistic is missing.");
        // The getters read finished fields, so this must come before them. It changes the object
        // itself. As validity is tested next, an unknown name raises an error only if there are
        // valid statistics.
        state.finish();
        if (!state.isValid()) return S_FALSE;
        const auto knownStatistic = std::find_if(std::begin(known), std::end(known),
                                                 [&](const auto& one) { return equalNoCase(one.name, name); });
        // Only the first ten characters count, so "percentile@95" matches. A shorter name is
        // compared whole.
        const bool percentile = equalNoCase(std::string_view(name).substr(0, 10), "Percentile");
        if (knownStatistic == std::end(known) && !percentile)
            fail(E_INVALIDARG, "There is no statistic \"" + name + "\".");
        double percent = 0;
        // "Percentile@95" gives 95. Without an @, percent stays 0.
        if (const size_t at = name.find('@'); percentile && at != name.npos) percent = parseNumber(name.substr(at + 1));
        value.vt = VT_R8;
        // The percentile must be tested first: for such a name knownStatistic is the end of the
        // table and must not be dereferenced.
        return percentile ? ComputePercentile(percent, &value.r8) : (this->*knownStatistic->get)(&value.r8);
    }
};
REGISTER_CLASS(StatsHistogram);

}  // namespace

// Gives access to the state inside the object, not a copy, so changes take effect there. The
// reference held here ends on return, so the caller must keep the object alive while using the
// result.
BandStatistics& statisticsOf(IUnknown* object) {
    const Ref<StatsHistogram> ours = implementation<StatsHistogram>(object);
    if (!ours) fail(E_FAIL, "The object is no StatsHistogram.");
    return ours->state;
}

}  // namespace vexa
