#include "color/balance/balance_images.h"

#include "color/balance/level_balance.h"
#include "color/balance/mosaic_target.h"
#include "color/balance/model_colors.h"
#include "mosaic/catalog_images.h"
#include "platform/core/in_order.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/scratch.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/tables/objects.h"

#include <algorithm>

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

// False when there is nothing to add to: no corrections, or others than are wanted.
bool leaveCorrected(std::vector<ImageColors>& images, const std::string& path, const ColorSettings& settings) {
    const std::optional<Table> stored = MosaicStore::open(path).colorCorrection();
    if (!stored) return false;
    const CorrectionTable rows(*stored);
    const std::optional<CorrectionRow> all = rows.ofAll(0);
    if (!all || !all->record) return false;
    const CorrectionSettings& before = all->record->settings;
    if (before.balanceMethod != settings.balance || before.preStretch != settings.preStretch) return false;
    std::erase_if(images, [&](const ImageColors& image) {
        return !stored->idsOf({.where = "ASSOCOBJECTID = " + std::to_string(image.id)}).empty();
    });
    return true;
}

CorrectionRow rowOf(const ImageColors& image, const MosaicColors& mosaic, const ColorSettings& settings,
                    const std::optional<LevelMap>& levels) {
    CorrectionRow row;
    row.image = image.id;
    if (levels) row.record = CorrectionRecord::of(*levels, settings.preStretch, bandRanges(mosaic));
    return row;
}

}  // namespace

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
    const std::optional<Row> row = catalog.get(image.id);
    const auto* bytes =
        row ? std::get_if<Blob>(&row->values.at(static_cast<size_t>(catalog.schema().findRaster()))) : nullptr;
    if (!bytes) throw NotCorrected(657, image.id, true);
    ItemRecord record = ItemRecord::unpack(*bytes);
    record.findFrom(catalog.database().path());
    record.learnStatistics();
    return balancedByHistogram(record.histograms, mosaic, levels);
}

void balanceImages(const Table& catalog, const SurveyedColors& survey, const ColorSettings& settings,
                   const BalanceTerms& terms) {
    std::vector<ImageColors> images = survey.images;
    const bool isAdding = settings.isIncremental && leaveCorrected(images, catalog.database().path(), settings);
    if (images.empty()) return;
    MosaicColors mosaic = survey.mosaic;
    const std::optional<ModelColors> model =
        terms.model.source ? std::optional<ModelColors>(std::in_place, terms.model, mosaic) : std::nullopt;
    if (model && settings.balance == BalanceHistograms) mosaic.histograms = model->histograms();
    const size_t threads = terms.threads > 1 ? static_cast<size_t>(terms.threads) : 0;
    RasterStatusHelper status;
    status.FireStart(static_cast<int64_t>(images.size()), terms.showsProgress ? messageText(667) : "");
    NewCorrections draft;
    draft.rows->exchange([&](const CorrectionTable::TakeRow& take) {
        if (settings.balance != BalanceLocally) {
            for (const ImageColors& image : images) {
                take(rowOf(image, mosaic, settings, balancedLevels(catalog, image, mosaic, settings)));
                status.FireSteps();
            }
            return take(settingsRow(CorrectionRecord::parameters, mosaic, settings));
        }
        const auto pixels = pixelsIn(catalog);
        MosaicTarget target(mosaic, images.size(), settings);
        inOrder(
            images.size(), threads,
            [&](size_t i) {
                const auto found = pixels.find(images[i].id);
                if (found == pixels.end()) throw NotCorrected(692, images[i].id);
                const bool isMasked = terms.masked.empty() || std::ranges::binary_search(terms.masked, images[i].id);
                return measureImage(found->second, images[i], mosaic, target.grid(), settings,
                                    isMasked ? terms.mask : SourceBands());
            },
            [&](size_t i, ImageMeasures measured) {
                if (!model) target.add(measured);
                CorrectionRow row = rowOf(images[i], mosaic, settings, measured.preStretch);
                LocalSurface& local = measured.local;
                local.means.insert(local.means.end(), local.deviations.begin(), local.deviations.end());
                local.deviations.clear(), local.bands *= 2;
                row.planes = std::move(local);
                take(row);
                status.FireSteps();
            });
        if (model) target.add(model->measured(target.grid()));
        take(target.row());
    });
    if (!terms.isKept) return;

    MosaicStore store = MosaicStore::open(catalog.database().path());
    Transaction all(store.database());
    if (!store.colorCorrection()) store.createColorCorrection();
    CorrectionTable(store.colorCorrection().value()).takeOver(*draft.rows, isAdding);
    all.commit();
}

}  // namespace vexa
