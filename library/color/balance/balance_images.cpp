#include "color/balance/balance_images.h"

#include "color/balance/level_balance.h"
#include "color/balance/model_colors.h"
#include "color/balance/mosaic_target.h"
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

const Field subsetField{.name = "SubsetIndex", .type = FieldType::integer};

// Corrections of images that aren't in their catalog yet.
struct NewCorrections {
    NewCorrections() {
        store.emplace(MosaicStore::create(folder.makeFolder() + "/colors.qmd", SpatialReference()));
        store->createColorCorrection();
        store->colorCorrection()->addField(subsetField);
        rows.emplace(store->colorCorrection().value());
    }
    ScratchFileHelper folder;  // goes last
    std::optional<MosaicStore> store;
    std::optional<CorrectionTable> rows;
};

CorrectionRow rowOf(const ImageColors& image, const MosaicColors& mosaic, const ColorSettings& settings,
                    const std::optional<LevelMap>& levels) {
    CorrectionRow row;
    row.image = image.id;
    row.name = (settings.balance == BalanceLocally ? "localStats_OID" : "colorMap_OID") + std::to_string(image.id);
    if (levels) row.record = CorrectionRecord::of(*levels, settings.preStretch, bandRanges(mosaic));
    return row;
}

ItemRecord recordOf(const Table& catalog, int64_t image) {
    const std::optional<Row> row = catalog.get(image);
    const auto* bytes =
        row ? std::get_if<Blob>(&row->values.at(static_cast<size_t>(catalog.schema().findRaster()))) : nullptr;
    if (!bytes) throw NotCorrected(message::noHistogram, image, true);
    ItemRecord record = ItemRecord::unpack(*bytes);
    record.findFrom(catalog.database().path());
    return record;
}

// Histograms have some 256 bins. Of images with more levels each would hold several: these are counted anew.
void addLevelsOf(ItemRecord record, std::vector<BandStatistics>& levels, const std::function<void()>& goesOn) {
    if (bitsPerPixel(record.raster.type()) > 8)
        return countLevels(levels, {newItemSource(record), 1, static_cast<int32_t>(levels.size())}, goesOn);
    record.learnStatistics();
    for (size_t band = 0; band < std::min(levels.size(), record.histograms.size()); ++band)
        if (const auto& histogram = record.histograms[band]) {
            const auto& statistics = record.raster.bands[band].statistics;
            addLevels(levels[band], *histogram,
                      statistics ? ValueRange{statistics->minimum, statistics->maximum}
                                 : ValueRange{histogram->minimum, histogram->maximum});
        }
}

using GetRecord = std::function<ItemRecord(int64_t image)>;
std::optional<LevelMap> levelsBy(const GetRecord& get, const ImageColors& image, const MosaicColors& mosaic,
                                 const ColorSettings& settings, const std::function<void()>& goesOn) {
    std::optional<LevelMap> levels = preStretchOf(image, mosaic, settings);
    if (settings.balance == BalanceDeviations) return balancedByDeviation(image, mosaic, levels);
    if (settings.balance != BalanceHistograms) return levels;
    std::vector<BandStatistics> own(image.bands.size(), levelsOf(mosaic.type));
    if (image.group < 0) addLevelsOf(get(image.id), own, goesOn);
    else
        for (const int64_t member : mosaic.groups[static_cast<size_t>(image.group)])
            addLevelsOf(get(member), own, goesOn);
    return balancedByHistogram(own, mosaic, levels);
}

}  // namespace

std::unordered_set<int64_t> correctedAlike(const std::string& home, const ColorSettings& settings) {
    const std::optional<Table> stored = MosaicStore::open(home).colorCorrection();
    if (!stored) return {};
    const std::optional<CorrectionRow> all = CorrectionTable(*stored).ofAll(0);
    if (!all || !all->record) return {};
    const CorrectionSettings& before = all->record->settings;
    std::unordered_set<int64_t> images = correctedIn(*stored);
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

std::unordered_map<int64_t, SourceBands> pixelsIn(const Table& catalog) {
    ImageCatalog images;
    images.table = newTable(catalog);
    images.clips = true;
    std::unordered_map<int64_t, SourceBands> all;
    for (CatalogItem& item : images.images()) all.emplace(item.id, std::move(item.pixels));
    return all;
}

std::optional<LevelMap> balancedLevels(const Table& catalog, const ImageColors& image, const MosaicColors& mosaic,
                                       const ColorSettings& settings) {
    return levelsBy([&](int64_t id) { return recordOf(catalog, id); }, image, mosaic, settings, [] {});
}

BalancedImages balanceImages(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                             const BalanceTerms& terms) {
    const auto& images = survey.images;
    const std::unordered_set<int64_t> corrected =
        settings.isIncremental ? correctedAlike(terms.home, settings) : std::unordered_set<int64_t>();
    std::vector<size_t> wanted;
    for (size_t i = 0; i < images.size(); ++i)
        if (!corrected.contains(images[i].id)) wanted.push_back(i);
    if (wanted.empty()) return {};
    std::vector<CorrectionRow> stored;  // what the others aim at
    if (!corrected.empty())
        stored = CorrectionTable(MosaicStore::open(terms.home).colorCorrection().value()).ofAllSubsets();
    const bool joins = !stored.empty();
    MosaicColors mosaic = survey.mosaic;
    if (joins) {
        mosaic.range = stored[0].record->range();
        if (settings.balance == BalanceLocally)  // new places have a target, too
            for (const size_t i : wanted) mosaic.extent.add(images[i].extent);
    }
    const std::optional<ModelColors> model =
        terms.model.source ? std::optional<ModelColors>(std::in_place, terms.model, mosaic) : std::nullopt;
    BalancedImages balanced;
    RasterStatusHelper status;
    status.FireStart(static_cast<int64_t>(wanted.size()),
                     terms.showsProgress ? messageText(message::balancingColors) : "");
    const auto goesOn = [&] { status.FireSteps(0); };
    const size_t threads = terms.threads > 1 ? static_cast<size_t>(terms.threads) : 0;
    NewCorrections draft;
    draft.rows->exchange([&](const CorrectionTable::TakeRow& take) {
        if (settings.balance != BalanceLocally) {
            if (terms.mask.source) balanced.remark = "The mask didn't count: this method compares whole images.";
            MosaicColors wished = mosaic;
            if (model) wished.histograms = model->histograms();
            std::ranges::stable_sort(wanted, {}, [&](size_t image) { return images[image].group; });
            std::vector<size_t> firsts;  // of images that get the same
            for (size_t i = 0; i < wanted.size(); ++i)
                if (const int32_t group = images[wanted[i]].group;
                    i == 0 || group < 0 || group != images[wanted[i - 1]].group)
                    firsts.push_back(i);
            // A table belongs to one thread at a time, and the caller's may be wanted meanwhile.
            const Table records = Database::open(catalog.database().path(), Database::read).table(catalog.name());
            std::mutex mutex;
            const auto get = [&](int64_t image) {
                const std::lock_guard lock(mutex);
                return recordOf(records, image);
            };
            inOrder(
                firsts.size(), threads,
                [&](size_t i) { return levelsBy(get, images[wanted[firsts[i]]], wished, settings, goesOn); },
                [&](size_t i, const std::optional<LevelMap>& levels) {
                    const size_t end = i + 1 < firsts.size() ? firsts[i + 1] : wanted.size();
                    for (size_t image = firsts[i]; image < end; ++image, status.FireSteps())
                        take(rowOf(images[wanted[image]], mosaic, settings, levels));
                },
                goesOn);
            if (!joins) take(settingsRow(CorrectionRecord::parameters, mosaic, settings));
            return;
        }
        const auto pixels = pixelsIn(catalog);
        const std::vector<TargetGroup> groups =
            targetGroups(mosaic, images, wanted, std::move(stored), settings.surface == GridSurface);
        std::vector<MosaicTarget> targets;
        std::vector<size_t> groupOf(images.size());
        for (const TargetGroup& group : groups) {
            for (const size_t image : group.images) groupOf[image] = targets.size();
            MosaicTarget& target = targets.emplace_back(mosaic, images, group, settings);
            if (!model) continue;  // its place may be wrong: that is told before all images are read
            target.add(model->measured(target.grid()));
            if (!model->covers(target.grid())) balanced.remark = messageText(message::targetTooSmall);
        }
        inOrder(
            wanted.size(), threads,
            [&](size_t i) {
                const ImageColors& image = images[wanted[i]];
                const auto found = pixels.find(image.id);
                if (found == pixels.end()) throw NotCorrected(message::rasterNotRead, image.id);
                const bool isMasked = terms.masked.empty() || std::ranges::binary_search(terms.masked, image.id);
                return measureImage(found->second, image, mosaic, targets[groupOf[wanted[i]]].grid(), settings,
                                    isMasked ? terms.mask : SourceBands(), goesOn);
            },
            [&](size_t i, ImageMeasures measured) {
                const ImageColors& image = images[wanted[i]];
                const size_t group = groupOf[wanted[i]];
                if (!model) targets[group].add(measured);
                LocalSurface& local = measured.local;
                if (local.means.empty()) return balanced.unseen.push_back(image.id), status.FireSteps();
                if (terms.mask.source) targets[group].hold(measured.touched);
                CorrectionRow row = rowOf(image, mosaic, settings, measured.preStretch);
                row.subset = groups[group].subset;
                if (const ValueRange own = ownRange(image, mosaic);
                    !row.record && (own.least < mosaic.range.least || own.greatest > mosaic.range.greatest))
                    row.record = CorrectionRecord::of(CorrectionRecord::grid, {}, mosaic.type, own, bandRanges(mosaic));
                local.means.insert(local.means.end(), local.deviations.begin(), local.deviations.end());
                local.deviations.clear(), local.bands *= 2;
                row.planes = std::move(local);
                take(row);
                status.FireSteps();
            },
            goesOn);
        if (!joins && balanced.unseen.size() == wanted.size())
            throw NotCorrected("No pixel of the images counts for brightness.");
        for (size_t i = 0; i < groups.size(); ++i)
            if (!groups[i].stored || targets[i].tellsMore()) {
                CorrectionRow row = targets[i].row();
                row.subset = groups[i].subset;
                take(row);
            }
    });

    MosaicStore store = MosaicStore::open(terms.home);
    Transaction all(store.database());
    if (!store.colorCorrection()) store.createColorCorrection();
    Table home = store.colorCorrection().value();
    if (draft.rows->hasSubsets() && home.schema().find(subsetField.name) < 0) home.addField(subsetField);
    CorrectionTable(home).takeOver(*draft.rows, !corrected.empty());
    all.commit();
    return balanced;
}

}  // namespace vexa
