/*
 * Computes colour corrections for the images of a mosaic and stores them in its catalog.
 * balanceImages() picks the images that need one and gathers their common aim in a Balancing. Then
 * either balanceWholeImages() finds one correction for an image or a group, or balanceByPlaces()
 * finds one that varies over the image. Both compute with several threads through inOrder() and
 * hand finished rows to a scratch store. Only when all rows are there does store() move them to
 * the catalog, so an error on the way leaves the catalog as it was.
 */
#include "color/balance/balance_images.h"

#include "color/balance/level_balance.h"
#include "color/balance/model_colors.h"
#include "color/balance/mosaic_target.h"
#include "color/record_in.h"
#include "mosaic/catalog_images.h"
#include "platform/core/in_order.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/scratch.h"
#include "platform/mosaic/item_source.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/tables/objects.h"

#include <algorithm>
#include <mutex>
#include <unordered_set>

namespace vexa {
namespace {

Field subsetField() { return {.name = "SubsetIndex", .type = FieldType::integer}; }

// A scratch store for new corrections. They move to the images' catalog when all are complete.
struct NewCorrections {
    // The order counts: the table must exist before it gets the field for subsets, and `rows` is
    // made from the table that has this field.
    NewCorrections() {
        store.emplace(MosaicStore::create(folder.makeFolder() + "/colors.qmd", SpatialReference()));
        store->createColorCorrection();
        store->colorCorrection()->addField(subsetField());
        rows.emplace(store->colorCorrection().value());
    }
    ScratchFileHelper folder;  // declared first, so that the folder outlives the files in it
    std::optional<MosaicStore> store;
    std::optional<CorrectionTable> rows;
};

// Without levels the row has no record, but still names its image. localRow() relies on this to
// see whether a record is still to be made.
CorrectionRow rowOf(const ImageColors& image, const MosaicColors& mosaic, const ColorSettings& settings,
                    const std::optional<LevelMap>& levels) {
    CorrectionRow row;
    row.image = image.id;
    row.name = (settings.balance == BalanceLocally ? "localStats_OID" : "colorMap_OID") + std::to_string(image.id);
    if (levels) row.record = CorrectionRecord::of(*levels, settings.preStretch, bandRanges(mosaic));
    return row;
}

// Throws if the catalog has no such row or the row yields no record, so callers needn't check.
ItemRecord recordOf(const Table& catalog, int64_t image) {
    const std::optional<Row> row = catalog.get(image);
    std::optional<ItemRecord> record = row ? recordIn(catalog, *row) : std::nullopt;
    if (!record) throw NotCorrected(message::noHistogram, image, true);
    return std::move(*record);
}

// Histograms have about 256 bins. Where pixels have more levels than that, a bin holds several of them, so the levels
// are counted from the pixels again.
void addLevelsOf(ItemRecord record, std::vector<BandStatistics>& levels, const std::function<void()>& goesOn) {
    // A 16-bit image has 65536 levels, so each of 256 bins would hold 256 of them.
    if (bitsPerPixel(record.raster.type()) > 8)
        return countLevels(levels, {newItemSource(record), 1, static_cast<int32_t>(levels.size())}, goesOn);
    record.loadNewerStatistics();
    // Bands beyond the shorter list, and bands without a histogram, add nothing. What is found is
    // added to `levels`, so that several images can be counted into the same ones.
    for (size_t band = 0; band < std::min(levels.size(), record.histograms.size()); ++band)
        if (const auto& histogram = record.histograms[band]) {
            // The bins are spread over the range of the band's statistics, or over the histogram's
            // own if there are none.
            const auto& statistics = record.raster.bands[band].statistics;
            addLevels(levels[band], *histogram,
                      statistics ? ValueRange{statistics->minimum, statistics->maximum}
                                 : ValueRange{histogram->minimum, histogram->maximum});
        }
}

using GetRecord = std::function<ItemRecord(int64_t image)>;
// The stretch by settings comes first, and the methods by deviation and by histogram build on it.
// For other methods it is the whole result, which may be empty.
std::optional<LevelMap> levelsBy(const GetRecord& get, const ImageColors& image, const MosaicColors& mosaic,
                                 const ColorSettings& settings, const std::function<void()>& goesOn) {
    std::optional<LevelMap> levels = preStretchOf(image, mosaic, settings);
    if (settings.balance == BalanceDeviations) return balancedByDeviation(image, mosaic, levels);
    if (settings.balance != BalanceHistograms) return levels;
    // Images of a group are counted together, as if they were one picture, so the group gets one
    // correction. A negative group means that the image stands alone.
    std::vector<BandStatistics> own(image.bands.size(), levelsOf(mosaic.type));
    if (image.group < 0) addLevelsOf(get(image.id), own, goesOn);
    else
        for (const int64_t member : mosaic.groups[static_cast<size_t>(image.group)])
            addLevelsOf(get(member), own, goesOn);
    return balancedByHistogram(own, mosaic, levels);
}

}  // namespace

// Finds the images whose stored corrections can stay. An empty set means that all images are
// balanced anew: nothing is stored yet, or the method has changed but the new settings compare the
// images with each other. If they don't, old and new corrections would not go together, and this
// throws.
std::unordered_set<int64_t> correctedAlike(const std::string& home, const ColorSettings& settings) {
    const std::optional<Table> stored = MosaicStore::open(home).colorCorrection();
    if (!stored) return {};
    const std::optional<CorrectionRow> settingsRow = CorrectionTable(*stored).ofAll(0);
    if (!settingsRow || !settingsRow->record) return {};
    const CorrectionSettings& before = settingsRow->record->settings;
    std::unordered_set<int64_t> images = correctedIn(*stored);
    // These settings compare images with each other, so they can also join images that were
    // matched before.
    const bool looksAtThem = settings.matching != NoMatching || settings.balance == BalanceAtPoints;
    if (before.balanceMethod == settings.balance && before.preStretch == settings.preStretch &&
        (looksAtThem || !before.isMatched))
        return images;
    if (!looksAtThem && !images.empty())
        throw NotCorrected(
            "The images were corrected in another way, to which no others can be balanced: match the new "
            "ones, or balance all anew.");
    return {};
}

// Works on a table of its own, made from the caller's, and reads the whole catalog once. An image
// that is missing from the map can't be read.
std::unordered_map<int64_t, SourceBands> pixelsIn(const Table& catalog) {
    ImageCatalog images;
    images.table = newTable(catalog);
    images.clips = true;
    std::unordered_map<int64_t, SourceBands> all;
    for (CatalogItem& item : images.images()) all.emplace(item.id, std::move(item.pixels));
    return all;
}

// The correction of a single image, by the same steps as in balanceWholeImages(). It reads through
// the caller's own table, so it belongs in the caller's thread, and it reports no progress.
std::optional<LevelMap> balancedLevels(const Table& catalog, const ImageColors& image, const MosaicColors& mosaic,
                                       const ColorSettings& settings) {
    return levelsBy([&](int64_t id) { return recordOf(catalog, id); }, image, mosaic, settings, [] {});
}

namespace {

// The input of both balancing methods: the images, the colours they aim at, and the progress status.
struct Balancing {
    // The references point to what balanceImages() was given or holds itself, so a Balancing must
    // not outlive that call.
    const Table& catalog;
    const SurveyedColors& survey;
    const ColorSettings& settings;
    const BalanceOptions& options;
    std::vector<size_t> wantedImages;  // indices in the survey of the images that get a correction
    // A copy of the survey's, because range and extent change when new images join old ones.
    MosaicColors mosaic;
    std::vector<CorrectionRow> storedTargets;  // target corrections of earlier runs, which new images join
    std::optional<ModelColors> model;          // the reference picture that gives the colours, if there is one
    RasterStatusHelper& status;

    // Shows that work goes on, without counting an image as done.
    void goOn() const { status.FireSteps(0); }
};

// Balances with one correction for all pixels of an image. Images of a group share it.
void balanceWholeImages(const Balancing& job, const CorrectionTable::TakeRow& take) {
    const auto& images = job.survey.images;
    // A reference picture replaces the histograms to aim at. The rows are still written with the
    // mosaic's own colours, from job.mosaic.
    MosaicColors wishedColors = job.mosaic;
    if (job.model) wishedColors.histograms = job.model->histograms();
    std::vector<size_t> imagesByGroup = job.wantedImages;
    // Brings the images of a group together; those without a group have negative numbers and come
    // first. Groups -1, 2, -1, 2 give the order 0, 2, 1, 3, and `firsts` becomes 0, 1, 2.
    std::ranges::stable_sort(imagesByGroup, {}, [&](size_t image) { return images[image].group; });
    std::vector<size_t> firsts;  // the first image of each group, and every image without a group
    for (size_t i = 0; i < imagesByGroup.size(); ++i) {
        const int32_t group = images[imagesByGroup[i]].group;
        if (i == 0 || group < 0 || group != images[imagesByGroup[i - 1]].group) firsts.push_back(i);
    }
    // A table belongs to one thread, and another thread may be using the caller's: open it again for this one.
    const Table records = Database::open(job.catalog.database().path(), Database::read).table(job.catalog.name());
    // The threads share the one table opened above, so they read records one at a time. What they
    // compute from them runs side by side.
    std::mutex mutex;
    const auto recordOfImage = [&](int64_t image) {
        const std::lock_guard lock(mutex);
        return recordOf(records, image);
    };
    const auto goesOn = [&] { job.goOn(); };
    inOrder(
        firsts.size(), job.options.threads,
        [&](size_t i) {
            return levelsBy(recordOfImage, images[imagesByGroup[firsts[i]]], wishedColors, job.settings, goesOn);
        },
        [&](size_t i, const std::optional<LevelMap>& levels) {
            // A correction goes to all images up to the next first one. In the example above, the
            // third covers places 2 and 3. Progress counts images, not groups.
            const size_t end = i + 1 < firsts.size() ? firsts[i + 1] : imagesByGroup.size();
            for (size_t image = firsts[i]; image < end; ++image, job.status.FireSteps())
                take(rowOf(images[imagesByGroup[image]], job.mosaic, job.settings, levels));
        },
        goesOn);
    // When images join an earlier run, its settings are stored already and stay in force.
    if (job.storedTargets.empty()) take(settingsRow(CorrectionRecord::parameters, job.mosaic, job.settings));
}

// Takes over the surface in `measures` by moving it, so whatever else needs the measures must come
// before this call.
CorrectionRow localRow(const ImageColors& image, const Balancing& job, int32_t subset, ImageMeasures measures) {
    CorrectionRow row = rowOf(image, job.mosaic, job.settings, measures.preStretch);
    row.subset = subset;
    const ValueRange own = ownRange(image, job.mosaic), &all = job.mosaic.range;
    // An image without a stretch needs a record nevertheless if its values go beyond the mosaic's:
    // with a range of 0 to 255 for all, one that reaches 300 gets a record with its own range.
    if (!row.record && (own.minimum < all.minimum || own.maximum > all.maximum))
        row.record = CorrectionRecord::of(CorrectionRecord::grid, {}, job.mosaic.type, own, bandRanges(job.mosaic));
    LocalSurface& local = measures.localSurface;
    // Means and deviations are stored as planes of one surface: three bands become six planes,
    // first the three means, then the three deviations.
    local.means.insert(local.means.end(), local.deviations.begin(), local.deviations.end());
    local.deviations.clear();
    local.bands *= 2;
    row.planes = std::move(local);
    return row;
}

// Balances with a correction that varies over the image, towards one smooth target surface for each group of images.
void balanceByPlaces(Balancing& job, const CorrectionTable::TakeRow& take, BalancedImages& result) {
    const auto& images = job.survey.images;
    // Must be read here, because the stored targets are moved away below and the list is no longer
    // reliable after that.
    const bool isNew = job.storedTargets.empty();
    const auto pixels = pixelsIn(job.catalog);
    const std::vector<TargetGroup> groups = targetGroups(
        job.mosaic, images, job.wantedImages, std::move(job.storedTargets), job.settings.surface == GridSurface);
    // Runs parallel to `groups`: targets[i] belongs to groups[i], and `groupOf` leads from an
    // image's index in the survey to that place. It is set for images in a group and means nothing
    // for others.
    std::vector<MosaicTarget> targets;
    std::vector<size_t> groupOf(images.size());
    for (const TargetGroup& group : groups) {
        for (const size_t image : group.images) groupOf[image] = targets.size();
        MosaicTarget& target = targets.emplace_back(job.mosaic, images, group, job.settings);
        // Measures the reference picture first: if it lies outside of the mosaic, the error comes before all images are
        // read.
        if (!job.model) continue;
        // With a reference picture the target comes from it, and `keep` leaves out the measures of
        // the images.
        target.add(job.model->measuresOn(target.grid()));
        if (!job.model->covers(target.grid())) result.remark = messageText(message::targetTooSmall);
    }
    const auto goesOn = [&] { job.goOn(); };
    const auto measure = [&](size_t i) {
        const ImageColors& image = images[job.wantedImages[i]];
        const auto found = pixels.find(image.id);
        if (found == pixels.end()) throw NotCorrected(message::rasterNotRead, image.id);
        // An empty list means that the mask counts for all images. Otherwise the list must be
        // sorted, as it is searched by halves.
        const bool isMasked =
            job.options.maskedImages.empty() || std::ranges::binary_search(job.options.maskedImages, image.id);
        return measureImage(found->second, image, job.mosaic, targets[groupOf[job.wantedImages[i]]].grid(),
                            job.settings, isMasked ? job.options.mask : SourceBands(), goesOn);
    };
    // Adds to the target and holds the touched cells first, since localRow() then takes the
    // measures away.
    const auto keep = [&](size_t i, ImageMeasures measures) {
        const ImageColors& image = images[job.wantedImages[i]];
        const size_t group = groupOf[job.wantedImages[i]];
        if (!job.model) targets[group].add(measures);
        // No pixel of this image counted, so it gets no row and the caller is told which one it
        // is.
        if (measures.localSurface.means.empty()) {
            result.unseen.push_back(image.id);
        } else {
            if (job.options.mask.source) targets[group].hold(measures.touchedCells);
            take(localRow(image, job, groups[group].subset, std::move(measures)));
        }
        job.status.FireSteps();
    };
    inOrder(job.wantedImages.size(), job.options.threads, measure, keep, goesOn);
    // If images join an earlier run, its targets remain and this is no error; the images are just
    // listed as unseen.
    if (isNew && result.unseen.size() == job.wantedImages.size())
        throw NotCorrected("No pixel of the images counts for brightness.");
    // Targets are complete only after the last image, so their rows follow those of the images. A
    // stored target that has learnt nothing new is not written again.
    for (size_t i = 0; i < groups.size(); ++i) {
        if (groups[i].storedTarget && !targets[i].tellsMore()) continue;
        CorrectionRow row = targets[i].row();
        row.subset = groups[i].subset;
        take(row);
    }
}

// Table, field and rows are written in one transaction, and the commit comes last, so that the
// catalog never keeps a part of them.
void store(const NewCorrections& draft, const std::string& home, bool joins) {
    MosaicStore catalog = MosaicStore::open(home);
    Transaction all(catalog.database());
    if (!catalog.colorCorrection()) catalog.createColorCorrection();
    Table corrections = catalog.colorCorrection().value();
    // find() gives a negative number for a field that isn't there. Catalogs whose corrections have
    // no subsets do without it.
    if (draft.rows->hasSubsets() && corrections.schema().find(subsetField().name) < 0)
        corrections.addField(subsetField());
    CorrectionTable(corrections).takeOver(*draft.rows, joins);
    all.commit();
}

}  // namespace

BalancedImages balanceImages(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                             const BalanceOptions& options) {
    // Stays empty unless the run is incremental. Then all images are wanted, no stored targets are
    // read, and the new corrections don't join old ones.
    const std::unordered_set<int64_t> correctedImages =
        settings.isIncremental ? correctedAlike(options.home, settings) : std::unordered_set<int64_t>();
    RasterStatusHelper status;
    Balancing job{catalog, survey, settings, options, {}, survey.mosaic, {}, {}, status};
    for (size_t i = 0; i < survey.images.size(); ++i)
        if (!correctedImages.contains(survey.images[i].id)) job.wantedImages.push_back(i);
    // All images have their corrections already, so the catalog is not touched.
    if (job.wantedImages.empty()) return {};
    if (!correctedImages.empty())
        job.storedTargets = CorrectionTable(MosaicStore::open(options.home).colorCorrection().value()).ofAllSubsets();
    // New images must aim at the same range as the old ones, whose corrections stay as they are.
    // This comes before the reference picture is read, which is measured with the mosaic as it is
    // then.
    if (!job.storedTargets.empty()) {
        job.mosaic.range = job.storedTargets[0].record->range();
        if (settings.balance == BalanceLocally)  // places without old images need a target, too
            for (const size_t i : job.wantedImages) job.mosaic.extent.add(survey.images[i].extent);
    }
    if (options.model.source) job.model.emplace(options.model, job.mosaic);
    BalancedImages result;
    // One step for each wanted image; both methods count them so, whether or not an image gets a
    // row.
    status.FireStart(static_cast<int64_t>(job.wantedImages.size()),
                     options.showsProgress ? messageText(message::balancingColors) : "");
    NewCorrections draft;
    // The remarks tell the caller which of the options had no effect on the chosen method; the run
    // goes on without them.
    draft.rows->exchange([&](const CorrectionTable::TakeRow& take) {
        if (settings.balance == BalanceLocally) {
            if (!settings.grouping.empty())
                result.remark = "The groups didn't count: this method corrects each image by itself.";
            return balanceByPlaces(job, take, result);
        }
        if (options.mask.source) result.remark = "The mask didn't count: this method compares whole images.";
        if (options.model.source && settings.balance == BalanceDeviations)
            result.remark = "The picture didn't count: this method stretches each image by itself.";
        balanceWholeImages(job, take);
    });
    // Joins the old corrections if some images kept theirs.
    store(draft, options.home, !correctedImages.empty());
    return result;
}

}  // namespace vexa
