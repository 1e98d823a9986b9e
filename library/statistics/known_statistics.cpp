/*
 * Fills a statistics object from what a band already has stored. The steps build on each other:
 * first the range of the pixel type, then the statistics, then the histogram, and the work ends
 * early where the band has nothing more to give. A band with keyed statistics is asked through
 * that interface first, and the plain band interface serves as a fallback for the statistics.
 */
#include "statistics/known_statistics.h"

#include "platform/com/variant.h"
#include "platform/raster_core/pixel_type.h"

#include "statistics/band_histogram.h"

#include <vexa/raster_dataset.h>

#include <cmath>

namespace vexa {

HRESULT takeKnownStatistics(IUnknown* band, IUnknown* key, VARIANT* ignoredValue, IUnknown* target) {
    const auto targetStatistics = queryAs<IStatsHistogram3>(target);
    if (!targetStatistics) fail(E_FAIL, "There is nothing to put the statistics into.");
    const auto properties = queryAs<IRasterProps>(band);
    if (!properties) fail(E_INVALIDARG, "There is no band.");
    rstPixelType type = PT_U8;
    check(properties->get_PixelType(&type));
    // Types after PT_CS32 start with the range 0 to 0. It is replaced by the real minimum and
    // maximum once these are known.
    const ValueRange range = elementType(type) <= PT_CS32 ? rangeOf(type) : ValueRange{0, 0};
    check(targetStatistics->SetHistogramRange(range.minimum, range.maximum));

    const auto rasterBand = queryAs<IRasterBand>(band);
    const auto keyedBand = queryAs<IRasterBandKeyedStatistics>(band);
    Ref<IRasterStatistics> statistics;
    HRESULT answer = S_OK;  // the failure if there are no statistics
    if (keyedBand) answer = keyedBand->GetStatistics(key, statistics.out());
    // A stopped scan is raised as an error, so that it isn't taken for a band without statistics.
    // After other failures the plain interface is tried.
    if (answer == E_SCAN_STOPPED) check(answer);
    if (!statistics && rasterBand) check(rasterBand->get_Statistics(statistics.out()));
    // The target has its histogram range by now, but nothing else.
    if (!statistics) return S_FALSE;
    double low = 0, high = 0, mean = 0, deviation = 0;
    check(statistics->get_Minimum(&low));
    check(statistics->get_Maximum(&high));
    check(statistics->get_Mean(&mean));
    check(statistics->get_StandardDeviation(&deviation));
    check(targetStatistics->SetStatistics(low, high, mean, deviation));
    Variant covariances;
    if (const auto more = statistics.query<IRasterStatistics2>();
        more && more->get_Covariances(covariances.out()) == S_OK && !covariances.empty()) {
        VARIANT all = covariances.get();
        check(targetStatistics->put_Covariances(&all));
    }
    // From here on, low and high are reused: GetRange overwrites them with the ends of the
    // histogram.
    if (elementType(type) > PT_U16) check(targetStatistics->SetHistogramRange(low, high));

    Ref<IRasterHistogram> histogram;
    if (keyedBand) answer = keyedBand->GetHistogram(key, histogram.out());
    else if (rasterBand) answer = rasterBand->get_Histogram(histogram.out());
    if (answer == E_SCAN_STOPPED) check(answer);
    // A missing histogram is no failure, since the statistics are already in place.
    if (!histogram) return S_OK;
    Variant stored;
    int32_t bins = 0;
    const auto definition = histogram.query<IRasterHistogramImpl>();
    if (!definition || failed(histogram->get_Counts(stored.out())) || failed(definition->GetRange(&bins, &low, &high)))
        fail(E_FAIL, "The histogram can't be read.");
    std::vector<double> counts = stored.list<double>();
    // The conversion happens in place, so the caller's variant changes its type. If it can't be
    // converted, no bin is emptied.
    if (ignoredValue && ignoredValue->vt != VT_EMPTY &&
        !failed(VariantChangeType(ignoredValue, ignoredValue, elementVartype(type)))) {
        const double value = Variant(*ignoredValue).as<double>();
        int32_t bin = 0;
        if (low < high && value >= low && value <= high) {
            check(histogram->GetBinIndex(value, &bin));
            // A negative bin becomes a huge number in the cast and is skipped, too.
            if (static_cast<size_t>(bin) < counts.size()) counts[static_cast<size_t>(bin)] = 0;
        }
    }
    // Some programs give the first and the last value in place of the edges of their bins.
    const bool areValues = isInteger(type) && high - low == bins - 1;
    // For example, 256 bins from 0 to 255 differ by 255, so the ends are values and the bins are 1
    // wide. From -0.5 to 255.5 the difference is 256, and the ends are taken as edges.
    const BinLayout layout = areValues ? BinLayout{bins, 1, low, high} : layoutOf(low, high, bins);
    check(targetStatistics->SetHistogramDefinition(layout.count, layout.width, layout.minimum, layout.maximum));
    // Detached from its owner, the array must be released by the VariantClear below, whether or
    // not the call succeeds.
    VARIANT all = Variant(counts).detach();
    targetStatistics->put_Histogram(&all);  // fails for a histogram without pixels; then only the statistics are kept
    VariantClear(&all);
    return S_OK;
}

}  // namespace vexa
