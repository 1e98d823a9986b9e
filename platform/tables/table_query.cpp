// Finds the rows of a query. SQLite evaluates conditions on values, which are passed as parameters; shapes are compared
// here.
#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/path.h"
#include "platform/tables/clause.h"
#include "platform/tables/gpkg.h"
#include "platform/tables/gpkg_shape.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Gives the schema's own spelling of a name that came from a caller. Fields are tried before the
// id, and any other name fails, so text that isn't a column can't get into the SQL. The result
// refers into the schema.
const std::string& columnName(const TableSchema& schema, const std::string& name) {
    if (const int field = schema.find(name); field >= 0) return schema.fields[static_cast<size_t>(field)].name;
    if (!equalNoCase(name, schema.idName)) fail(E_NO_SUCH_FIELD, "There is no field " + name + ".");
    return schema.idName;
}

// Parses "NAME DESC, HEIGHT", with or without the words ORDER BY. Every name must be a field.
std::string orderSql(std::string_view order, const TableSchema& schema) {
    std::string sql;
    // Takes the next word off the front of the order. The result is empty at the end of the text
    // or when a comma comes next, which is how a missing direction shows.
    const auto word = [&] {
        while (!order.empty() && std::isspace(static_cast<unsigned char>(order[0]))) order.remove_prefix(1);
        size_t end = 0;
        // Without a closing mark, find gives npos, and npos + 1 wraps to 0. The word is then empty
        // while text remains, which the checks below turn into a failure.
        if (!order.empty() && (order[0] == '"' || order[0] == '['))
            end = std::min(order.size(), order.find(order[0] == '"' ? '"' : ']', 1) + 1);
        else
            while (end < order.size() && !std::isspace(static_cast<unsigned char>(order[end])) && order[end] != ',')
                ++end;
        std::string_view found = order.substr(0, end);
        order.remove_prefix(end);
        if (found.size() > 1 && (found[0] == '"' || found[0] == '[')) found = found.substr(1, found.size() - 2);
        return std::string(found);
    };
    // Both words must match, or reading starts again from the front: for "Order DESC" the second
    // word is DESC, so Order is then read as a field with its direction.
    const std::string_view whole = order;
    if (!equalNoCase(word(), "ORDER") || !equalNoCase(word(), "BY")) order = whole;  // a field may be called "Order"
    std::string name = word();
    if (name.empty() && !order.empty())
        fail(E_INVALID_CLAUSE, "The order can't be read at " + std::string(order) + ".");
    while (!name.empty()) {
        sql += (sql.empty() ? " ORDER BY " : ", ") + quotedName(columnName(schema, name));
        const std::string direction = word();
        if (equalNoCase(direction, "DESC")) sql += " DESC";
        else if (!direction.empty() && !equalNoCase(direction, "ASC"))
            fail(E_INVALID_CLAUSE, "The order can't be read at " + direction + ".");
        while (!order.empty() && std::isspace(static_cast<unsigned char>(order[0]))) order.remove_prefix(1);
        if (order.empty()) break;
        if (order[0] != ',') fail(E_INVALID_CLAUSE, "The order can't be read at " + std::string(order) + ".");
        order.remove_prefix(1);
        name = word();
        if (name.empty()) fail(E_INVALID_CLAUSE, "The order ends in a comma.");
    }
    return sql;
}

// Compares the points with those that polygonOf makes from the extent. The same rectangle drawn
// from another corner doesn't count, which merely costs the shortcut in fits.
bool isRectangle(const Shape& shape) {
    return shape.kind == ShapeKind::polygon && shape.points == polygonOf(extentOf(shape)).points;
}

// Tests whether a row's shape fits the query. The extent decides most cases, and is read without the shape.
class ShapeTest {
public:
    // Keeps references to the query and its area, so both must outlive the test. The box is made
    // from area_, which therefore has to be declared before it.
    explicit ShapeTest(const Query& query)
        : query_(query), area_(*query.area), box_(extentOf(area_)), rectangle_(isRectangle(area_)) {
        if (canExcludeByExtent() && (query.relation == Relation::intersects || query.relation == Relation::contains))
            preparedArea_.emplace(area_);
    }
    // Whether shapes that lie apart from the area can be excluded by their extent.
    bool canExcludeByExtent() const { return query_.matrix.empty() && query_.relation != Relation::disjoint; }

    // Goes from cheap tests to costly ones. A matrix or disjoint skips the extents, as a row far
    // from the area may be a result there, and extentsOnly then has no effect.
    bool fits(std::span<const uint8_t> packedShape) const {
        const Box2 box = packedExtent(packedShape);
        if (canExcludeByExtent()) {
            if (box.isEmpty() || !box.touches(box_)) return false;
            // A rectangle fills its own box, so a shape whose extent lies in that box surely meets
            // the area. With an area from 100 to 199, a row from 110 to 118 is accepted without
            // being unpacked.
            if (query_.extentsOnly || (rectangle_ && query_.relation == Relation::intersects && box_.holds(box)))
                return true;
        }
        const Shape shape = unpackShape(packedShape);
        if (!query_.matrix.empty()) return isRelated(area_, query_.matrix, shape);
        return preparedArea_ ? preparedArea_->isRelated(query_.relation, shape)
                             : isRelated(area_, query_.relation, shape);
    }
    // The search boxes for the spatial index. Each part of the area has its own, as the parts may be far apart.
    std::vector<Box2> boxes() const {
        constexpr size_t most = 8;
        // With extentsOnly, fits compares with the box of the whole area, so the index has to be
        // searched with that same box, or rows between the parts would be lost.
        if (query_.extentsOnly || area_.partCount() < 2 || area_.partCount() > most) return {box_};
        std::vector<Box2> boxes(area_.partCount());
        for (size_t i = 0; i < boxes.size(); ++i)
            for (const Coord p : area_.part(i))
                if (std::isfinite(p.x) && std::isfinite(p.y)) boxes[i].add(p);
        return boxes;
    }

private:
    const Query& query_;
    const Shape& area_;
    Box2 box_;
    bool rectangle_;
    std::optional<PreparedShape> preparedArea_;
};

}  // namespace

// Builds one statement, whose values must be added in the order of their question marks:
// condition, ids, boxes. A shape to be tested goes into column 0, and found gets the number of the
// first column that the caller asked for: 1 with an area, 0 without.
void Table::find(const Query& query, const std::string& columns,
                 const std::function<void(const Statement&, int)>& found) const {
    database().renew();
    const TableSchema& schema = *schema_;
    const std::string id = quotedName(schema.idName);
    std::optional<ShapeTest> test;
    if (query.area) {
        if (schema.shape == ShapeKind::none) fail(E_INVALIDARG, "The table " + name_ + " has no shapes to look for.");
        // An empty area finds no row, whatever the relation, even disjoint.
        if (query.area->isEmpty()) return;
        test.emplace(query);
    }
    std::vector<Value> values;
    Clause clause(query.where);
    const auto isDate = [&](size_t column) {
        const int field = schema.find(clause.columns()[column]);
        return field >= 0 && schema.fields[static_cast<size_t>(field)].type == FieldType::date;
    };
    clause.readDates(isDate);
    std::string sql = "SELECT " + (test ? quotedName(schema.shapeName) + ", " : "") + columns + " FROM " +
                      rowsOf(name_, schema) + " WHERE ";
    sql += clause.toSql(
        [&](size_t column) {
            const std::string& name = columnName(schema, clause.columns()[column]);
            // Brings the stored text to one form, so that comparing text compares times:
            // '2024-03-01' and '2024-03-01 00:00:00' both become '2024-03-01T00:00:00.000Z'.
            return isDate(column) ? "strftime('%Y-%m-%dT%H:%M:%fZ', " + quotedName(name) + ")"
                                  : quotedName(name);  // other programs write dates with different lengths
        },
        values);
    if (query.ids) {
        // The ids travel as one JSON parameter, so their number doesn't meet SQLite's limit on
        // parameters. An empty list finds nothing, unlike a query without a list.
        sql += " AND " + id + " IN (SELECT value FROM json_each(?))";
        values.push_back(idList(*query.ids));
    }
    // The index would drop rows apart from the area, so it is left out where those may be results.
    if (test && schema.hasSpatialIndex && test->canExcludeByExtent()) {
        const char* separator = " IN (";
        sql += " AND " + id;
        for (const Box2& box : test->boxes()) {
            // Two parts give two searches joined by UNION, with eight values. UNION drops the
            // second copy of an id that both boxes find.
            sql += separator + ("SELECT id FROM " + quotedName(indexName(name_, schema))) +
                   " WHERE maxx >= ? AND minx <= ? AND maxy >= ? AND miny <= ?";
            values.insert(values.end(), {box.xMin, box.xMax, box.yMin, box.yMax});
            separator = " UNION ";
        }
        sql += ")";
    }
    sql += orderSql(query.orderBy, schema);

    // The index keeps coordinates rounded outwards to 32 bits, so it can give rows that don't
    // quite touch; fits looks at the extent stored with the shape.
    for (Statement rows(*connection_, sql, values); rows.step();)
        if (!test || test->fits(rows.bytes(0))) found(rows, test ? 1 : 0);
}

std::vector<int64_t> Table::idsOf(const Query& query) const {
    std::vector<int64_t> ids;
    find(query, quotedName(schema_->idName),
         [&](const Statement& row, int first) { ids.push_back(row.integer(first)); });
    return ids;
}

// One vector is filled anew for each row, so the numbers that take receives hold only during the
// call. A field named twice gets two columns.
void Table::eachNumbers(const Query& query, const std::function<void(std::span<const double>)>& take) const {
    std::string columns;
    std::vector<double> numbers;
    for (const std::string& name : splitList(query.fields, ",")) {
        columns += (columns.empty() ? "" : ", ") + quotedName(columnName(*schema_, name));
        numbers.emplace_back();
    }
    find(query, columns, [&](const Statement& row, int first) {
        for (double& number : numbers) number = row.number(first++);
        take(numbers);
    });
}

int64_t Table::count(const Query& query) const {
    // Shapes are tested outside SQLite, so with an area count(*) would count too many. These
    // queries are counted by their ids.
    if (!query.where.empty() || query.ids || query.area) return static_cast<int64_t>(idsOf(query).size());
    database().renew();
    Statement all(*connection_, "SELECT count(*) FROM " + quotedName(name_));
    all.step();
    return all.integer(0);
}

Box2 Table::extent() const {
    const TableSchema& schema = *schema_;
    if (schema.shape == ShapeKind::none) return {};
    database().renew();
    const std::string table = quotedName(name_), index = quotedName(indexName(name_, schema)),
                      shape = quotedName(schema.shapeName);
    // The index has rounded coordinates. It gives the rows that may have the greatest extent, and their shapes give the
    // exact numbers.
    const auto outermost = [&](const char* side, const char* column, bool isMinimum) {
        const char* pick = isMinimum ? "min" : "max";
        std::string sql = std::string("SELECT ") + pick + "(" + side + "(" + shape + ")) FROM " + table;
        std::vector<Value> values;
        if (schema.hasSpatialIndex) {
            Statement rounded(*connection_, std::string("SELECT ") + pick + "(" + column + ") FROM " + index);
            rounded.step();
            if (isNull(rounded.value(0))) return std::nan("");
            // The index rounds by about one part in eight million, and the slack is one in a
            // million: about 5.7 for an edge of 5654321. The tiny addend keeps the slack above
            // zero when the edge is 0.
            const double edge = numberOf(rounded.value(0)), slack = std::fabs(edge) * 1e-6 + 1e-30;
            sql += " WHERE " + quotedName(schema.idName) + " IN (SELECT id FROM " + index + " WHERE " + column +
                   (isMinimum ? " <= ?)" : " >= ?)");
            values.emplace_back(std::in_place_type<double>, isMinimum ? edge + slack : edge - slack);
        }
        Statement exact(*connection_, sql, values);
        exact.step();
        return isNull(exact.value(0)) ? std::nan("") : numberOf(exact.value(0));
    };
    return {outermost("ST_MinX", "minx", true), outermost("ST_MinY", "miny", true), outermost("ST_MaxX", "maxx", false),
            outermost("ST_MaxY", "maxy", false)};
}

}  // namespace vexa
