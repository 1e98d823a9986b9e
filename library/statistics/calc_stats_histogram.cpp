// RasterCalcStatsHistogram: computes statistics, histograms and covariances of whole rasters and of single blocks, and
// stores them in one StatsHistogram for each band. accumulate.h does the arithmetic.
//
// The range of a band is known only after all of it was read, and a value outside its range invalidates a histogram.
// Therefore histograms without a given range are widened while the raster is read.
#include <vexa/multidimensional.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/core/trace.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/vectorized.h"
#include "statistics/accumulate.h"
#include "statistics/known_statistics.h"
#include "statistics/raster_tiles.h"
#include "statistics/real_planes.h"
#include "statistics/stats_histogram.h"

namespace vexa {
namespace {

constexpr int32_t mostBandsAtOnce = 50;  // more bands are processed in groups, to limit the memory for a tile

using Bands = std::vector<BandStatistics*>;

// The BandStatistics behind an array of StatsHistogram objects, which are kept alive.
struct Targets {
    // Fails on a missing array before anything is read. The loop runs over the member `objects`
    // itself, so the references outlive it and the pointers in `bands` stay valid as long as this
    // object does.
    explicit Targets(IArray* array) {
        if (!array) fail(E_FAIL, "There is nothing to put the statistics into.");
        for (const Ref<IUnknown>& object : objects = objectsOf<IUnknown>(array))
            bands.push_back(&statisticsOf(object.get()));
    }
    std::vector<Ref<IUnknown>> objects;
    Bands bands;
};

// Whether all valid pixels have this value.
bool holdsOnly(const Plane& plane, double value) {
    // The view has the pixel type of the plane, so the loop below compares typed pixels. A plane
    // without valid pixels gives true, and a NaN differs from whatever value is wanted.
    return visitPlane(plane, [&](auto view) {
        bool differs = false;
        view.mask.forEachRun(true, 0, view.size(), [&](size_t first, size_t end) {
            // The runs can't be broken off, so those after the first difference are skipped. This
            // also keeps `*found = any` from turning a difference that was found back into false.
            if (differs) return;
            vectorized([=, pixels = view.pixels, found = &differs] {
                // Collects with |= and without leaving early, so that the loop has no branch and
                // can be vectorized.
                bool any = false;
                for (size_t i = first; i < end; ++i) any |= static_cast<double>(pixels[i]) != value;
                *found = any;
            });
        });
        return !differs;
    });
}

// ---- histograms

struct Definition {
    int32_t bins = 256;
    double width = 1, minimum = 0, maximum = 0;

    // The default 0 to 0 is no range, and neither is a reversed one. Callers then define no
    // histogram in advance.
    bool isRange() const { return maximum > minimum; }
    bool holds(double value) const {
        const double bin = (value - minimum) / width + 0.001;
        return bin > -1 && bin < bins;
    }
};

void define(BandStatistics& band, const Definition& definition) {
    band.defineHistogram(definition.bins, definition.width, definition.minimum, definition.maximum);
}

// Whether pixels usually fill only a small part of the type's range, so that the type doesn't determine the bins.
bool isWide(rstPixelType type) { return elementType(type) == PT_S16 || elementType(type) >= PT_S32; }

// The histogram for a type that isn't wide: one bin for each value, or the usual number of bins.
Definition usualDefinition(rstPixelType type, double width) {
    // Gives 255 - 0 + 1 = 256 bins for PT_U8, but 4096 instead of 65536 for PT_U16. The maximum
    // stays that of the type, so bins times width may cover less than the range, and a larger
    // value needs a widened histogram. The cap is applied before the cast, because the number of
    // values of a 32-bit type doesn't fit into int32_t.
    const ValueRange range = rangeOf(type);
    return {static_cast<int32_t>(std::min(range.maximum - range.minimum + 1, 4096.0)), width, range.minimum,
            range.maximum};
}

// ---- one block

// Options for the computation of one block.
struct Job {
    bool finish = true;  // compute results instead of sums that can be merged
    bool covariances = true;
    bool widens = false;  // widen histograms to the range of the values
};

// Adds one tile or block to the sums of its bands and finishes nothing. The number of bands
// decides how pixels with several elements are treated: with 2 planes of 2 elements, 2 bands take
// the elements of a pixel together, 4 bands take each element alone, and 3 bands are refused
// before anything is added.
void addBlock(std::span<const Plane> planes, const Bands& bands, const VARIANT& noData, const Job& job) {
    const size_t elements = planes.empty() ? 1 : static_cast<size_t>(elementCount(planes[0].type));
    const bool hasElementStatistics = bands.size() != planes.size();  // each element of a pixel has its own statistics
    if (hasElementStatistics && bands.size() != planes.size() * elements)
        fail(E_INVALIDARG, "Statistics are wanted for another number of bands.");
    // Splits each plane into one plane of real numbers for each element, in the order of the
    // elements.
    const RealPlanes realPlanes(planes);
    for (size_t i = 0; i < realPlanes.planes().size(); ++i) {
        const Plane& plane = realPlanes.planes()[i];
        if (const auto value = hasElementStatistics ? noDataOf(noData, static_cast<int32_t>(i)) : std::nullopt)
            maskNoData(plane, *value);
        // When elements share their statistics, `i / elements` leads back to the pixel's plane:
        // with 2 elements, real planes 0 and 1 go to band 0, and 2 and 3 to band 1.
        BandStatistics& band = *bands[hasElementStatistics ? i : i / elements];
        job.widens ? accumulateWidening(plane, band) : accumulate(plane, band);
    }
    // Pairs need real planes and bands that correspond one to one. With one element for each pixel
    // this holds, since another number of bands has failed above.
    if (job.covariances && elements == 1) accumulatePairs(realPlanes.planes(), bands);
}

void finish(const Bands& bands, const Job& job) {
    // All deviations must be ready before the loop below squares them.
    for (BandStatistics* band : bands) band->finish();
    if (!job.covariances) return;
    for (size_t i = 0; i < bands.size(); ++i) {
        bands[i]->finishCovariances();
        // A band's covariance with itself is its variance, so it is taken from the deviation. The
        // index requires that each band has at least as many covariances as there are bands in
        // this call.
        bands[i]->covariances[i] = {.value = bands[i]->deviation * bands[i]->deviation};
    }
}

// ---- the object

class RasterCalcStatsHistogram final
    : public Object<RasterCalcStatsHistogram, IRasterCalcStatsHistogram3, IRasterCalcStatsHistogramImpl> {
public:
    static constexpr Guid clsid = classes::RasterCalcStatsHistogram;
    static constexpr auto className = "RasterCalcStatsHistogram";

    // While this is set, job() asks for sums instead of results, so that the caller can merge or
    // finish them later.
    PROPERTY(VARIANT_BOOL, AccumulateOnly, accumulateOnly_);
    HRESULT SetHistogramDefinition(int32_t bins, double width, double minimum, double maximum) override;
    HRESULT GetHistogramDefinition(int32_t* bins, double* width, double* minimum, double* maximum) override;

    HRESULT ComputeFromRaster(IRaster* raster, int32_t band, IUnknown* target) override;
    HRESULT ComputeAllFromRaster(IRaster* raster, IArray* targets) override {
        // The temporary Targets lives until addRaster returns and so keeps the objects alive
        // during the whole read.
        return guarded([&] { addRaster(raster, Targets(targets).bands, job()); });
    }
    HRESULT ComputeStatsHistograms(IUnknown* raster, VARIANT_BOOL histogram, IArray** result) override {
        return ComputeStatsHistogramsEx(raster, histogram, VARIANT_TRUE, result);
    }
    HRESULT ComputeStatsHistogramsEx(IUnknown* raster, VARIANT_BOOL histogram, VARIANT_BOOL covariance,
                                     IArray** result) override;

    HRESULT ComputeAllFromPixelBlock(IPixelBlock* block, IArray* targets) override;
    HRESULT ComputeFromPixelBlock(IPixelBlock* block, VARIANT_BOOL histogram, IArray* target) override {
        return ComputeFromPixelBlockEx(block, histogram, VARIANT_TRUE, target);
    }
    HRESULT ComputeFromPixelBlockEx(IPixelBlock* block, VARIANT_BOOL histogram, VARIANT_BOOL covariance,
                                    IArray* target) override;
    HRESULT MergeStatsHistograms(IArray* source, IArray* target) override;

    HRESULT FromBandStatistics(IUnknown* band, VARIANT ignored, IUnknown* target) override {
        return FromBandStatisticsEx(band, ignored, VARIANT_FALSE, target);
    }
    HRESULT FromBandStatisticsEx(IUnknown* band, VARIANT ignored, VARIANT_BOOL useOwn, IUnknown* target) override {
        return guarded([&] {
            // StatsHistogramFromBand takes a pointer to a value that it may change, so it gets a
            // copy of its own. It turns its errors into a result code, and so the copy is cleared
            // after a failure too.
            VARIANT copy = Variant(ignored).detach();
            const HRESULT result = StatsHistogramFromBand(band, nullptr, &copy, useOwn, target);
            VariantClear(&copy);
            return result;
        });
    }
    // Bands don't cache objects of this kind, so the results are always copied into `target`.
    HRESULT StatsHistogramFromBand(IUnknown* band, IUnknown* key, VARIANT* ignored, VARIANT_BOOL,
                                   IUnknown* target) override {
        return guarded([&] { return takeKnownStatistics(band, key, ignored, target); });
    }

    // Without a value, IsAllValue asks whether no pixel is valid.
    HRESULT IsAllNoData(IUnknown* raster, VARIANT_BOOL* result) override { return IsAllValue(raster, nullptr, result); }
    HRESULT IsAllValue(IUnknown* raster, VARIANT* value, VARIANT_BOOL* result) override;

private:
    Job job() const { return {.finish = accumulateOnly_ == VARIANT_FALSE}; }
    // For wide types the caller's definition counts as a whole, and by default it is no range. For
    // the others only its width is used, so PT_U8 gets 256 bins from 0 to 255 by default.
    Definition usualFor(rstPixelType type) const {
        return isWide(type) ? definition_ : usualDefinition(type, definition_.width);
    }
    void prepareForBlock(BandStatistics& band, rstPixelType type, const Job& job) const;
    void addRaster(IRaster* raster, const Bands& bands, Job job) const;
    void addSlices(const std::vector<Ref<IRaster>>& slices, const Bands& bands, const Job& job,
                   std::optional<int32_t> only = {}) const;
    void addPlanes(std::span<const Plane> planes, const Bands& bands, const Job& job) const;

    VARIANT_BOOL accumulateOnly_ = VARIANT_FALSE;
    Definition definition_;  // bins for pixel types with a wide range
};
REGISTER_CLASS(RasterCalcStatsHistogram);

HRESULT RasterCalcStatsHistogram::SetHistogramDefinition(int32_t bins, double width, double minimum, double maximum) {
    // A range in the right order is completed: 256 bins of width 0 from 10 to 10 become bins of
    // width 1 that end at 255 * 1 + 10 = 265. A reversed range is kept as it is and later means
    // that there is no definition.
    if (minimum <= maximum) {
        // Written as a negation so that NaN is replaced as well.
        if (!(width > 0)) width = 1;
        if (maximum < minimum + width) maximum = (bins - 1.0) * width + minimum;
    }
    definition_ = {bins, width, minimum, maximum};
    return S_OK;
}

HRESULT RasterCalcStatsHistogram::GetHistogramDefinition(int32_t* bins, double* width, double* minimum,
                                                         double* maximum) {
    if (bins) *bins = definition_.bins;
    if (width) *width = definition_.width;
    // The limits are given only as a pair, while bins and width can be asked for one by one.
    if (minimum && maximum) {
        *minimum = definition_.minimum;
        *maximum = definition_.maximum;
    }
    return S_OK;
}

// ---- rasters

// Sums of several slices stay unfinished, because more slices may follow.
void RasterCalcStatsHistogram::addRaster(IRaster* raster, const Bands& bands, Job job) const {
    const auto properties = queryAs<IRasterImpl>(raster);
    if (!properties) fail(E_FAIL, "There is no raster to read.");
    int32_t count = 0, slices = 1;
    check(properties->get_BandCount(&count));
    VARIANT_BOOL isSliced = VARIANT_FALSE;
    const auto multidimensional = queryAs<IMultidimensionalRaster2>(raster);
    // Slices matter only if each band has one target. With any other number of targets the raster
    // is read as it is.
    if (multidimensional && bands.size() == static_cast<size_t>(count))
        check(multidimensional->get_IsMultidimensional(&isSliced));
    if (isSliced != VARIANT_FALSE) check(multidimensional->get_RasterCount(&slices));
    if (slices < 2) return addSlices({Ref(raster)}, bands, job);
    Ref<IEnumRaster> all;
    std::vector<Ref<IRaster>> rasters;
    check(multidimensional->get_Rasters(all.out()));
    // The end of the enumeration is a success code other than S_OK, so it ends the loop, while
    // check stops at a real failure.
    for (Ref<IRaster> one; check(all->Next(one.out())) == S_OK;) rasters.push_back(one);
    int32_t bandsOfSlice = 0;
    if (!rasters.empty()) check(rasters[0].query<IRasterImpl>()->get_BandCount(&bandsOfSlice));
    if (bandsOfSlice < count) return addSlices({Ref(raster)}, bands, job);  // the slices are bands of this raster
    job.finish = false;
    addSlices(rasters, bands, job);
}

// With `only`, that band alone is measured.
void RasterCalcStatsHistogram::addSlices(const std::vector<Ref<IRaster>>& slices, const Bands& bands, const Job& job,
                                         std::optional<int32_t> only) const {
    if (slices.empty()) fail(E_FAIL, "There is no raster to read.");
    const auto properties = slices[0].query<IRasterImpl>();
    int32_t count = 0;
    rstPixelType type = PT_U8;
    check(properties->get_BandCount(&count));
    check(properties->get_PixelType(&type));
    if (only) count = 1;
    const Trace trace(5, "RasterCalcStatsHistogram::ComputeAllFromRaster",
                      [&] { return "Statistics of " + std::to_string(count) + " bands."; });
    std::vector<SourceBands> sources;
    int64_t tiles = 0;
    // The tiles of all slices are counted before the first one is read, because the progress needs
    // its total at the start.
    for (const Ref<IRaster>& slice : slices) tiles += tileCountOf(sources.emplace_back(bandsToRead(slice.get())));

    // Many bands are measured in groups. As the groups don't meet, each band has a covariance only with itself.
    const bool isInGroups = count > mostBandsAtOnce && bands.size() == static_cast<size_t>(count);
    for (size_t i = 0; i < bands.size(); ++i) {
        BandStatistics* const band = bands[i];
        // Must be copied before the reset, which clears it. A range that is known from an earlier
        // pass gives bins that fit from the start, and only without one do the usual bins apply.
        const Moments known = band->running;  // result of an earlier pass
        band->reset();
        // Bands of one raster can differ in type, so in groups each gets the bins for its own.
        if (isInGroups) type = sources[0].source->shape()->bands.at(i).type;
        if (known.minimum < known.maximum) band->defineHistogramOver(known.minimum, known.maximum);
        else if (const Definition usual = usualFor(type); usual.isRange()) define(*band, usual);
        if (job.covariances) band->covariances.assign(isInGroups ? 1 : static_cast<size_t>(count), {});
    }
    RasterStatusHelper status;  // one progress run for all slices and groups
    // At least 1, because the next line divides by it.
    const int32_t groupSize = isInGroups ? mostBandsAtOnce : std::max(count, 1);
    // Each group reads all tiles again: 120 bands take 119 / 50 + 1 = 3 passes.
    startStatistics(status, tiles * ((count - 1) / groupSize + 1));
    // Comes before the first tile, so that a listener can cancel without causing a read.
    status.FirePosition(0);
    // All slices are read for one group before the next group begins.
    for (int32_t first = 0; first < count; first += groupSize)
        for (size_t i = 0; i < slices.size(); ++i) {
            Variant noData;
            check(slices[i].query<IRasterImpl>()->get_NoDataValue(noData.out()));
            if (only) {
                // The raster may have a NoData value for each band, but here a single band is read
                // and becomes plane 0. Its own value is therefore picked out and stands alone.
                const std::optional<double> own = noDataOf(noData, *only);
                noData = own ? Variant(*own) : Variant();
            }
            const auto add = [&](const CellWindow&, std::span<const Plane> planes) {
                // Planes and targets are passed together, so that addBlock can form the pairs
                // between bands. In groups it is called with one plane and one band instead: in
                // the second group, `first` is 50 and plane 3 belongs to target 53.
                if (!isInGroups) addBlock(planes, bands, noData, job);
                else
                    for (size_t band = 0; band < planes.size(); ++band)
                        addBlock(planes.subspan(band, 1), {bands[static_cast<size_t>(first) + band]}, noData, job);
                // One step for each tile of each pass, which matches the total given to
                // startStatistics.
                status.FireSteps();
            };
            // Bands are counted from 1 here but from 0 in `first` and `only`, so the second group
            // starts at band 51.
            TileReading how{.firstBand = first + only.value_or(0) + 1,
                            .filledWindows = filledWindowsOf(*sources[i].source)};
            // The last of 120 bands form a group of 20. For a single band, count and groupSize are
            // both 1. Otherwise the count is left alone and all bands are read at once.
            if (isInGroups || only) how.count = std::min(groupSize, count - first);
            readTiles(*sources[i].source, statisticsTileWidth, statisticsTileHeight, add, how);
        }
    // finish finds covariances by the index of the band, so it needs one target for each band.
    // With a target for each element the sums stay unfinished.
    if (!job.finish || bands.size() != static_cast<size_t>(count)) return;
    if (!isInGroups) return finish(bands, job);
    // In groups a band has one covariance, with index 0, so each band is finished in a call of its
    // own.
    for (BandStatistics* band : bands) finish({band}, job);
}

HRESULT RasterCalcStatsHistogram::ComputeFromRaster(IRaster* raster, int32_t band, IUnknown* target) {
    return guarded([&] {
        const auto properties = queryAs<IRasterImpl>(raster);
        if (!properties) fail(E_FAIL, "There is no raster to read.");
        // Keeps the target alive while the raster is read, because only a plain pointer to its
        // statistics is passed on.
        const Ref<IUnknown> held(target);
        int32_t count = 0;
        check(properties->get_BandCount(&count));
        // A raster with one band is measured whatever index is given. Otherwise bands are counted
        // from 0.
        if (count < 2) return addRaster(raster, {&statisticsOf(target)}, job());
        if (band < 0 || band >= count) fail(E_INVALIDARG, "There is no such band.");
        // Filters may mix the bands, so they are given all of them.
        addSlices({Ref(raster)}, {&statisticsOf(target)}, job(), band);
    });
}

HRESULT RasterCalcStatsHistogram::ComputeStatsHistogramsEx(IUnknown* raster, VARIANT_BOOL histogram,
                                                           VARIANT_BOOL covariance, IArray** result) {
    return guarded(result, [&] {
        const auto properties = queryAs<IRasterImpl>(raster);
        if (!properties) fail(E_INVALIDARG, "There is no raster to read.");
        int32_t count = 0;
        check(properties->get_BandCount(&count));
        const Ref<IArray> array = newArray();
        for (int32_t i = 0; i < count; ++i) check(array->Add(create<IStatsHistogram>(classes::StatsHistogram).get()));
        const Targets targets(array.get());
        const Ref<IRaster> pixels = properties.query<IRaster>();
        // Starts from the AccumulateOnly setting, then takes over both arguments. `this->` is
        // needed because the variable hides the method of the same name.
        Job job = this->job();
        job.covariances = covariance != VARIANT_FALSE;
        // With this, a value outside the bins widens them. ComputeAllFromRaster leaves it off, and
        // there such a value costs the band its histogram.
        job.widens = histogram != VARIANT_FALSE;
        addRaster(pixels.get(), targets.bands, job);
        // The array is handed out only after everything has succeeded, so a failure never leaves
        // the caller half-computed results.
        return give(result, array);
    });
}

// ---- blocks

void RasterCalcStatsHistogram::prepareForBlock(BandStatistics& band, rstPixelType type, const Job& job) const {
    // Chooses bins from what the target knows before the block is added. Without any value the
    // minimum is above the maximum, and the usual bins apply if there are any. A known range
    // defines new bins only for a block that is finished at once; for sums over several blocks the
    // bins must stay, as they hold the earlier counts.
    const double low = band.running.minimum;
    // A single known value such as 5 gives the range 5 to 6, so that the bins have a width.
    const double high = band.running.maximum == low ? low + 1 : band.running.maximum;
    if (low > high) {
        if (const Definition usual = usualFor(type); usual.isRange()) define(band, usual);
    } else if (job.finish) {
        band.defineHistogramOver(low, high);
    }
}

// Prepares the targets, adds the block and finishes it if wanted. Existing histograms and
// covariances must be settled before addBlock, which adds to whatever it finds.
void RasterCalcStatsHistogram::addPlanes(std::span<const Plane> planes, const Bands& bands, const Job& job) const {
    for (BandStatistics* band : bands) {
        if (!planes.empty()) prepareForBlock(*band, planes[0].type, job);
        // Covariances that accumulate over several blocks are kept.
        if (job.covariances && (job.finish || band->covariances.size() != planes.size()))
            band->covariances.assign(planes.size(), {});
    }
    // No NoData value is passed, so the masks of the block alone decide which pixels count.
    addBlock(planes, bands, {}, job);
    // As with rasters, targets for single elements keep their sums.
    if (job.finish && bands.size() == planes.size()) finish(bands, job);
}

HRESULT RasterCalcStatsHistogram::ComputeAllFromPixelBlock(IPixelBlock* block, IArray* targets) {
    if (!block) return E_FAIL;
    return guarded([&] { addPlanes(planesOf(block), Targets(targets).bands, job()); });
}

// The results stay unfinished, so that further blocks can be added.
HRESULT RasterCalcStatsHistogram::ComputeFromPixelBlockEx(IPixelBlock* block, VARIANT_BOOL histogram,
                                                          VARIANT_BOOL covariance, IArray* target) {
    if (!block) return E_FAIL;
    return guarded([&] {
        const Targets targets(target);
        const std::vector<Plane> planes = planesOf(block);
        // Never finishes, whatever AccumulateOnly says. A caller adds block after block to the
        // same targets and finishes them itself.
        const Job job{
            .finish = false, .covariances = covariance != VARIANT_FALSE, .widens = histogram != VARIANT_FALSE};
        addPlanes(planes, targets.bands, job);
    });
}

HRESULT RasterCalcStatsHistogram::MergeStatsHistograms(IArray* source, IArray* target) {
    return guarded([&] {
        const auto from = objectsOf<IStatsHistogram>(source);
        const auto to = objectsOf<IStatsHistogramImpl>(target);
        // Objects are matched by position, and those beyond the shorter array are left alone. The
        // first failure ends the loop, but what was merged before it stays merged.
        for (size_t i = 0; i < std::min(from.size(), to.size()); ++i)
            if (from[i] && to[i]) check(to[i]->Merge(from[i].get()));
    });
}

// ---- whole rasters of one value

HRESULT RasterCalcStatsHistogram::IsAllValue(IUnknown* raster, VARIANT* value, VARIANT_BOOL* result) {
    return guarded(result, [&] {
        const auto properties = queryAs<IRasterImpl>(raster);
        if (!properties) fail(E_INVALIDARG, "There is no raster to read.");
        rstPixelType type = PT_U8;
        check(properties->get_PixelType(&type));
        std::optional<double> wantedValue;
        // An empty value means the same as none: the question is then whether all pixels are
        // NoData.
        if (value && value->vt != VT_EMPTY) {
            // Converts the caller's variant in place to the type of the pixels, so the text "0"
            // becomes a number. A text that is no number fails here, before any tile is read.
            if (failed(VariantChangeType(value, value, elementVartype(type))))
                fail(E_INVALIDARG, "No pixel of this type can have that value.");
            wantedValue = Variant(*value).as<double>();
        }
        bool isUniform = true;
        // Returning false ends the reading, so a difference in the first tile spares the others.
        readTiles(properties.query<IRaster>().get(), [&](std::span<const Plane> planes) {
            if (wantedValue) {
                // Pixels with several elements hold the value only if each element does.
                const RealPlanes real(planes);
                for (const Plane& plane : real.planes()) isUniform = isUniform && holdsOnly(plane, *wantedValue);
            } else {
                // Here the masks are enough, and the pixels needn't be looked at.
                for (const Plane& plane : planes) isUniform = isUniform && !plane.mask.anyValid();
            }
            return isUniform;
        });
        return give(result, isUniform);
    });
}

}  // namespace
}  // namespace vexa
