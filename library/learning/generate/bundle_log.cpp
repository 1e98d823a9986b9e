/*
 * Keeps failed tiles under text ids, in one map per pass, and rebuilds their places from these
 * ids. A run must append a pass before it records failures, as record writes to the last one.
 * lastFailures feeds both toFill, which lists the tiles still to do, and join, which carries an
 * older log's failures over to the current grid.
 */
#include "learning/generate/bundle_log.h"

#include "platform/com/error.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <charconv>
#include <cstdio>

namespace vexa {
namespace {

// Row 16, column 3 gives "R0010C0003". The digits must be lower case, as placeOf splits at the
// first 'C': it would read "R000CC0003" as row 0, not 12.
std::string idOf(TilePlace bundle) {
    char text[32];
    std::snprintf(text, sizeof text, "R%04xC%04x", static_cast<unsigned>(bundle.row),
                  static_cast<unsigned>(bundle.column));
    return text;
}

// Some logs have separate entries for slices ("S0002R0010C0003"). Here a tile contains all slices, so the slice is
// ignored.
TilePlace placeOf(std::string_view id) {
    TilePlace place;
    if (id.starts_with('S') && id.find('R') != id.npos) id.remove_prefix(id.find('R'));
    const char* end = id.data() + id.size();
    const size_t middle = id.find('C');
    if (!id.starts_with('R') || middle == std::string::npos) fail(E_INVALIDARG);
    const auto row = std::from_chars(id.data() + 1, id.data() + middle, place.row, 16);
    const auto column = std::from_chars(id.data() + middle + 1, end, place.column, 16);
    // from_chars stops at the first foreign character without an error and accepts a minus sign,
    // hence the checks of both ends and signs.
    if (row.ptr != id.data() + middle || column.ptr != end || row.ec != std::errc() || column.ec != std::errc() ||
        place.row < 0 || place.column < 0)
        fail(E_INVALIDARG);
    return place;
}

}  // namespace

void BundleLog::record(TilePlace bundle, HRESULT status, const std::string& message) {
    // Keeps the message's first line. If the tile is already in this pass, its first entry stays,
    // as emplace doesn't overwrite.
    passes.back().emplace(idOf(bundle), Entry{status, message.substr(0, message.find_first_of("\r\n"))});
}

BundleLog::Pass BundleLog::lastFailures() const {
    const auto last = std::find_if(passes.rbegin(), passes.rend(), [](const Pass& pass) { return !pass.empty(); });
    return last == passes.rend() ? Pass() : *last;
}

std::vector<TilePlace> BundleLog::toFill() const {
    std::vector<TilePlace> places;
    for (const auto& [id, entry] : lastFailures()) places.push_back(placeOf(id));
    // Ids that differ only in their slice give equal places, which unique removes only if they are
    // neighbours.
    std::ranges::sort(places, {}, rowAfterRow);
    places.erase(std::unique(places.begin(), places.end()), places.end());
    return places;
}

void BundleLog::join(const BundleLog& older, std::span<const TilePlace> tried) {
    if (passes.empty()) passes.emplace_back();
    // Must be read before the loop, as record fills this pass. If the pass was empty, the older
    // log alone decides about clears; otherwise both logs must have it set.
    const bool isAlone = passes.back().empty();
    for (const auto& [id, entry] : older.lastFailures())
        for (const TilePlace& at : TileGrid::placesIn(tiles.window(older.tiles.extentOf(placeOf(id)))))
            if (!std::ranges::binary_search(tried, rowAfterRow(at), {}, rowAfterRow)) {
                record(at, entry.status, entry.message);
                clears = older.clears && (clears || isAlone);
            }
}

Json BundleLog::toJson() const {
    Json errors = Json::array();
    for (size_t pass = 0; pass < passes.size(); ++pass)
        for (const auto& [id, entry] : passes[pass])
            errors.push_back({{"id", id},
                              {"pass", pass},
                              {"status", entry.status},
                              {"message", entry.message},
                              {"retried", pass + 1 < passes.size()}});
    return {{"ulx", tiles.cells.left},
            {"uly", tiles.cells.top},
            {"dx", tiles.cells.cellWidth},
            {"dy", tiles.cells.cellHeight},
            {"bx", tiles.width},
            {"by", tiles.height},
            {"errors", errors},
            {"NOFILL", clears ? 0 : 1},
            {"type", "BundleLog"}};
}

BundleLog BundleLog::fromJson(const Json& json) {
    constexpr char broken[] = "The log of failed bundles is damaged.";
    constexpr size_t mostPasses = 10000;
    try {
        BundleLog log;
        log.tiles.cells.left = json.value("ulx", 0.0);
        log.tiles.cells.top = json.value("uly", 0.0);
        log.tiles.cells.cellWidth = json.value("dx", 0.0);
        log.tiles.cells.cellHeight = json.at("dy").get<double>();
        log.tiles.width = json.value("bx", 0);
        log.tiles.height = json.at("by").get<int32_t>();
        log.clears = json.value("NOFILL", 1) == 0;  // older logs don't tell
        // A missing "dx" or "bx" became 0 above and is refused here. The negated comparison also
        // refuses NaN.
        if (!(log.tiles.cells.cellWidth > 0 && log.tiles.cells.cellHeight > 0) || log.tiles.width < 1 ||
            log.tiles.height < 1)
            fail(E_INVALIDARG, broken);
        log.passes.resize(1);
        for (const Json& error : json.at("errors")) {
            const auto pass = error.at("pass").get<int64_t>();
            const auto id = error.at("id").get<std::string>();
            // Called only for its check, so that a bad id fails here and not later in toFill.
            placeOf(id);
            if (pass < 0 || pass >= static_cast<int64_t>(mostPasses)) fail(E_INVALIDARG, broken);
            // Entries may come in any order, so the list never shrinks. If the first entry has
            // pass 2, passes 0 and 1 exist but are empty.
            log.passes.resize(std::max(log.passes.size(), static_cast<size_t>(pass) + 1));
            log.passes[static_cast<size_t>(pass)].emplace(
                id, Entry{error.value("status", E_FAIL), error.value("message", std::string())});
        }
        return log;
    } catch (const nlohmann::json::exception&) {
        fail(E_INVALIDARG, broken);
    }
}

}  // namespace vexa
