/*
 * Turns the rows of a catalog into one survey of colors. surveyCatalog checks the table, lists the
 * ids and reads the rows through inOrder, handing each result to one SurveyOfColors, whose finish
 * gives the return value. Reads of rows and the progress steps share one mutex, while the work on
 * a row that has been read runs outside it. A missing raster or grouping field, too many images,
 * or a row that yields no record ends the survey with NotCorrected.
 */
#include "color/catalog_survey.h"

#include <vexa/mosaic.h>

#include "color/record_in.h"
#include "platform/core/date.h"
#include "platform/core/in_order.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"

#include <cmath>
#include <mutex>

namespace vexa {
namespace {

void checkCatalog(const TableSchema& schema, const std::string& grouping) {
    if (schema.findRaster() < 0) throw NotCorrected(message::noCatalogTable);
    if (!grouping.empty() && schema.find(grouping) < 0)
        throw NotCorrected("Field name is not found. Failed to do color correction based on grouping.");
}

// The chosen images first, then the others that are corrected already.
std::vector<int64_t> idsToSurvey(const Table& catalog, Query chosen,
                                 const std::unordered_set<int64_t>& correctedImages) {
    std::string images = catalog.schema().find("Category") >= 0 ? imagesInUse : "";
    if (!images.empty() && catalog.schema().find("Candidate") >= 0) images += " AND Candidate <> 0";
    // The parentheses hold the caller's clause together: with "A OR B" the filter must apply to
    // both sides, not to A alone.
    if (!images.empty()) chosen.where = chosen.where.empty() ? images : images + " AND (" + chosen.where + ")";
    std::vector<int64_t> ids = catalog.idsOf(chosen);
    if (correctedImages.empty()) return ids;
    const std::unordered_set<int64_t> known(ids.begin(), ids.end());
    // This query leaves out the caller's clause, so it also finds corrected images outside the
    // choice; known keeps an id from being listed twice.
    for (const int64_t id : catalog.idsOf({.where = images}))
        if (correctedImages.contains(id) && !known.contains(id)) ids.push_back(id);
    return ids;
}

void checkCount(size_t images, size_t most) {
    // With a limit of 200, 200 images pass and 201 are refused.
    if (most > 0 && images > most)
        throw NotCorrected("More than " + std::to_string(most) +
                           " images are matched from one to the next only where the setting MaxRastersColorMatching "
                           "allows it. Any number is matched at places on the ground: --method points.");
}

// What a survey takes from a row of the catalog.
struct SurveyedRow {
    std::optional<ItemRecord> record;
    double finestCell = 0;  // 0: unknown
    std::string group;
    double time = NAN;
};

// Not-a-number for an unknown date, and for one at midnight, which is a day without a time.
double timeOf(const std::string& date) {
    double days = 0;
    // A date of 43000.5 days is returned as it is, while 43000.0 equals its floor and gives
    // not-a-number.
    return readDate(date, days) && days > std::floor(days) ? days : NAN;
}

SurveyedRow surveyedRow(const Table& catalog, const Row& row, const std::string& grouping) {
    const auto valueOf = [&](const std::string& name) {
        const int field = name.empty() ? -1 : catalog.schema().find(name);
        // A missing field or an empty name gives an empty value, not an error, since checkCatalog
        // insists only on the raster field and the grouping.
        return field < 0 ? Value() : row.values.at(static_cast<size_t>(field));
    };
    SurveyedRow surveyed{recordIn(catalog, row), numberOf(valueOf("LowPS")), textOf(valueOf(grouping)),
                         timeOf(textOf(valueOf("AcquisitionDate")))};
    if (surveyed.record) surveyed.record->loadNewerStatistics();
    return surveyed;
}

}  // namespace

SurveyedColors surveyCatalog(const Table& catalog, const Query& chosen, const SurveyOptions& options) {
    checkCatalog(catalog.schema(), options.grouping);
    const std::vector<int64_t> ids = idsToSurvey(catalog, chosen, options.correctedImages);
    checkCount(ids.size(), options.maxImages);
    const auto isCorrected = [&](int64_t id) { return options.correctedImages.contains(id); };
    // Without a corrected image among the ids there is nothing to join, so joins stays false for
    // every image.
    const bool isAdding = std::ranges::any_of(ids, isCorrected);

    std::mutex reading;  // serialises reads, as a table may be used by one thread only
    const auto read = [&](size_t i) {
        std::unique_lock lock(reading);
        const std::optional<Row> row = catalog.get(ids[i]);
        // Statistics may have to be loaded from image files next; under the lock, the threads
        // would wait for each other.
        lock.unlock();
        return row ? surveyedRow(catalog, *row, options.grouping) : SurveyedRow();
    };
    SurveyOfColors survey(options.reference.isKnown() ? options.reference : catalog.schema().reference);
    RasterStatusHelper status;
    status.FireStart(static_cast<int64_t>(ids.size()),
                     options.showsProgress ? messageText(message::startingColorCorrection) : "");
    inOrder(ids.size(), options.threads, read, [&](size_t i, SurveyedRow row) {
        if (!row.record) throw NotCorrected(message::rasterNotMade, ids[i]);
        const bool joins = isAdding && !isCorrected(ids[i]);
        // putIntoGroup gets no id, so it has to follow the add of its own image directly.
        if (survey.add(ids[i], std::move(*row.record), row.finestCell, joins, row.time) && !row.group.empty())
            survey.putIntoGroup(row.group);
        const std::lock_guard lock(reading);  // the progress callback may read the table, too
        status.FireSteps();
    });
    return survey.finish();
}

}  // namespace vexa
