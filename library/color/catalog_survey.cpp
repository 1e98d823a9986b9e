#include "color/catalog_survey.h"

#include <vexa/mosaic.h>

#include "platform/core/in_order.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"

#include <mutex>

namespace vexa {

SurveyedColors surveyCatalog(const Table& catalog, Query chosen, const SurveyOptions& options) {
    const TableSchema& schema = catalog.schema();
    const int raster = schema.findRaster(), finest = schema.find("LowPS"),
              group = options.grouping.empty() ? -1 : schema.find(options.grouping);
    if (raster < 0) throw NotCorrected(message::noCatalogTable);
    if (group < 0 && !options.grouping.empty())
        throw NotCorrected("Field name is not found. Failed to do color correction based on grouping.");
    std::string images = schema.find("Category") >= 0 ? imagesInUse : "";
    if (!images.empty() && schema.find("Candidate") >= 0) images += " AND Candidate <> 0";
    if (!images.empty()) chosen.where = chosen.where.empty() ? images : images + " AND (" + chosen.where + ")";
    std::vector<int64_t> ids = catalog.idsOf(chosen);
    const auto isCorrected = [&](int64_t id) { return options.corrected.contains(id); };
    bool isAdding = false;
    if (!options.corrected.empty()) {
        std::unordered_set<int64_t> known(ids.begin(), ids.end());
        for (const int64_t id : catalog.idsOf({.where = images})) {
            isAdding = isAdding || isCorrected(id);
            if (isCorrected(id) && known.insert(id).second) ids.push_back(id);
        }
    }
    if (options.most > 0 && ids.size() > options.most)
        throw NotCorrected("More than " + std::to_string(options.most) +
                           " images are matched from one to the next only where the setting MaxRastersColorMatching "
                           "allows it. Any number is matched at places on the ground: --method points.");
    const std::string home = catalog.database().path();

    struct Image {
        Row row;
        std::optional<ItemRecord> record;
    };
    std::mutex reading;  // serialises reads, as a table may be used by one thread only
    const auto read = [&](size_t i) {
        Image image;
        {
            const std::lock_guard lock(reading);
            if (auto row = catalog.get(ids[i])) image.row = std::move(*row);
        }
        const auto* bytes =
            image.row.id ? std::get_if<Blob>(&image.row.values.at(static_cast<size_t>(raster))) : nullptr;
        if (!bytes) return image;
        image.record = ItemRecord::unpack(*bytes);
        image.record->findFrom(home);
        image.record->loadNewerStatistics();
        return image;
    };
    SurveyOfColors survey(options.reference.isKnown() ? options.reference : schema.reference);
    RasterStatusHelper status;
    status.FireStart(static_cast<int64_t>(ids.size()),
                     options.showsProgress ? messageText(message::startingColorCorrection) : "");
    inOrder(ids.size(), options.threads > 1 ? static_cast<size_t>(options.threads) : 0, read,
            [&](size_t i, Image image) {
                if (!image.record) throw NotCorrected(message::rasterNotMade, ids[i]);
                const auto valueAt = [&](int field) -> const Value& {
                    return image.row.values.at(static_cast<size_t>(field));
                };
                const bool counts =
                    survey.add(image.row.id, std::move(*image.record), finest < 0 ? 0 : numberOf(valueAt(finest)),
                               isAdding && !isCorrected(ids[i]));
                if (const std::string name = group < 0 || !counts ? "" : textOf(valueAt(group)); !name.empty())
                    survey.putIntoGroup(name);
                const std::lock_guard lock(reading);  // the progress callback may read the table, too
                status.FireSteps();
            });
    return survey.finish();
}

}  // namespace vexa
