// The stored forms of statistics. Streams keep an unfinished accumulation, which can continue after loading. Texts and
// the oldest streams have no fields for running sums, so they hold the finished results.
#pragma once

#include "platform/core/fields.h"
#include "statistics/band_statistics.h"

namespace vexa {

struct StatisticsState : BandStatistics {
    void fields(auto& a) {
        if (a.stream) inStream(a);
        else if (a.text) inText(a);
    }

private:
    static constexpr int firstWithPairs = 6;

    void inStream(auto& a) {
        BandStatistics all = a.reading ? BandStatistics() : *this;
        if (!a.reading) {
            markFractions(all);
            if (a.version < 2) all.finish();
            if (a.version < firstWithPairs) all.finishCovariances();
            // A negative count marks an unfinished accumulation.
            if (!(all.sampleCount > 0) && all.running.weight > 0) {
                all.mean = all.running.mean;
                all.deviation = all.running.squares;
                all.sampleCount = -all.running.weight;
            }
        }
        a("Minimum", all.running.minimum);
        a("Maximum", all.running.maximum);
        a("Mean", all.mean);
        a("StandardDeviation", all.deviation);
        a("LimitMin", all.limitMin);
        a("LimitMax", all.limitMax);
        if (a.version < 3) all.bins.resize(256);
        if (a.version < 3)
            for (double& bin : all.bins) a("Bin", bin);
        else a("Bins", all.bins);
        a("SampleCount", all.sampleCount, {.since = 2});
        a("Resolution", all.resolution, {.since = 4});
        std::vector<double> values = all.covarianceValues();
        a("Covariances", values, {.since = 5});
        if (a.reading) all.setCovarianceValues(values);
        for (const auto part : {&Covariance::pairs, &Covariance::meanA, &Covariance::meanB})
            for (Covariance& covariance : all.covariances) a("Pairs", covariance.*part, {.since = firstWithPairs});
        if (!a.reading) return;
        if (all.sampleCount < 0) {
            all.running.mean = std::exchange(all.mean, 0);
            all.running.squares = std::exchange(all.deviation, 0);
            all.running.weight = -std::exchange(all.sampleCount, 0);
        }
        all.hasFractions = showsFractions(all);
        static_cast<BandStatistics&>(*this) = std::move(all);
    }

    void inText(auto& a) {
        BandStatistics all = finished();
        markFractions(all);
        if (a.reading || all.running.minimum != most) {
            a("min", all.running.minimum);
            a("max", all.running.maximum);
            a("mean", all.mean);
            a("stddev", all.deviation);
        }
        if (a.reading || all.hasHistogram()) {
            a("limitMin", all.limitMin);
            a("limitMax", all.limitMax);
            if (!a.reading || holdsNumbers(a, "histogram")) a("histogram", all.bins);
        }
        if (a.reading || all.sampleCount > 0) a("nsamples", all.sampleCount, {.since = 5});
        a("resolution", all.resolution, {.since = 5});
        std::vector<double> values = all.covarianceValues();
        auto bands = static_cast<int32_t>(values.size());
        // The count is written for other readers; the list has its own length.
        if (!a.reading && bands > 1) a("nBands", bands, {.since = 5});
        if (a.reading || bands > 1) a("covariances", values, {.since = 5});
        if (!a.reading) return;
        all.setCovarianceValues(values);
        all.hasFractions = showsFractions(all);
        static_cast<BandStatistics&>(*this) = std::move(all);
    }

    // A bin of width 1 holds either one integer or a range of fractions. The stored forms have no field for this, but
    // limitMax shows it: it is the last integer, or the last edge.
    static void markFractions(BandStatistics& all) {
        if (all.hasHistogram() && all.resolution == 1 && all.hasFractions) all.limitMax = lastEdge(all);
    }
    static bool showsFractions(const BandStatistics& all) {
        const auto isWhole = [](double value) { return value == std::floor(value); };
        return all.isValid() && all.hasHistogram() &&
               ((all.bins.size() > 1 && all.limitMax >= lastEdge(all)) || !isWhole(all.running.minimum) ||
                !isWhole(all.running.maximum));
    }
    static double lastEdge(const BandStatistics& all) {
        return all.limitMin + static_cast<double>(all.bins.size()) * all.resolution;
    }

    // Whether the object of this name is a list of numbers or missing. Other programs store another kind of histogram
    // under the same name.
    static bool holdsNumbers(auto& a, const char* name) {
        if constexpr (requires { a.element; }) {
            const auto found = a.element.children(name);
            const std::string type = found.empty() ? "" : found.front().typeName();
            return type.empty() || type == "ArrayOfDouble" || type == "DoubleArray";
        }
        return true;
    }
};

}  // namespace vexa
