// The statistics and the histogram of a band: those stored with its file, or else the result of a scan of the pixels. A
// scan is kept in memory until the pixels change, but not written: a caller who only asks doesn't want the files
// changed.
#include <vexa/mosaic.h>
#include <vexa/statistics.h>

#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/core/path.h"
#include "platform/core/progress.h"
#include "platform/core/trace.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/filled_windows.h"
#include "platform/tables/patience.h"
#include "raster/raster_band.h"
#include "statistics/band_histogram.h"
#include "statistics/raster_histogram.h"
#include "statistics/scan_statistics.h"

#include <cpl_conv.h>

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

constexpr size_t usualBins = 256;  // hosts draw and stretch with this many

// Optional parts are set only when they are stored, so a missing median or covariance keeps the
// new object's own default.
Ref<IRasterStatistics> statisticsObject(const StoredStatistics& stored, IRasterBand* band) {
    const auto statistics = create<IRasterStatistics3>(classes::RasterStatistics);
    check(statistics->put_Minimum(stored.minimum));
    check(statistics->put_Maximum(stored.maximum));
    check(statistics->put_Mean(stored.mean));
    check(statistics->put_StandardDeviation(stored.standardDeviation));
    check(statistics->put_Count(stored.count));
    if (stored.median) check(statistics->put_Median(*stored.median));
    if (!stored.covariances.empty()) {
        const Variant covariances(stored.covariances);
        check(statistics->put_Covariances(const_cast<VARIANT*>(&covariances.get())));
    }
    check(statistics->put_SkipFactorX(stored.skipX));
    check(statistics->put_SkipFactorY(stored.skipY));
    if (!stored.excludedValues.empty()) {
        std::vector<double> values;
        // The list is the text that excludedText writes, with spaces between the numbers. CPLAtof
        // reads a decimal point whatever the locale of the host is.
        for (const std::string& value : splitList(stored.excludedValues, " ")) values.push_back(CPLAtof(value.c_str()));
        check(statistics->put_IgnoredValues(const_cast<VARIANT*>(&Variant(values).get())));
    }
    // An estimate is handed out as not valid, and AlterStatistics turns away objects that say so.
    // Sampled numbers thus don't come back as if they were measured.
    check(statistics->put_IsValid(isEstimate(stored) ? VARIANT_FALSE : VARIANT_TRUE));
    check(statistics->putref_Band(band));
    return statistics;
}

// Computes exact medians. A histogram gives the median only as the lower edge of its bin. The first read of the pixels
// therefore counts each value of 16 bits; of others, those in that bin and its neighbours are read a second time. Where
// they don't fit into memory, or a second read would take long, there is no median. All bands are read together, as
// files often interleave them.
class Medians {
public:
    // Decides for each band, before any pixel is read, which way to its median is open: counts of
    // 16-bit values, a second read, or neither. The entries of medians_ follow the order of the
    // bands in `bands`, which count, find and collect rely on.
    explicit Medians(const SourceBands& bands)
        : bands_(bands),
          how_{.firstBand = bands.firstBand, .count = bands.count, .filledWindows = filledWindowsOf(*bands.source)} {
        const std::shared_ptr<const SourceShape> shape = bands.source->shape();
        const auto tiles = static_cast<double>(tilesToRead(*bands.source, tileWidth, tileHeight, how_).size());
        // Whole tiles overstate a small raster: one of 1000 by 200 cells touches one tile of
        // 1048576 cells but has only 200000, hence the smaller number.
        const double cells = std::min(tiles * tileWidth * tileHeight, static_cast<double>(shape->grid.cellCount()));
        // The limit is 67108864 cells over all bands together, so three bands may have about 22
        // million cells each.
        const bool isQuick = cells * bands.count <= 1 << 26;
        for (int32_t i = 0; i < bands.count; ++i) {
            const rstPixelType type = shape->bands.at(static_cast<size_t>(bands.firstBand - 1 + i)).type;
            Median& median = medians_.emplace_back(Median{.isWanted = isQuick && isReal(type)});
            if (type != PT_U16 && type != PT_S16) continue;
            // The value that counts[0] stands for: 0 for unsigned and -32768 for signed pixels. A
            // 16-bit band that gets no counts takes the way of the second read, where find sets
            // this field anew.
            median.lowest = rangeOf(type).minimum;
            // In a smaller raster, the counts would need more memory than the pixels.
            if (isQuick && cells >= 1 << 16) median.counts.resize(1 << 16);
        }
    }
    // To be called for each part of the first read.
    void count(std::span<const Plane> planes) {
        for (size_t i = 0; i < planes.size(); ++i)
            if (std::vector<uint32_t>& counts = medians_[i].counts; !counts.empty())
                visitPlane(planes[i], [&](auto view) {
                    // The lambda is compiled for every pixel type, so the size is tested at
                    // compile time and the index stays within the 65536 counts. For signed pixels,
                    // -32768 goes to place 0 and 5 to place 32773.
                    constexpr auto lowest = std::numeric_limits<typename decltype(view)::Value>::lowest();
                    if constexpr (sizeof(lowest) == 2)
                        view.forEachValid([&](auto pixel) { ++counts[static_cast<size_t>(pixel - lowest)]; });
                });
    }
    // To be called with the result of the first read.
    void find(const std::vector<BandStatistics>& found) {
        bool isAnyLeft = false;
        for (size_t i = 0; i < found.size(); ++i) {
            const BandStatistics& band = found[i];
            Median& median = medians_[i];
            // The cheapest source comes first: a median that the scan already knows exactly, then
            // the counts, and only then a second read. A band without even a bin for its median is
            // left without one.
            median.value = band.exactMedian();
            const std::optional<double> binEdge = band.median();
            if (median.value || !binEdge) continue;
            // The place of the median among the sorted values, counted from 0. With an even number
            // it is the lower of the two in the middle: 6 samples give 2.
            median.rank = static_cast<uint64_t>(std::ceil(band.sampleCount / 2)) - 1;
            if (!median.counts.empty()) {
                median.value = median.counted();
                continue;
            }
            // The window is the bin of the median and one bin on each side, as rounding may put a
            // value next to its true bin. An edge of 10 and a width of 2 give 8 to 14.
            median.lowest = *binEdge - band.resolution;
            median.highest = *binEdge + 2 * band.resolution;
            median.isOpen = median.isWanted;
            isAnyLeft |= median.isOpen;
        }
        // The second read is skipped unless at least one band needs it. When it happens, it covers
        // all bands, and collect passes over those that aren't open.
        if (!isAnyLeft) return;
        RasterStatusHelper status;
        const auto take = [&](const CellWindow&, std::span<const Plane> planes) {
            collect(planes);
            status.FireSteps(0);
        };
        readTiles(*bands_.source, tileWidth, tileHeight, take, how_);
        for (Median& median : medians_) median.finish();
    }
    // `band` is the place within the scanned bands, from 0, not the number of the band in the
    // file.
    std::optional<double> of(size_t band) const { return medians_.at(band).value; }

private:
    // What is known of one band's median. Either `counts` leads to it, or `nearValues` together
    // with `countBelow`; `value` stays empty when neither does.
    struct Median {
        bool isWanted = false;
        std::optional<double> value;
        double lowest = 0, highest = 0;  // the median lies between them
        // `countBelow` holds how many finite pixels lie under `lowest`. It turns the rank among
        // all pixels into a place within nearValues.
        uint64_t rank = 0, countBelow = 0;
        std::vector<uint32_t> counts;  // of the values from `lowest` on
        std::vector<double> nearValues;
        bool isOpen = false;

        // Adds up the counts until the sum passes the rank. With counts of 2, 0 and 3 and rank 2,
        // the sums 2 and 2 don't pass it but 5 does, so the result is lowest + 2.
        double counted() const {
            size_t i = 0;
            for (uint64_t sum = counts[0]; sum <= rank && i + 1 < counts.size(); sum += counts[i]) ++i;
            return lowest + static_cast<double>(i);
        }
        void finish() {
            // If the window turns out not to hold the median, the value stays empty rather than
            // wrong. The test against countBelow must come before the subtraction, which would
            // wrap around in unsigned numbers.
            if (!isOpen || rank < countBelow || rank - countBelow >= nearValues.size()) return;
            const auto middle = nearValues.begin() + static_cast<ptrdiff_t>(rank - countBelow);
            // Puts just the wanted element in its place, which takes less time than sorting all.
            // With rank 1000 and 990 values below the window, that is element 10.
            std::nth_element(nearValues.begin(), middle, nearValues.end());
            value = *middle;
        }
    };

    void collect(std::span<const Plane> planes) {
        for (size_t i = 0; i < planes.size(); ++i) {
            Median& median = medians_[i];
            if (!median.isOpen) continue;
            visitPlane(planes[i], [&](auto view) {
                view.forEachValid([&](auto pixel) {
                    const auto value = static_cast<double>(pixel);
                    // Minus infinity isn't counted and NaN fails each comparison, so neither
                    // shifts the rank. Both ends of the window belong to it.
                    if (value < median.lowest && std::isfinite(value)) ++median.countBelow;
                    else if (value >= median.lowest && value <= median.highest) median.nearValues.push_back(value);
                });
            });
        }
    }

    static constexpr int32_t tileWidth = 4096, tileHeight = 256;
    const SourceBands bands_;
    const TileReading how_;
    std::vector<Median> medians_;
};

// Scans the file without uncommitted edits: somebody who paints would otherwise wait for a scan after each stroke.
std::vector<BandScan> scan(const std::shared_ptr<RasterSource>& file, int32_t first, int32_t count, int32_t step = 1) {
    std::vector<BandScan> scans;
    // Taken before the pixels are read. If they change during the scan, the result carries the
    // older revision and counts as outdated, not as current.
    const uint64_t revision = file->revision();
    try {
        const SourceBands bands{file, first, count};
        std::optional<Medians> medians;
        ScanOptions options{.stepX = step, .stepY = step};
        // Exact medians need every pixel, so a scan with a larger step does without them and uses
        // only what its own statistics can tell.
        if (step == 1) {
            medians.emplace(bands);
            // scanStatistics passes its pixels on through this, so counting costs no read of its
            // own. find may run only after that scan has ended.
            options.alsoTake = [&](std::span<const Plane> planes) { medians->count(planes); };
        }
        const std::vector<BandStatistics> all = scanStatistics(bands, options);
        if (medians) medians->find(all);
        for (const BandStatistics& bandStatistics : all) {
            // A band without valid pixels still gets its entry, with empty statistics. Callers
            // match entries to bands by position, and scanOfBand takes the first without a test.
            BandScan& band = scans.emplace_back(BandScan{.revision = revision});
            if (!bandStatistics.isValid()) continue;
            band.statistics = {bandStatistics.running.minimum, bandStatistics.running.maximum, bandStatistics.mean,
                               bandStatistics.deviation, bandStatistics.sampleCount};
            band.statistics->median = medians ? medians->of(scans.size() - 1) : bandStatistics.exactMedian();
            band.statistics->isApproximate = step > 1;
            band.statistics->skipX = band.statistics->skipY = step;
            band.histogram = withBins(histogramOf(bandStatistics), usualBins);
        }
    } catch (const Failure& failure) {
        // A cancelled scan gets its own code, so that callers can tell it from other cancelled
        // work. Other failures pass unchanged.
        if (failure.code() == E_CANCELLED) fail(E_SCAN_STOPPED, "The statistics weren't computed to the end.");
        throw;
    }
    return scans;
}

}  // namespace

// Scans the given bands in runs and stores all results in one call at the end, so nothing is
// stored if a scan fails midway.
void computeStatistics(const std::shared_ptr<RasterSource>& file, std::span<const int32_t> bands, int32_t step) {
    // Files often interleave the bands pixel by pixel, so as many bands are read at once as memory allows.
    const auto info = file->info();
    const int64_t bandBytes = int64_t{std::min(info->columns, 4096)} * 256 * bytesPerPixel(info->type());
    // As many bands as fit into 256 MiB, but at least 16 and at most 1024. With 4096 columns and 4
    // bytes a pixel, a band takes 4 MiB, which gives 64 bands.
    const auto bandsAtOnce = static_cast<int32_t>(std::clamp<int64_t>((int64_t{256} << 20) / bandBytes, 16, 1024));
    std::vector<StatisticsOfBand> statistics;
    uint64_t revision = 0;
    // A change of revision during the scan starts it again from an empty list. After the third
    // turn the last result is taken, even if the file changed once more.
    for (int turns = 3; turns > 0 && revision != file->revision(); --turns) {  // others may write meanwhile
        revision = file->revision();
        statistics.clear();
        for (size_t i = 0; i < bands.size();) {
            const int32_t first = bands[i];
            int32_t count = 0;
            // Gathers neighbouring band numbers into one read: 1, 2, 3, 7 become a read of three
            // bands and one of a single band. The first test holds in every turn, so the outer
            // loop moves on.
            while (i < bands.size() && count < bandsAtOnce && bands[i] == first + count) {
                ++i;
                ++count;
            }
            int32_t band = first;
            for (BandScan& one : scan(file, first, count, step)) {
                if (one.statistics) statistics.push_back({band, *one.statistics, std::move(one.histogram)});
                ++band;
            }
        }
    }
    // Bands with results are stored even if another has no valid pixels; the failure is raised
    // only afterwards.
    if (!statistics.empty()) file->setStatistics(statistics);
    if (statistics.size() < bands.size()) fail(E_FAIL, "A band has no valid pixels.");
}

void keepInCatalog(IUnknown* dataset) {
    if (queryAs<IMemberDatasets>(dataset)) check(queryAs<IRasterStorage>(dataset)->Finish());
}

// For results that computeStatistics has already given to the file. Failing to finish the dataset
// as well is traced and forgiven, except for a full disk or a cancelled or aborted call. The Alter
// methods call keepInCatalog directly, so their callers see each failure.
void keepMeasured(IUnknown* dataset) {
    const ShortPatience patience(2000);  // somebody may have locked the catalog
    try {
        keepInCatalog(dataset);
    } catch (const Failure& failure) {
        if (failure.code() == STG_E_MEDIUMFULL || failure.code() == E_CANCELLED || failure.code() == E_ABORT) throw;
        if (traces(1)) writeTrace("raster.band_statistics", failure.text());
    }
}

std::shared_ptr<const BandScan> RasterBand::lastScan() const {
    file()->follow();
    const uint64_t revision = file()->revision();
    number();  // raises when the band was removed
    const std::lock_guard lock(state_->scanMutex);
    // Nothing clears an old scan; this comparison is what retires it. The shared pointer keeps the
    // result alive for its caller while another thread replaces it.
    return state_->scan && state_->scan->revision == revision ? state_->scan : nullptr;
}

// No lock is held during the scan: it calls hosts, and they may ask the band in turn.
std::shared_ptr<const BandScan> RasterBand::scanOfBand() {
    // Two threads may both find nothing and scan at the same time. The later result then replaces
    // the earlier one, which costs time but does no harm to either caller.
    if (auto last = lastScan()) return last;
    auto fresh = std::make_shared<const BandScan>(std::move(scan(file(), number(), 1)[0]));
    const std::lock_guard lock(state_->scanMutex);
    return state_->scan = std::move(fresh);
}

HRESULT RasterBand::HasStatistics(VARIANT_BOOL* has) {
    return guarded([&] {
        const auto last = lastScan();
        // Stored statistics decide alone, as get_Statistics prefers them too: if they are an
        // estimate, the answer is no, whatever a kept scan holds. The question never starts a
        // scan.
        const std::optional<StoredStatistics> stored = info().statistics;
        return give(has, stored ? !isEstimate(*stored) : last && last->statistics);
    });
}
HRESULT RasterBand::HasHistogram(VARIANT_BOOL* has) {
    return guarded([&] {
        const auto last = lastScan();
        return give(has, info().hasHistogram || (last && last->histogram));
    });
}

HRESULT RasterBand::get_Statistics(IRasterStatistics** statistics) {
    return guarded(statistics, [&] {
        file()->follow();
        std::optional<StoredStatistics> found = info().statistics;
        // Pixels are scanned only when nothing is stored; a stored estimate is given out as it is.
        // S_FALSE means that the scan found no valid pixels.
        if (!found) found = scanOfBand()->statistics;
        return found ? give(statistics, statisticsObject(*found, this)) : S_FALSE;
    });
}
HRESULT RasterBand::get_Histogram(IRasterHistogram** histogram) {
    return guarded(histogram, [&] {
        file()->follow();
        std::optional<BandHistogram> found = file()->histogram(number());
        if (!found) found = scanOfBand()->histogram;
        if (!found) fail(E_FAIL, "The band has no finite values to count.");
        // More than 256 bins are merged for the caller, while fewer stay as they are. The stored
        // histogram isn't changed.
        return give(histogram, newHistogram(found->counts.size() > usualBins ? withBins(*found, usualBins) : *found));
    });
}

HRESULT RasterBand::ComputeStatsAndHist() {
    return guarded([&] {
        const int32_t band = number();
        computeStatistics(file(), {&band, 1});
        keepMeasured(dataset_.get());
    });
}
std::string excludedText(const std::vector<double>& values) {
    std::string text;
    for (const double value : values) text += (text.empty() ? "" : " ") + numberText(value);
    return text;
}
StoredStatistics storedStatistics(IRasterStatistics* statistics) {
    StoredStatistics result;
    check(statistics->get_Minimum(&result.minimum));
    check(statistics->get_Maximum(&result.maximum));
    check(statistics->get_Mean(&result.mean));
    check(statistics->get_StandardDeviation(&result.standardDeviation));
    check(statistics->get_SkipFactorX(&result.skipX));
    check(statistics->get_SkipFactorY(&result.skipY));
    // Derived from the skip factors: a step above 1 in either direction means that pixels were
    // left out.
    result.isApproximate = result.skipX > 1 || result.skipY > 1;
    double median = 0;
    check(statistics->get_Median(&median));
    // NaN is the one number unequal to itself. It stands for an unknown median, which is then not
    // stored.
    if (median == median) result.median = median;
    Variant ignored;
    check(statistics->get_IgnoredValues(ignored.out()));
    // A single number is accepted as well as an array; anything else leaves the list empty.
    if (ignored.isArray() || ignored.isNumber()) result.excludedValues = excludedText(ignored.list<double>());
    // Objects that offer only the older interfaces are accepted too. Their covariances stay empty
    // and their count keeps its default.
    if (const auto more = queryAs<IRasterStatistics2>(statistics)) {
        Variant covariances;
        check(more->get_Covariances(covariances.out()));
        result.covariances = covariances.list<double>();
    }
    if (const auto more = queryAs<IRasterStatistics3>(statistics)) check(more->get_Count(&result.count));
    return result;
}
HRESULT RasterBand::AlterStatistics(IRasterStatistics* statistics) {
    VARIANT_BOOL valid = VARIANT_FALSE;
    if (!statistics || statistics->get_IsValid(&valid) != S_OK || !valid) return E_INVALIDARG;
    return guarded([&] {
        file()->setStatistics(number(), storedStatistics(statistics));
        keepInCatalog(dataset_.get());
    });
}
HRESULT RasterBand::AlterHistogram(IRasterHistogram* histogram) {
    const auto bins = queryAs<IRasterHistogramImpl>(histogram);
    if (!bins) return E_INVALIDARG;
    return guarded([&] {
        BandHistogram bandHistogram;
        int32_t count = 0;
        Variant counts;
        check(bins->GetRange(&count, &bandHistogram.minimum, &bandHistogram.maximum));
        check(histogram->get_Counts(counts.out()));
        const std::vector<double> given = counts.list<double>();
        // Counts arrive as doubles and are rounded: 2.5 becomes 3, while 0.4, negative numbers and
        // NaN become 0.
        for (const double one : given)
            bandHistogram.counts.push_back(one >= 0.5 ? static_cast<uint64_t>(std::llround(one)) : 0);
        // Must come before the next test, as the largest element of an empty range is undefined.
        // That test refuses shares such as 0.4, 0.3 and 0.3, which all round to 0, but lets a
        // histogram of true zeros pass.
        if (bandHistogram.counts.empty()) fail(E_INVALIDARG, "This histogram has no bins.");
        if (std::ranges::max(bandHistogram.counts) == 0 && std::ranges::max(given) > 0)
            fail(E_INVALIDARG, "This histogram has shares of 1, not counts of pixels.");
        file()->setHistogram(number(), bandHistogram);
        keepInCatalog(dataset_.get());
    });
}
HRESULT RasterBand::CreateStatistics(IRasterStatistics** statistics) {
    if (!statistics) return E_POINTER;
    return guarded([&] { return give(statistics, create<IRasterStatistics>(classes::RasterStatistics)); });
}

}  // namespace vexa
