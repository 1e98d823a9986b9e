/*
 * Builds, deletes and checks the pyramids and statistics of rasters, each as a command that opens
 * its "Raster" and then works down to the images below it. Building and computing follow one
 * pattern: look for existing data if "SkipExisting" is set, take a lock for the image, look again,
 * and only then write. An image whose lock isn't obtained is passed over without an error.
 * Pyramids belong to single images, whereas a catalog can also have statistics of its own.
 * Statistics are stored together with the sample they were computed from, and they count as
 * existing only for the same sample.
 */
#include "command/pyramids_statistics.h"

#include <vexa/function_raster.h>
#include <vexa/mosaic.h>
#include <vexa/statistics.h>

#include "command/commander.h"
#include "command/dataset_lock.h"
#include "command/holes.h"
#include "command/images_below.h"
#include "command/open_input.h"
#include "platform/com/activation.h"
#include "platform/mosaic/item_dataset.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_store/aux_file.h"
#include "platform/raster_store/raster_source.h"
#include "raster/raster_band.h"

#include <algorithm>
#include <numeric>
#include <unistd.h>

namespace vexa {

// The commands answer with this name object rather than with the open dataset.
Variant nameOf(const Ref<IRasterDataset>& dataset) {
    Ref<IName> name;
    check(dataset.query<IDataset>()->get_FullName(name.out()));
    return Variant(name);
}

namespace {

// Calls work(member) for the images of a catalog or the parts of a catalog image; false for other datasets.
template<class Work> bool forEachMember(const Ref<IRasterDataset>& dataset, Work&& work) {
    // The answer tells whether the dataset is a container, not whether it had members: an empty
    // catalog gives true. A failure of the enumeration or of the work is raised and ends the loop.
    const auto container = dataset.query<IMemberDatasets>();
    if (!container) return false;
    Ref<IEnumDataset> members;
    check(container->get_Members(members.out()));
    for (Ref<IDataset> member; check(members->Next(member.out())) == S_OK && member;)
        work(member.query<IRasterDataset>());
    return true;
}

// An image of a catalog keeps no statistics itself. Those of its files are used.
bool isCatalogImage(const Ref<IRasterDataset>& dataset) {
    // A catalog has members too, but it is also a mosaic dataset; that tells the two apart.
    return dataset.query<IMemberDatasets>() && !dataset.query<IMosaicDataset>();
}

// Calls work(image) for all images whose pyramids a dataset uses. A function raster uses those of the files from which
// it is computed.
template<class Work> bool forEachBelow(const Ref<IRasterDataset>& dataset, Work&& work) {
    // True means that the dataset itself needs no further work, even if no image was found below
    // it.
    if (forEachMember(dataset, work)) return true;
    if (!dataset.query<IFunctionRasterDataset>()) return false;
    for (const auto& image : imagesBelow(dataset.get())) work(image);
    return true;
}

constexpr int32_t leastSize = 1024;  // columns or rows; smaller rasters are read as fast without pyramids

std::vector<Ref<IRasterBand>> bandsOf(const Ref<IRasterDataset>& dataset) {
    // Raised here, so that callers get a clear error instead of an empty list of bands.
    if (!dataset.query<IRasterBandCollection>()) fail(E_NOTIMPL, "This kind of dataset doesn't show its bands.");
    return bandsIn(dataset.get());
}

bool hasPyramids(const Ref<IRasterDataset>& dataset) {
    VARIANT_BOOL present = VARIANT_FALSE;
    const auto pyramid = dataset.query<IRasterPyramid>();
    if (pyramid) check(pyramid->get_Present(&present));
    if (!present) return false;
    // Pyramids in a file beside the raster are outdated when the raster was replaced later. If they can't be written,
    // they are used as they are.
    const std::string name = completeName(dataset.get());
    // The access test also fails when there is no such file. Pyramids that are present in another
    // place are therefore not rejected by it.
    return !isAuxOutdated(name, ".ovr") || ::access((name + ".ovr").c_str(), W_OK) != 0;
}

// ---- pyramids

std::string compressionOf(const Args& args) {
    // A text is taken as the name of a compression and passed on unchecked; a number must be one
    // of the cases below.
    const Variant value = args.value("Compression");
    if (value.empty() || value.type() == VT_BSTR) return args.text("Compression");
    switch (value.as<int32_t>()) {
        case 0: return "";  // the raster's own compression
        case 2: return "JPEG";
        default:
            fail(E_INVALIDARG, "\"Compression\" is none that pyramids can have; a name such as \"LZW\" will do, too.");
    }
}

}  // namespace

// Builds without a lock and without looking at the size or at existing pyramids. Callers that need
// these checks make them first.
void buildPyramidsOf(const Ref<IRasterDataset>& dataset, const Args& args) {
    const auto storage = dataset.query<IRasterStorage>();
    if (!storage) fail(E_FAIL, "This kind of dataset has no pyramids.");
    check(storage->BuildPyramids(args.number("Levels", -1),
                                 static_cast<rstResamplingTypes>(args.number<int32_t>("Resampling", ResampleNearest)),
                                 Bstr(compressionOf(args)), args.number("Quality", 75)));
}

namespace {

// `needsThem`: fail if the raster is too small for pyramids.
void buildWantedPyramids(const Ref<IRasterDataset>& dataset, const Args& args, bool needsThem) {
    // Images below are built with needsThem off, so a small one among them is passed over. Given
    // directly as the "Raster", an image of 800 x 600 fails instead.
    if (forEachBelow(dataset, [&](const auto& image) { buildWantedPyramids(image, args, false); })) return;
    const bool skip = args.flag("SkipExisting");
    // A first look without the lock spares images that are already done the cost of locking.
    if (skip && hasPyramids(dataset)) return;
    const DatasetLock lock(dataset.get(), args.text("Lock"), ".ovr.lock");
    if (!lock) return;
    if (skip) {  // another worker may have built them before the lock was taken
        // The open dataset may still show the state from before the other worker wrote, so it is
        // reopened before the second look.
        if (const auto reopened = dataset.query<IRasterDataset4>()) check(reopened->Reopen());
        if (hasPyramids(dataset)) return;
    }
    int32_t width = 0, height = 0;
    // The size of the first band stands for the whole raster.
    const auto size = bandsOf(dataset).at(0).query<IRasterProps>();
    check(size->get_Width(&width));
    check(size->get_Height(&height));
    // Both sides must be below the limit: 3000 x 500 gets pyramids, 1023 x 1023 doesn't.
    const bool isSmall = width < leastSize && height < leastSize;
    if (isSmall && needsThem) fail(E_NO_PYRAMIDS_NEEDED, completeName(dataset.get()));
    if (!isSmall) buildPyramidsOf(dataset, args);
}

HRESULT buildPyramids(const Args& args, Variant& result) {
    const auto dataset = openInput<IRasterDataset>(args, "Raster");
    result = nameOf(dataset);
    buildWantedPyramids(dataset, args, true);
    return S_OK;
}
CommandHandler building{"BuildPyramids", &buildPyramids, "Raster [SkipExisting:flag Lock:text]", pyramidArguments};

// For a function raster this deletes the pyramids of the files from which it is computed, so other
// datasets over the same files lose them too. A dataset without storage is left alone here,
// whereas building fails for it.
void dropPyramids(const Ref<IRasterDataset>& dataset) {
    if (forEachBelow(dataset, dropPyramids)) return;
    if (const auto storage = dataset.query<IRasterStorage>()) check(storage->DeletePyramids());
}

HRESULT deletePyramids(const Args& args, Variant& result) {
    const auto dataset = openInput<IRasterDataset>(args, "Raster");
    dropPyramids(dataset);
    result = nameOf(dataset);
    return S_OK;
}
CommandHandler deleting{"DeletePyramids", &deletePyramids, "Raster"};

// ---- statistics

// The pixels that statistics are computed from. The sample is stored with them, under names that other programs use,
// too.
struct Sample {
    explicit Sample(const Args& args)
        : skipX(args.number("SkipX", 1)),
          skipY(args.number("SkipY", 1)),
          ignoredValues(args.value("IgnoreValues").list<double>()) {
        // The size of the raster is divided by these factors later, so 0 must not get through.
        if (skipX < 1 || skipY < 1) fail(E_INVALIDARG, "A skip factor is below 1.");
    }
    int32_t skipX, skipY;
    std::vector<double> ignoredValues;

    // Decides the way of computing: all pixels are read from the file directly, a sample goes
    // through a reduced raster.
    bool isAll() const { return skipX == 1 && skipY == 1 && ignoredValues.empty(); }
    // Samples are compared by this text, so storing and looking up must both use excludedText.
    std::string excludedValuesText() const { return excludedText(ignoredValues); }
};

// The file that stores the statistics, also for datasets whose pixels are computed.
std::shared_ptr<RasterSource> fileOf(const Ref<IRasterDataset>& dataset) {
    // All bands share one file, so the first band is enough to find it. Bands that are implemented
    // elsewhere give null.
    const Ref<RasterBand> band = implementation<RasterBand>(bandsOf(dataset).at(0).get());
    if (!band) fail(E_NOTIMPL, "Only datasets of this library keep statistics of a sample.");
    return band->file();
}

// One unsuitable band is enough to have all computed again. Estimates, a missing histogram and a
// deviation of 0 count as missing, and so do values that aren't numbers, because comparisons with
// them are false. Statistics with skip factors of 4 don't serve a request with 1.
bool hasStatisticsOf(const Ref<IRasterDataset>& dataset, const Sample& sample) {
    return std::ranges::all_of(fileOf(dataset)->info()->bands, [&](const BandInfo& band) {
        const auto& s = band.statistics;
        return s && !isEstimate(*s) && band.hasHistogram && s->minimum <= s->mean && s->mean <= s->maximum &&
               s->standardDeviation > 0 && s->skipX == sample.skipX && s->skipY == sample.skipY &&
               s->excludedValues == sample.excludedValuesText();
    });
}

}  // namespace

// Stores what was found for each band and returns whether every band had something. If the second
// of three bands has no statistics, bands 1 and 3 are stored and the answer is false.
bool keepStatistics(const Ref<IRasterDataset>& dataset, IArray* found, int32_t skipX, int32_t skipY,
                    const std::vector<double>& ignored) {
    std::vector<StatisticsOfBand> bands;
    int32_t number = 0;
    for (const auto& bandStatistics : objectsOf<IStatsHistogram3>(found)) {
        // Counted before a band can be left out, so that the later bands keep their numbers, which
        // start at 1.
        ++number;
        Ref<IRasterStatistics> statistics;
        check(bandStatistics->ToRasterStatistics(statistics.out()));
        if (!statistics) continue;
        // The factors must be set before the conversion below, which takes the stored form from
        // this object.
        check(statistics->put_SkipFactorX(skipX));
        check(statistics->put_SkipFactorY(skipY));
        StatisticsOfBand& band = bands.emplace_back();
        band.band = number;
        band.statistics = storedStatistics(statistics.get());
        band.statistics.excludedValues = excludedText(ignored);

        Ref<IRasterHistogram> histogram;
        Variant counts;
        BandHistogram storedHistogram;
        int32_t bins = 0;
        check(bandStatistics->ToRasterHistogram(histogram.out()));
        // The band is already in the list, so its statistics are stored without a histogram.
        if (!histogram) continue;
        check(histogram->get_Counts(counts.out()));
        check(histogram.query<IRasterHistogramImpl>()->GetRange(&bins, &storedHistogram.minimum,
                                                                &storedHistogram.maximum));
        for (const double count : counts.list<double>()) storedHistogram.counts.push_back(static_cast<uint64_t>(count));
        if (!storedHistogram.counts.empty()) band.histogram = std::move(storedHistogram);
    }
    // With no statistics at all nothing is written, and what the file already holds stays.
    if (!bands.empty()) {
        fileOf(dataset)->setStatistics(bands);
        keepInCatalog(dataset.get());
    }
    return static_cast<int32_t>(bands.size()) == number;
}

namespace {

// Reads the sample by giving a raster over the whole dataset a smaller size. With skip factors of
// 10 and 4, a dataset of 10000 x 8000 is read as 1000 x 2000.
void computeOfSample(const Ref<IRasterDataset>& dataset, const Sample& sample) {
    Ref<IRaster> raster;
    check(dataset.query<IRasterDataset2>()->CreateFullRaster(raster.out()));
    const auto properties = raster.query<IRasterProps>();
    int32_t width = 0, height = 0;
    check(properties->get_Width(&width));
    check(properties->get_Height(&height));
    // A factor above the width would give 0 columns, so at least one is kept.
    check(properties->put_Width(std::max(1, width / sample.skipX)));
    check(properties->put_Height(std::max(1, height / sample.skipY)));
    Ref<IArray> found;
    const auto calculator = create<IRasterCalcStatsHistogramImpl>(classes::RasterCalcStatsHistogram);
    // Must come before the computation, or the ignored values would be counted.
    leaveOut(raster.get(), sample.ignoredValues);
    check(calculator->ComputeStatsHistogramsEx(raster.get(), VARIANT_TRUE, VARIANT_FALSE, found.out()));
    // By now the bands that have valid pixels are stored; the error tells that at least one is
    // missing.
    if (!keepStatistics(dataset, found.get(), sample.skipX, sample.skipY, sample.ignoredValues))
        fail(E_FAIL, "A band has no valid pixels.");
}

}  // namespace

// Computes in any case, without a lock or a look at existing statistics.
void computeStatisticsOf(const Ref<IRasterDataset>& dataset, const Args& args) {
    const Sample sample(args);
    const std::shared_ptr<RasterSource> file = fileOf(dataset);
    if (sample.isAll()) {
        // Bands are numbered from 1: three bands give the list 1, 2, 3.
        std::vector<int32_t> bands(file->info()->bands.size());
        std::iota(bands.begin(), bands.end(), 1);
        computeStatistics(file, bands);
        keepInCatalog(dataset.get());
    } else {
        computeOfSample(dataset, sample);
    }
}

namespace {

// For a catalog image the work goes to its files if keepsOwnStatistics says so, and the image
// itself is the fallback when that fails. A catalog is always computed itself, and its images
// before it only if "SkipMemberDatasets" is switched off.
void computeWantedStatistics(const Ref<IRasterDataset>& dataset, const Args& args) {
    const bool isImage = isCatalogImage(dataset);
    try {
        const bool isKeptBelow = isImage && keepsOwnStatistics(dataset.get());
        if (isKeptBelow || (!isImage && !args.flag("SkipMemberDatasets", true)))
            forEachMember(dataset, [&](const auto& member) { computeWantedStatistics(member, args); });
        if (isKeptBelow) return;
    } catch (const Failure& failure) {
        // Statistics can't be stored beside products of many files or read-only files, but the catalog's row can hold
        // them. If the image can't be read, the next step fails with the same error.
        if (!isImage || failure.code() == E_ABORT || failure.code() == E_CANCELLED || failure.code() == E_OUTOFMEMORY)
            throw;
    }
    // Made before the lock, so that a wrong skip factor is reported without locking anything.
    const Sample sample(args);
    const bool skip = args.flag("SkipExisting");
    if (skip && hasStatisticsOf(dataset, sample)) return;
    const DatasetLock lock(dataset.get(), args.text("Lock"), ".aux.xml.lock");
    // The second look is needed because another worker may have stored the statistics while this
    // one waited or was about to lock.
    if (!lock || (skip && hasStatisticsOf(dataset, sample))) return;
    computeStatisticsOf(dataset, args);
}

HRESULT calculateStatistics(const Args& args, Variant& result) {
    const auto dataset = openInput<IRasterDataset>(args, "Raster");
    // Catalogs and their images are excepted, because the members or the catalog can hold their
    // statistics.
    const bool isComputed = dataset.query<IFunctionRasterDataset>() && !dataset.query<IMemberDatasets>();
    if (isComputed && args.value("Raster").type() == VT_BSTR)
        fail(E_NOTIMPL, completeName(dataset.get()) +
                            " is computed while it is read: only the open dataset keeps its statistics.");
    result = nameOf(dataset);
    computeWantedStatistics(dataset, args);
    return S_OK;
}
CommandHandler calculating{"CalculateStatistics", &calculateStatistics,
                           "Raster [SkipExisting:flag SkipMemberDatasets:flag Lock:text]", statisticsArguments};

// ---- validation of pyramids and statistics

void validate(const Ref<IRasterDataset>& dataset, const Args& args, std::vector<std::string>& messages) {
    // Members come first, and their messages go into the same list. A catalog is then checked for
    // locks and statistics but not for pyramids, which belong to its images.
    const bool isWhole = !forEachMember(dataset, [&](const auto& member) { validate(member, args, messages); });
    if (isCatalogImage(dataset)) return;
    const std::string name = completeName(dataset.get());
    // Checking isn't purely reading: old lock files are removed on the way, and only a failure to
    // do so is reported.
    if (!removeStaleLocks(dataset.get(), ".ovr.lock")) messages.push_back("Can't delete old ovr lock file: " + name);
    if (isWhole && args.flag("Pyramids")) {
        // The two tests can disagree. An outdated but writable file gives the first two messages;
        // pyramids without a file beside the raster give the third.
        const bool present = hasPyramids(dataset), file = fileExists(name + ".ovr");
        if (!present) messages.push_back("The pyramids don't exist: " + name);
        if (!present && file) messages.push_back("But ovr file exists: " + name);
        if (present && !file) messages.push_back("The ovr file doesn't exist: " + name);
    }
    if (!removeStaleLocks(dataset.get(), ".aux.xml.lock"))
        messages.push_back("Can't delete old aux.xml lock file: " + name);
    for (const auto& band : bandsOf(dataset)) {
        // Both start as false, so a band that can't tell about its histogram is reported as having
        // none.
        VARIANT_BOOL statistics = VARIANT_FALSE, histogram = VARIANT_FALSE;
        check(band->HasStatistics(&statistics));
        if (const auto more = band.query<IRasterBandImpl>()) check(more->HasHistogram(&histogram));
        const std::string bandName = isWhole ? completeName(band.query<IRasterDataset>().get()) : name;
        if (args.flag("Statistics") && !statistics) messages.push_back("Statistics don't exist: " + bandName);
        // A histogram counts only together with statistics.
        if (args.flag("Histograms") && !(statistics && histogram))
            messages.push_back("Histograms don't exist: " + bandName);
    }
}

// Missing data is no error of the command: it succeeds and returns the messages, and an empty list
// means that nothing was found.
HRESULT validate(const Args& args, Variant& result) {
    std::vector<std::string> messages;
    validate(openInput<IRasterDataset>(args, "Raster"), args, messages);
    result = Variant(newStringArray(messages));
    return S_OK;
}
CommandHandler validating{"ValidatePyramidsStatistics", &validate,
                          "Raster [Pyramids:flag Statistics:flag Histograms:flag]"};

}  // namespace
}  // namespace vexa
