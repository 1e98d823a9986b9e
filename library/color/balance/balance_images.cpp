#include "color/balance/balance_images.h"

#include "color/balance/level_balance.h"
#include "color/balance/model_colors.h"
#include "color/balance/mosaic_target.h"
#include "mosaic/catalog_images.h"
#include "platform/core/in_order.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/scratch.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/tables/objects.h"

#include <algorithm>
#include <unordered_set>

namespace vexa {
namespace {

// Corrections of images that aren't in their catalog yet.
struct NewCorrections {
    NewCorrections() {
        store.emplace(MosaicStore::create(folder.makeFolder() + "/colors.qmd", SpatialReference()));
        store->createColorCorrection();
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

void addLevelsOf(const Table& catalog, int64_t image, std::vector<BandStatistics>& levels) {
    const std::optional<Row> row = catalog.get(image);
    const auto* bytes =
        row ? std::get_if<Blob>(&row->values.at(static_cast<size_t>(catalog.schema().findRaster()))) : nullptr;
    if (!bytes) throw NotCorrected(657, image, true);
    ItemRecord record = ItemRecord::unpack(*bytes);
    record.findFrom(catalog.database().path());
    record.learnStatistics();
    for (size_t band = 0; band < std::min(levels.size(), record.histograms.size()); ++band)
        if (const auto& histogram = record.histograms[band]) {
            const auto& statistics = record.raster.bands[band].statistics;
            addLevels(levels[band], *histogram,
                      statistics ? ValueRange{statistics->minimum, statistics->maximum}
                                 : ValueRange{histogram->minimum, histogram->maximum});
        }
}

}  // namespace

std::unordered_set<int64_t> correctedAlike(const std::string& home, const ColorSettings& settings) {
    const std::optional<Table> stored = MosaicStore::open(home).colorCorrection();
    if (!stored) return {};
    const std::optional<CorrectionRow> all = CorrectionTable(*stored).ofAll(0);
    if (!all || !all->record) return {};
    const CorrectionSettings& before = all->record->settings;
    if (before.balanceMethod != settings.balance || before.preStretch != settings.preStretch) return {};
    return correctedIn(*stored);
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
    std::optional<LevelMap> levels = preStretchOf(image, mosaic, settings);
    if (settings.balance == BalanceDeviations) return balancedByDeviation(image, mosaic, levels);
    if (settings.balance != BalanceHistograms) return levels;
    std::vector<BandStatistics> own(image.bands.size(), levelsOf(mosaic.type));
    if (image.group < 0) addLevelsOf(catalog, image.id, own);
    else
        for (const int64_t member : mosaic.groups[static_cast<size_t>(image.group)]) addLevelsOf(catalog, member, own);
    return balancedByHistogram(own, mosaic, levels);
}

std::string balanceImages(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                          const BalanceTerms& terms) {
    const auto& images = survey.images;
    const std::unordered_set<int64_t> corrected =
        settings.isIncremental ? correctedAlike(terms.home, settings) : std::unordered_set<int64_t>();
    std::vector<size_t> wanted;
    for (size_t i = 0; i < images.size(); ++i)
        if (!corrected.contains(images[i].id)) wanted.push_back(i);
    if (wanted.empty()) return {};
    const MosaicColors& mosaic = survey.mosaic;
    const std::optional<ModelColors> model =
        terms.model.source ? std::optional<ModelColors>(std::in_place, terms.model, mosaic) : std::nullopt;
    std::string remark;
    RasterStatusHelper status;
    status.FireStart(static_cast<int64_t>(wanted.size()), terms.showsProgress ? messageText(667) : "");
    NewCorrections draft;
    draft.rows->exchange([&](const CorrectionTable::TakeRow& take) {
        if (settings.balance != BalanceLocally) {
            MosaicColors wished = mosaic;
            if (model) wished.histograms = model->histograms();
            const auto groupOf = [&](size_t image) { return images[image].group; };
            std::ranges::stable_sort(wanted, {}, groupOf);
            std::optional<LevelMap> levels;
            for (size_t i = 0; i < wanted.size(); ++i) {
                const ImageColors& image = images[wanted[i]];
                if (i == 0 || image.group < 0 || image.group != groupOf(wanted[i - 1]))
                    levels = balancedLevels(catalog, image, wished, settings);
                take(rowOf(image, mosaic, settings, levels));
                status.FireSteps();
            }
            return take(settingsRow(CorrectionRecord::parameters, mosaic, settings));
        }
        const auto pixels = pixelsIn(catalog);
        const auto goesOn = [&] { status.FireSteps(0); };
        MosaicTarget target(mosaic, images.size(), settings);
        if (model && corrected.empty()) {  // whose place may be wrong: that is told before all images are read
            target.add(model->measured(target.grid()));
            if (!model->covers(target.grid())) remark = messageText(659);
        }
        inOrder(
            wanted.size(), terms.threads > 1 ? static_cast<size_t>(terms.threads) : 0,
            [&](size_t i) {
                const ImageColors& image = images[wanted[i]];
                const auto found = pixels.find(image.id);
                if (found == pixels.end()) throw NotCorrected(692, image.id);
                const bool isMasked = terms.masked.empty() || std::ranges::binary_search(terms.masked, image.id);
                return measureImage(found->second, image, mosaic, target.grid(), settings,
                                    isMasked ? terms.mask : SourceBands(), goesOn);
            },
            [&](size_t i, ImageMeasures measured) {
                if (!model) target.add(measured);
                CorrectionRow row = rowOf(images[wanted[i]], mosaic, settings, measured.preStretch);
                LocalSurface& local = measured.local;
                local.means.insert(local.means.end(), local.deviations.begin(), local.deviations.end());
                local.deviations.clear(), local.bands *= 2;
                row.planes = std::move(local);
                take(row);
                status.FireSteps();
            },
            goesOn);
        if (corrected.empty()) take(target.row());
    });

    MosaicStore store = MosaicStore::open(terms.home);
    Transaction all(store.database());
    if (!store.colorCorrection()) store.createColorCorrection();
    CorrectionTable(store.colorCorrection().value()).takeOver(*draft.rows, !corrected.empty());
    all.commit();
    return remark;
}

}  // namespace vexa
