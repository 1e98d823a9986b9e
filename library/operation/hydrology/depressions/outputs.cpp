/*
 * Merges partial properties of a depression, works out where its tables go, and writes them into
 * GeoPackages. A TablePlace splits an argument into file and table; check and tryOut test these
 * places without creating a table, and write does the work through writeAll. Both tables identify
 * a depression by its index in the list. If writing fails, the uncommitted transactions, dropTable
 * and removeIfEmpty work together to take back what was done.
 */
#include "operation/hydrology/depressions/outputs.h"

#include "platform/com/text.h"
#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/tables/remove_database.h"
#include "platform/tables/table.h"

#include <vexa/data_elements.h>
#include <vexa/operation.h>

#include <algorithm>

namespace vexa {

// An empty depression takes over the part whole, since its own zeros aren't real heights and would
// distort the minimum and maximum. Otherwise the connection, the distances except `toRoad`, the
// cell size and `counts` stay as they are.
void Depression::add(const Depression& part) {
    if (count == 0) {
        *this = part;
        return;
    }
    count += part.count;
    sum += part.sum;
    const auto place = [](const fmm::Position& p) { return std::pair(p.row, p.column); };
    // Equal minima are settled by row, then column, so the lowest cell doesn't depend on the order
    // in which parts are added.
    if (part.minHeight < minHeight || (part.minHeight == minHeight && place(part.lowestCell) < place(lowestCell))) {
        minHeight = part.minHeight;
        lowestCell = part.lowestCell;
    }
    maxHeight = std::max(maxHeight, part.maxHeight);
    rim = std::min(rim, part.rim);
    toRoad = std::min(toRoad, part.toRoad);
    // The far sides must be taken before `column` and `row` change, as they derive from them.
    // Columns 2 to 5 joined with 0 to 2 give right 5, column 0 and width 5.
    const int32_t right = std::max(box.endColumn(), part.box.endColumn()),
                  bottom = std::max(box.endRow(), part.box.endRow());
    box.column = std::min(box.column, part.box.column);
    box.row = std::min(box.row, part.box.row);
    box.width = right - box.column;
    box.height = bottom - box.row;
}

namespace {

// An empty path passes, as that table isn't wanted. A GeoPackage passes unless it already holds a
// table of this name; other paths are refused.
void checkPlace(const TablePlace& place) {
    if (place.path.empty()) return;
    if (lowerCase(place.path).ends_with(".gpkg")) {
        // Another run may be just making the file.
        if (!Database::isOne(place.path) || !Database::open(place.path, Database::read).has(place.table)) return;
        fail(E_OUTPUT_RASTER,
             place.path + " has a table \"" + place.table + "\" already. Delete it, or choose another name.");
    }
    fail(E_OUTPUT_RASTER, "\"" + std::string(place.argument) + "\" is a table of a GeoPackage (.gpkg).");
}

template<class Fill> void writeTable(Database& base, const std::string& name, const TableSchema& schema, Fill&& fill) {
    Transaction all(base);
    Table table = base.createTable(name, schema);
    fill(table);
    all.commit();
}

// Deletes the file unless other runs have added tables to it.
void removeIfEmpty(const std::string& path) {
    if (!fileExists(path)) return;
    if (Database::isOne(path) && !Database::open(path, Database::read).tables().empty()) return;
    removeDatabase(path);
}

}  // namespace

TablePlace::TablePlace(const Variant& givenPlace, const char* usual) : table(usual), argument(usual) {
    if (givenPlace.empty()) return;
    if (const auto element = givenPlace.object<IDataElement>()) {
        Bstr found;
        vexa::check(element->get_CatalogPath(found.out()));
        path = found.str();
    } else {
        path = givenPlace.text();
    }
    constexpr std::string_view base = ".gpkg";
    // The lower-case copy just finds the position, so the path keeps its case. In
    // "found.gpkg/pits", `end` is 5: the table starts at 11, and the path is cut to 10 characters.
    // Without the slash, the usual table name stays.
    const size_t end = lowerCase(path).rfind(".gpkg/");
    if (end == std::string::npos) return;
    table = path.substr(end + base.size() + 1);
    path.resize(end + base.size());
}

void DepressionTables::check() const {
    checkPlace(depressions);
    checkPlace(connectionPoints);
}

void DepressionTables::tryOut() const {
    check();  // an earlier run may have created the tables already
    for (const std::string& path : {depressions.path, connectionPoints.path}) {
        if (path.empty()) continue;
        // Tests whether the folder can be written with a temporary file, because a new file with the real name could
        // disturb other runs.
        std::optional<Draft> beside;
        // `beside` is declared before the database and thus destroyed after it, so the draft
        // folder outlasts the file opened in it.
        if (!fileExists(path)) beside.emplace(Draft::folderFor(path));
        const Database base =
            Database::open(beside ? joinPath(beside->path(), splitPath(path).name) : path, Database::create);
        const Transaction nothing(base);
    }
}

void DepressionTables::write(const std::vector<Depression>& found, const SourceShape& shape, bool roads) const {
    // This must be known before writeAll creates the files, because a file that existed earlier
    // must survive a failure.
    const bool isNew = !fileExists(depressions.path),
               hasNewPoints = !connectionPoints.path.empty() && !fileExists(connectionPoints.path);
    try {
        writeAll(found, shape, roads);
    } catch (...) {
        if (hasNewPoints) removeIfEmpty(connectionPoints.path);
        if (isNew) removeIfEmpty(depressions.path);
        throw;
    }
}

void DepressionTables::writeAll(const std::vector<Depression>& depressionList, const SourceShape& shape,
                                bool roads) const {
    TableSchema schema;
    // The order must match `row.values` below. RoadDist comes last, so that pop_back can drop its
    // value when there are no roads.
    for (const char* name : {"Value", "Count", "Min", "Max", "Range", "Mean", "Sum", "Area", "Volume", "DistConn",
                             "DeprDist", "ClDeprId", "RoadDist"}) {
        const std::string_view called = name;
        if (called != "RoadDist" || roads)
            schema.fields.push_back(
                {name, called == "Value" || called == "ClDeprId" ? FieldType::integer : FieldType::real});
    }
    Database base = Database::ofThread(depressions.path, Database::create);  // both tables may be in the same file
    Transaction transaction(base);
    writeTable(base, depressions.table, schema, [&](Table& table) {
        for (size_t i = 0; i < depressionList.size(); ++i) {
            const Depression& depression = depressionList[i];
            // Depressions that were filtered out are skipped but still use up an index, so `Value`
            // can have gaps and still matches `DEP_ID`.
            if (!depression.counts) continue;
            const auto count = static_cast<double>(depression.count);
            const bool hasRim = depression.rim != Depression::unknownDistance;
            // The level is at least the greatest height, so no cell adds a negative volume.
            // Heights 1, 2 and 3 with rim 4 and cell area 1 give a range of 3 and a volume of 4 *
            // 3 - 6 = 6.
            const double level = std::max(depression.rim, depression.maxHeight), area = depression.cellArea();
            Row row;
            row.values = {static_cast<int64_t>(i),
                          count,
                          depression.minHeight,
                          depression.maxHeight,
                          hasRim ? level - depression.minHeight : Depression::unknownDistance,
                          depression.sum / count,
                          depression.sum,
                          count * area,
                          hasRim ? (level * count - depression.sum) * area : Depression::unknownDistance,
                          depression.toConnection,
                          depression.toOther,
                          static_cast<int64_t>(depression.nearestOther),
                          depression.toRoad};
            if (!roads) row.values.pop_back();
            table.insert(row);
        }
    });
    if (connectionPoints.path.empty()) return transaction.commit();
    TableSchema points;
    points.shape = ShapeKind::point;
    points.reference = shape.reference;
    points.fields = {{"DEP_ID", FieldType::integer},
                     {"POINT_TYPE", FieldType::integer},
                     {"POINT_ELEV", FieldType::real},
                     {"DIST_EDGE", FieldType::real},
                     {"DIST_POINT", FieldType::real}};
    Database pointDatabase = Database::ofThread(connectionPoints.path, Database::create);
    writeTable(pointDatabase, connectionPoints.table, points, [&](Table& table) {
        for (size_t i = 0; i < depressionList.size(); ++i) {
            const Depression& depression = depressionList[i];
            if (!depression.counts) continue;
            const auto add = [&](const fmm::Position& place, int64_t type, double height, double toEdge) {
                Row row;
                row.values = {static_cast<int64_t>(i), type, height, toEdge, depression.betweenPoints};
                row.shape = {ShapeKind::point, {shape.grid.centreOf(place.column, place.row)}, {}, {}};
                table.insert(row);
            };
            add(depression.lowestCell, 0, depression.minHeight, depression.toEdge);
            add(depression.connection, 1, depression.connectionHeight, depression.toConnection);
        }
    });
    // The points may be in another file, where they are committed by now, so they are dropped by
    // hand if the depressions can't be committed.
    try {
        transaction.commit();
    } catch (...) {
        pointDatabase.dropTable(connectionPoints.table);
        throw;
    }
}

}  // namespace vexa
