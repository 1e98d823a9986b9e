// The statistics and the histogram of a band: those stored with its file; else what one scan of the pixels finds. That
// is kept as long as they stay the same, but not written: who only asks doesn't want his files changed.
#include "platform/com/activation.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "raster/raster_band.h"
#include "statistics/stats_histogram.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

constexpr size_t usualBins = 256;  // hosts draw and stretch with as many

Ref<IRasterStatistics> statisticsObject(const StoredStatistics& found, IRasterBand* band) {
    const auto statistics = create<IRasterStatistics>(classes::RasterStatistics);
    check(statistics->put_Minimum(found.minimum));
    check(statistics->put_Maximum(found.maximum));
    check(statistics->put_Mean(found.mean));
    check(statistics->put_StandardDeviation(found.standardDeviation));
    check(statistics->put_IsValid(VARIANT_TRUE));
    check(statistics->putref_Band(band));
    return statistics;
}

Ref<IRasterHistogram> histogramObject(const BandHistogram& found) {
    std::vector<double> counts(found.counts.begin(), found.counts.end());
    if (counts.size() > usualBins) {  // files may have a bin for each of many thousand values
        counts.assign(usualBins, 0);
        for (size_t i = 0; i < found.counts.size(); ++i)
            counts[i * usualBins / found.counts.size()] += static_cast<double>(found.counts[i]);
    }
    const auto histogram = create<IRasterHistogram>(classes::RasterHistogram);
    check(histogram.query<IRasterHistogramImpl>()->Initialize(static_cast<int32_t>(counts.size()), found.minimum,
                                                              found.maximum, nullptr, counts.data()));
    return histogram;
}

}  // namespace

BandScan RasterBand::scan(bool withHistogram, const std::optional<StoredStatistics>& known) {
    BandScan scan{.revision = file()->revision()};
    const auto target = create<IStatsHistogram>(classes::StatsHistogram);
    BandStatistics& found = statisticsOf(target.get());
    // Bytes have a bin for each value. Others have bins over the range of the values, which must be known before.
    const bool bytes = info().type <= PT_S8;
    const bool ranged = bytes || (withHistogram && known);
    if (ranged && !bytes) found.running.minimum = known->minimum, found.running.maximum = known->maximum;

    Ref<IRaster> raster;
    check(CreateDefaultRaster(raster.out()));
    const auto calculator = create<IRasterCalcStatsHistogram>(classes::RasterCalcStatsHistogram);
    const auto read = [&] {
        const HRESULT result = calculator->ComputeFromRaster(raster.get(), 0, target.get());
        if (result == E_CANCELLED) fail(E_SCAN_STOPPED, "The statistics weren't computed to the end.");
        check(result);
    };
    if (withHistogram) RasterStatusHelper().FireMessage(messageText(641));
    read();
    if (!found.isValid()) return scan;
    if (withHistogram && !(ranged && found.hasHistogram())) read();  // what was known of the range may be wrong, too
    scan.statistics = {found.running.minimum, found.running.maximum, found.mean, found.deviation};
    if ((withHistogram || bytes) && found.hasHistogram()) {
        BandHistogram& histogram = scan.histogram.emplace();
        histogram.minimum = found.limitMin - (bytes ? 0.5 : 0);  // whole numbers stand in the middle of their bins
        for (const double share : found.bins)
            histogram.counts.push_back(static_cast<uint64_t>(std::llround(share * found.sampleCount)));
        histogram.counts.resize(std::max(histogram.counts.size(), usualBins));  // without the empty ones at the end
        histogram.maximum = histogram.minimum + static_cast<double>(histogram.counts.size()) * found.resolution;
    }
    return scan;
}

std::shared_ptr<const BandScan> RasterBand::lastScan() const {
    const uint64_t revision = file()->revision();
    number();  // raises when the band was taken out
    const std::lock_guard lock(state_->scanMutex);
    return state_->scan && state_->scan->revision == revision ? state_->scan : nullptr;
}

// Nothing is locked during the scan, as it calls hosts, who may ask the band in turn.
std::shared_ptr<const BandScan> RasterBand::scanned(bool withHistogram) {
    const std::shared_ptr<const BandScan> last = lastScan();
    if (last && (last->histogram || !last->statistics || !withHistogram)) return last;
    auto fresh = std::make_shared<const BandScan>(scan(withHistogram, last ? last->statistics : info().statistics));
    const std::lock_guard lock(state_->scanMutex);
    return state_->scan = std::move(fresh);
}

HRESULT RasterBand::HasStatistics(VARIANT_BOOL* has) {
    return guarded([&] {
        const auto last = lastScan();
        return give(has, info().statistics || (last && last->statistics));
    });
}
HRESULT RasterBand::HasHistogram(VARIANT_BOOL* has) {
    return guarded([&] {
        const auto last = lastScan();
        return give(has, info().hasHistogram || (last && last->histogram));
    });
}

HRESULT RasterBand::get_Statistics(IRasterStatistics** statistics) {
    if (!statistics) return E_POINTER;
    *statistics = nullptr;
    return guarded([&] {
        std::optional<StoredStatistics> found = info().statistics;
        if (!found) found = scanned(false)->statistics;
        return found ? give(statistics, statisticsObject(*found, this)) : S_FALSE;
    });
}
HRESULT RasterBand::get_Histogram(IRasterHistogram** histogram) {
    if (!histogram) return E_POINTER;
    *histogram = nullptr;
    return guarded([&] {
        std::optional<BandHistogram> found = file()->histogram(number());
        if (!found) found = scanned(true)->histogram;
        if (!found) fail(E_FAIL, "The band has no finite values to count.");
        return give(histogram, histogramObject(*found));
    });
}

HRESULT RasterBand::ComputeStatsAndHist() {
    return guarded([&] {
        const BandScan fresh = scan(true, std::nullopt);
        if (!fresh.statistics) fail(E_FAIL, "The band has no valid pixels.");
        file()->setStatistics(number(), *fresh.statistics);
        if (fresh.histogram) file()->setHistogram(number(), *fresh.histogram);
    });
}
HRESULT RasterBand::AlterStatistics(IRasterStatistics* statistics) {
    VARIANT_BOOL valid = VARIANT_FALSE;
    if (!statistics || statistics->get_IsValid(&valid) != S_OK || !valid) return E_INVALIDARG;
    return guarded([&] {
        StoredStatistics stored;
        check(statistics->get_Minimum(&stored.minimum));
        check(statistics->get_Maximum(&stored.maximum));
        check(statistics->get_Mean(&stored.mean));
        check(statistics->get_StandardDeviation(&stored.standardDeviation));
        file()->setStatistics(number(), stored);
    });
}
HRESULT RasterBand::CreateStatistics(IRasterStatistics** statistics) {
    if (!statistics) return E_POINTER;
    return guarded([&] { return give(statistics, create<IRasterStatistics>(classes::RasterStatistics)); });
}

}  // namespace vexa
