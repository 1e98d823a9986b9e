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
        BandStatistics completeStatistics = a.reading ? BandStatistics() : *this;
        if (!a.reading) {
            markFractions(completeStatistics);
            if (a.version < 2) completeStatistics.finish();
            if (a.version < firstWithPairs) completeStatistics.finishCovariances();
            // A negative count marks an unfinished accumulation.
            if (!(completeStatistics.sampleCount > 0) && completeStatistics.running.weight > 0) {
                completeStatistics.mean = completeStatistics.running.mean;
                completeStatistics.deviation = completeStatistics.running.squares;
                completeStatistics.sampleCount = -completeStatistics.running.weight;
            }
        }
        a("Minimum", completeStatistics.running.minimum);
        a("Maximum", completeStatistics.running.maximum);
        a("Mean", completeStatistics.mean);
        a("StandardDeviation", completeStatistics.deviation);
        a("LimitMin", completeStatistics.limitMin);
        a("LimitMax", completeStatistics.limitMax);
        if (a.version < 3) completeStatistics.bins.resize(256);
        if (a.version < 3)
            for (double& bin : completeStatistics.bins) a("Bin", bin);
        else a("Bins", completeStatistics.bins);
        a("SampleCount", completeStatistics.sampleCount, {.since = 2});
        a("Resolution", completeStatistics.resolution, {.since = 4});
        std::vector<double> values = completeStatistics.covarianceValues();
        a("Covariances", values, {.since = 5});
        if (a.reading) completeStatistics.setCovarianceValues(values);
        for (const auto part : {&Covariance::pairs, &Covariance::meanA, &Covariance::meanB})
            for (Covariance& covariance : completeStatistics.covariances)
                a("Pairs", covariance.*part, {.since = firstWithPairs});
        if (!a.reading) return;
        if (completeStatistics.sampleCount < 0) {
            completeStatistics.running.mean = std::exchange(completeStatistics.mean, 0);
            completeStatistics.running.squares = std::exchange(completeStatistics.deviation, 0);
            completeStatistics.running.weight = -std::exchange(completeStatistics.sampleCount, 0);
        }
        completeStatistics.hasFractions = showsFractions(completeStatistics);
        static_cast<BandStatistics&>(*this) = std::move(completeStatistics);
    }

    void inText(auto& a) {
        BandStatistics completeStatistics = finished();
        markFractions(completeStatistics);
        if (a.reading || completeStatistics.running.minimum != largestNumber) {
            a("min", completeStatistics.running.minimum);
            a("max", completeStatistics.running.maximum);
            a("mean", completeStatistics.mean);
            a("stddev", completeStatistics.deviation);
        }
        if (a.reading || completeStatistics.hasHistogram()) {
            a("limitMin", completeStatistics.limitMin);
            a("limitMax", completeStatistics.limitMax);
            if (!a.reading || holdsNumbers(a, "histogram")) a("histogram", completeStatistics.bins);
        }
        if (a.reading || completeStatistics.sampleCount > 0)
            a("nsamples", completeStatistics.sampleCount, {.since = 5});
        a("resolution", completeStatistics.resolution, {.since = 5});
        std::vector<double> values = completeStatistics.covarianceValues();
        auto bands = static_cast<int32_t>(values.size());
        // The count is written for other readers; the list has its own length.
        if (!a.reading && bands > 1) a("nBands", bands, {.since = 5});
        if (a.reading || bands > 1) a("covariances", values, {.since = 5});
        if (!a.reading) return;
        completeStatistics.setCovarianceValues(values);
        completeStatistics.hasFractions = showsFractions(completeStatistics);
        static_cast<BandStatistics&>(*this) = std::move(completeStatistics);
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
