/*
 * Turns a raster's attribute table, or its cell values where an integer raster has no table, into
 * a map from cell value to source id, and derives the filter, histogram, no-data value and pixel
 * type of results. readSourceIds is the centre. An empty optional from it means that cell values
 * are the ids themselves, while an empty map means that no row was selected, and the functions
 * that take ids keep these two cases apart. keepChosenBy builds a filter once, and readChosen then
 * applies it to every plane it reads.
 */
#include "operation/distance/source_table.h"

#include "dataset/pixel_table/cell_clause.h"
#include "platform/com/text.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/tables/clause.h"
#include "platform/tables/objects.h"
#include "raster/value_table.h"

#include <algorithm>
#include <cmath>
#include <ranges>

namespace vexa {

std::string nameOf(const Variant& field) {
    const auto object = field.object<IField>();
    if (!object) return field.text();
    Bstr name;
    check(object->get_Name(name.out()));
    return name.str();
}

std::optional<Table> attributeTable(const OperationInput& input) {
    return input.file ? openValueTable(input.file, input.band) : std::nullopt;
}

size_t fieldOf(const Table& table, const OperationInput& input, const Variant& field) {
    const std::string name = nameOf(field);
    const int place = table.schema().find(name);
    if (place < 0) fail(E_INVALIDARG, "The attribute table of \"" + input.name + "\" has no field \"" + name + "\".");
    return static_cast<size_t>(place);
}

namespace {

// A filter object is translated against the schema. Anything else is taken as the text of a where
// clause, and an empty variant as a clause without text.
Query queryIn(const Variant& filter, const TableSchema& schema) {
    if (const auto object = filter.object<IQueryFilter>()) return queryOf(object.get(), schema);
    return {.where = filter.empty() ? "" : filter.text()};
}

// The condition of a filter that only compares values, for a raster without an attribute table. It is checked for each
// cell: measured rasters have more different values than a table may hold.
std::optional<std::string> conditionOnValues(const OperationInput& input, const Variant& queryFilter) {
    // A raster with its own table is filtered through its rows, which may have more fields than
    // the value. The empty result sends keepChosenBy to readSourceIds.
    if (input.file && hasValueTable(*input.file, input.band)) return std::nullopt;
    // The two columns of a value table without rows are enough to check a clause, so no cell has
    // to be counted.
    const Table noRows = tableInMemory({{"Value", std::vector<int64_t>()}, {"Count", std::vector<int64_t>()}});
    const Query query = queryIn(queryFilter, noRows.schema());
    noRows.idsOf(query);  // raises an error if the condition can't be evaluated
    const Clause clause(query.where);
    // A cell's value can answer neither a list of row ids nor a question about Count. "Value > 3"
    // passes here, but "Value > 3 AND Count > 10" needs the real counts and gives an empty result.
    const bool isOnValues = !query.ids && std::ranges::all_of(clause.columns(), [](const std::string& column) {
        return equalNoCase(column, "Value");
    });
    return isOnValues ? std::optional(query.where) : std::nullopt;
}

}  // namespace

std::optional<SourceIds> readSourceIds(const OperationInput& source, const Variant& valueField,
                                       const Variant& queryFilter) {
    const std::string key = "Value", field = valueField.empty() ? key : nameOf(valueField);
    // Ids from the field "Value" equal the cell values, so without a filter no table is opened.
    if (queryFilter.empty() && equalNoCase(field, key)) return std::nullopt;
    std::optional<Table> table = attributeTable(source);
    // Only integer values are counted into rows. A floating-point raster without a table runs into
    // the error below.
    if (!table && isInteger(source.info().type)) table = tableInMemory(countValues({source.source, source.band, 1}));
    if (!table) fail(E_INVALIDARG, "\"" + source.name + "\" has no attribute table.");
    // With a filter alone, both indices name the same column and the map sends each selected value
    // to itself: values 2 and 5 give 2 to 2 and 5 to 5.
    const size_t values = fieldOf(*table, source, Variant(key)), numbers = fieldOf(*table, source, Variant(field));
    Query query = queryIn(queryFilter, table->schema());
    // Rows are indexed by position in the schema below, so a list of fields that came with a
    // filter object must not decide which columns are read.
    query.fields.clear();
    SourceIds ids;
    Cursor rows = table->search(query);
    bool hasRows = false;
    // Rows whose value or id isn't a number are skipped but still set hasRows, which the check
    // below relies on. Fractions are cut off, so an id of 7.9 is stored as 7, and of several rows
    // with one value the last one read counts.
    for (Row row; rows.readNext(row); hasRows = true)
        if (isNumber(row.values[values]) && isNumber(row.values[numbers]))
            ids[static_cast<int64_t>(numberOf(row.values[values]))] =
                static_cast<int64_t>(numberOf(row.values[numbers]));
    if (hasRows && ids.empty())  // otherwise all sources would get the id 0
        fail(E_INVALIDARG, "The field \"" + field + "\" of \"" + source.name + "\" has no numbers.");
    return ids;
}

// Any table is read here, on the calling thread. The function that is returned holds only the
// selected values or the prepared clause.
std::function<void(const Plane&)> keepChosenBy(const OperationInput& input, const Variant& queryFilter) {
    if (queryFilter.empty()) return {};
    const auto keepEach = [](auto isChosen) {
        return [isChosen = std::move(isChosen)](const Plane& plane) {
            const PlaneView<double> cells = plane.as<double>();
            // The search goes on behind cell i, so clearing its bit doesn't disturb the loop.
            for (size_t i = cells.mask.nextValid(0); i < cells.size(); i = cells.mask.nextValid(i + 1))
                if (!isChosen(cells.pixels[i])) cells.mask.clear(i);
        };
    };
    const std::optional<std::string> condition = conditionOnValues(input, queryFilter);
    if (!condition)
        return keepEach([values = *readSourceIds(input, {}, queryFilter)](double value) {
            return values.contains(static_cast<int64_t>(value));
        });
    Clause clause(*condition);
    CellClause ofNumbers(clause, std::vector<int32_t>(clause.columns().size(), 1), {});
    // Whole numbers have whole quotients, and texts without a point.
    if (isInteger(input.info().type) && (ofNumbers.isSlow() || condition->find('/') != std::string::npos))
        return keepEach([clause = std::move(clause)](double value) {
            // Every column of this clause is "Value", so the index of the column doesn't matter.
            // As a whole number, 7 / 2 is 3, and "Value / 2 = 3" selects both 6 and 7.
            return clause.holds([&](size_t) { return Value(static_cast<int64_t>(value)); });
        });
    return [ofNumbers = std::move(ofNumbers)](const Plane& plane) {
        // Each call has its own marks, so calls on different planes don't meet. A mark that unmark
        // takes away clears the cell's mask bit, which changes nothing for cells that were invalid
        // before.
        std::vector<uint8_t> marks(plane.size(), 1);
        ofNumbers.unmark({0, 0, plane.width, plane.height}, 1, {&plane, 1}, marks.data());
        for (size_t i = 0; i < marks.size(); ++i)
            if (!marks[i]) plane.mask.clear(i);
    };
}

void readChosen(const Operation& operation, const OperationInput& input,
                const std::function<void(const Plane&)>& keepChosen, const Box& box, const Plane& target) {
    // The target has to be of type PT_F64, since the filter views its pixels as doubles.
    operation.readCells(input, box, target);
    if (keepChosen) keepChosen(target);
}

std::optional<IntegerBins> binsLike(const OperationInput& values, const std::optional<SourceIds>& ids) {
    if (!ids) return binsLike(values);
    // The least and greatest of an empty map are undefined, so it gets bins of its own. Otherwise
    // the bins span the ids, not the cell values: ids 10 and 40 give bins from 10 to 40.
    if (ids->empty()) return IntegerBins();
    const auto [least, greatest] = std::ranges::minmax(std::views::values(*ids));
    return binsBetween(static_cast<double>(least), static_cast<double>(greatest));
}

OperationOutput ofSources(const OperationInput& values, const std::optional<SourceIds>& ids, rstPixelType type,
                          int32_t bands) {
    const std::optional<double>& theirs = values.info().noData;
    // Used if the input has no no-data value or the type can't hold it: the minimum of a signed
    // type, the maximum of an unsigned one. An input's -9999 doesn't fit into unsigned 8 bits, so
    // 255 takes its place.
    const double own = rangeOf(type).minimum < 0 ? rangeOf(type).minimum : rangeOf(type).maximum;
    return {.type = type,
            .noData = theirs && rangeOf(type).holds(*theirs) ? *theirs : own,
            .noDataMayGo = true,
            .bands = bands,
            .histogram = binsLike(values, ids),
            .like = ids || bands > 1 ? nullptr : &values};
}

rstPixelType typeOf(const SourceIds& ids, rstPixelType type) {
    // Ids are integers, so a floating-point type starts over at 32 bits. The type is carried from
    // id to id and ends up fit for all of them; an empty map returns the starting type.
    if (!isInteger(type)) type = PT_S32;
    for (const auto& [value, id] : ids) type = typeHolding(type, static_cast<double>(id));
    return type;
}

namespace {

bool fitInto32Bits(const OperationInput& values) {
    bool fit = true;
    const auto look = [&](const CellWindow&, std::span<const Plane> bands) {
        visitPlane(bands[0], [&](const auto& cells) {
            cells.forEachValid([&](const auto& cell) {
                // Results store truncated numbers, so the truncated number is what has to fit:
                // 2147483647.9 does, 2147483648 doesn't. Not-a-number is let through, while
                // infinity counts as too large.
                const double number = std::trunc(static_cast<double>(cell));
                fit &= std::isnan(number) || rangeOf(PT_S32).holds(number);
            });
        });
        return fit;
    };
    readTiles(*values.source, 1024, 1024, look, {.firstBand = values.band, .count = 1});
    return fit;
}

}  // namespace

rstPixelType typeForNumbers(const OperationInput& values, const std::optional<SourceIds>& ids, bool atLeast32) {
    const rstPixelType own = values.info().type, type = ids ? typeOf(*ids, own) : own;
    if (isInteger(type) && !atLeast32) return type;
    // The cheapest answer comes first: the ids if there are some, then the input's type alone, and
    // only if that leaves the question open a scan of all cells. An id of 3000000000 leads to
    // PT_F64.
    const bool fit = ids ? typeOf(*ids, PT_S32) == PT_S32 : typeHolding(PT_S32, own) == PT_S32 || fitInto32Bits(values);
    return fit ? PT_S32 : PT_F64;
}

}  // namespace vexa
