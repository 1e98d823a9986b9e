/*
 * Reads and writes rows of SQLite tables through generated SQL. A search notes the ids of the
 * selected rows and reads the first rows in the same pass; the cursor then fetches later ones by
 * id in growing blocks, and anew once the connection's change counter has moved. For writing,
 * values are converted to the types of their fields or refused, then bound to parameters.
 * Selecting, inserting and reading share one column order, the id, then the fields, then the
 * shape, so these functions must change together.
 */
#include "platform/tables/table.h"

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/com/numbers.h"
#include "platform/core/path.h"
#include "platform/core/usable_memory.h"
#include "platform/tables/gpkg.h"
#include "platform/tables/gpkg_shape.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace vexa {
namespace {

// The columns to select, in their order, with NULL for unwanted ones.
std::string columnList(const TableSchema& schema, const std::vector<int>& unwanted = {},
                       const std::string& table = {}) {
    // An unwanted column becomes NULL instead of being dropped, so that `readRow` finds the others
    // by counting. With fields NAME and HEIGHT, a shape and `unwanted` {0, -1}, the columns are
    // the id, NULL, HEIGHT, NULL.
    const auto column = [&](int place, const std::string& name) {
        const bool wanted = std::find(unwanted.begin(), unwanted.end(), place) == unwanted.end();
        return wanted ? ", " + table + quotedName(name) : ", NULL";
    };
    std::string sql = table + quotedName(schema.idName);
    for (size_t i = 0; i < schema.fields.size(); ++i) sql += column(static_cast<int>(i), schema.fields[i].name);
    if (schema.shape != ShapeKind::none) sql += column(-1, schema.shapeName);
    return sql;
}

std::string insertSql(const std::string& table, const TableSchema& schema, const std::vector<bool>& isLeftOut = {}) {
    std::string columns = quotedName(schema.idName), places = "?";
    const auto add = [&](const std::string& name) { columns += ", " + quotedName(name), places += ", ?"; };
    for (size_t i = 0; i < schema.fields.size(); ++i)
        if (isLeftOut.empty() || !isLeftOut[i]) add(schema.fields[i].name);
    if (schema.shape != ShapeKind::none) add(schema.shapeName);
    return "INSERT INTO " + quotedName(table) + " (" + columns + ") VALUES (" + places + ")";
}

// Gives the places that `columnList` blanks, with -1 for the shape. An empty list or an asterisk
// blanks nothing, and unknown names have no effect here.
std::vector<int> unwantedPlaces(const TableSchema& schema, std::string_view wanted) {
    const std::vector<std::string> names = splitList(wanted, ",");
    std::vector<int> places;
    if (names.empty() || wanted.find('*') != std::string_view::npos) return places;
    const auto isWanted = [&](const std::string& field) {
        return std::ranges::any_of(names, [&](const std::string& name) { return equalNoCase(name, field); });
    };
    for (size_t i = 0; i < schema.fields.size(); ++i)
        if (!isWanted(schema.fields[i].name)) places.push_back(static_cast<int>(i));
    if (schema.shape != ShapeKind::none && !isWanted(schema.shapeName)) places.push_back(-1);
    return places;
}

void readRow(const Statement& statement, int column, const TableSchema& schema, Row& row) {
    row.id = statement.integer(column);
    row.values.resize(schema.fields.size());
    for (Value& value : row.values) value = statement.value(++column);
    row.shape = schema.shape != ShapeKind::none ? unpackShape(statement.bytes(++column)) : Shape{};
}

// An entry has an 8-byte id and four 4-byte floats, 24 bytes: 4,194,304 of them take 100.7 MB.
constexpr size_t mostHeld = 4 << 20;  // number of extents; they take about 100 MB
constexpr size_t mostAhead = 1024, mostAheadBytes = 4 << 20;
constexpr int64_t gone = std::numeric_limits<int64_t>::min();  // marks a row that no longer exists

size_t sizeOf(const Row& row) {
    size_t bytes = row.shape.points.size() * sizeof(Coord);
    for (const Value& value : row.values) {
        if (const auto* text = std::get_if<std::string>(&value)) bytes += text->size();
        else if (const auto* blob = std::get_if<Blob>(&value)) bytes += blob->size();
    }
    return bytes;
}

[[noreturn]] void refuse(const Value& value, const Field& field) {
    fail(E_INVALIDARG, "The field " + field.name + " can't hold " +
                           (value.index() == 4 ? "bytes" : "\"" + textOf(value) + "\"") + ".");
}

// Text is tried as an integer first, so that long ones keep all digits, which a double can't hold
// beyond 2^53. Other numbers are rounded, halves away from zero: "2.5" gives 3 and -2.5 gives -3.
// A null would be refused here, so the caller handles it before.
Value wholeNumber(const Value& value, const Field& field) {
    int64_t integer = 0;
    double real = 0;
    if (const auto* given = std::get_if<int64_t>(&value)) integer = *given;
    else if (const auto* text = std::get_if<std::string>(&value); text && readInteger(*text, integer)) {
    } else if ((text && readNumber(*text, real)) || (value.index() == 2 && (real = std::get<double>(value), true))) {
        // `llround` has no defined result beyond 64 bits, whose limit is about 9.22e18. The
        // negated comparison also refuses not-a-number, for which `<` is false.
        if (!(std::fabs(real) < 9.2e18)) refuse(value, field);
        integer = std::llround(real);
    } else refuse(value, field);
    const auto within = [&](auto type) {
        return integer >= std::numeric_limits<decltype(type)>::min() &&
               integer <= std::numeric_limits<decltype(type)>::max();
    };
    // The range is checked after rounding: for a small integer, 32767.4 becomes 32767 and passes,
    // while 32767.5 becomes 32768 and is refused.
    if ((field.type == FieldType::smallInteger && !within(int16_t{})) ||
        (field.type == FieldType::integer && !within(int32_t{})))
        refuse(value, field);
    return integer;
}

// Converts a value to the type of the field.
Value convertedTo(const Value& value, const Field& field) {
    if (isNull(value)) {
        if (!field.nullable) fail(E_INVALIDARG, "The field " + field.name + " needs a value.");
        return {};
    }
    double number;
    switch (field.type) {
        case FieldType::smallInteger:
        case FieldType::integer:
        case FieldType::bigInteger: return wholeNumber(value, field);
        case FieldType::single:
        case FieldType::real:
            if (isNumber(value)) return numberOf(value);
            if (value.index() != 3 || !readNumber(std::get<std::string>(value), number)) refuse(value, field);
            return number;
        case FieldType::date:
            // Texts are turned into a number too and written out again, so dates are stored in one
            // form whichever way they came. Whole days keep the first ten characters, the length
            // of YYYY-MM-DD.
            if (isNumber(value)) number = numberOf(value);
            else if (value.index() != 3 || !readDate(std::get<std::string>(value), number)) refuse(value, field);
            return dateText(number).substr(0, field.wholeDays ? 10 : std::string::npos);
        case FieldType::blob:
        case FieldType::raster:
            if (value.index() != 4) refuse(value, field);
            return value;
        default:
            if (value.index() == 4) refuse(value, field);
            return value.index() == 2 ? Value(numberText(std::get<double>(value))) : Value(textOf(value));
    }
}

}  // namespace

int TableSchema::find(std::string_view name) const {
    for (size_t i = 0; i < fields.size(); ++i)
        if (equalNoCase(fields[i].name, name)) return static_cast<int>(i);
    return -1;
}

int TableSchema::findRaster() const {
    const auto found = std::ranges::find(fields, FieldType::raster, &Field::type);
    return found == fields.end() ? -1 : static_cast<int>(found - fields.begin());
}

struct Table::Sql {
    std::string index, insert, thisRow;
};

bool Table::isCurrent() const { return layout_ == connection_->layouts; }

// Makes new objects instead of changing the old ones: a cursor shares the schema that its SQL was
// built from, and must go on reading with it after a field is added.
void Table::refresh() {
    schema_ = readSchema(*connection_, name_);
    layout_ = connection_->layouts;
    sql_ = std::make_shared<Sql>(Sql{indexName(name_, *schema_), insertSql(name_, *schema_),
                                     " FROM " + quotedName(name_) + " WHERE " + quotedName(schema_->idName) + " = ?"});
}

void Table::checkWritable() const {
    if (schema_->isNumbered) fail(STG_E_ACCESSDENIED, "The rows of " + name_ + " have no key: they can only be read.");
}

Cursor Table::search(const Query& query) const {
    // Sorting ids takes less memory than sorting rows.
    if (!query.orderBy.empty()) return rows(idsOf(query), query.fields);
    Cursor cursor = rows({}, query.fields);
    size_t bytes = 0;
    find(query, columnList(*schema_, cursor.unread_), [&](const Statement& row, int first) {
        cursor.ids_.push_back(row.integer(first));
        // Past either limit just the ids are collected. Both counts only grow, so the buffer holds
        // the first rows without a gap, as `readNext` needs to match it with `ids_`.
        if (cursor.aheadCount_ >= mostAhead || bytes >= mostAheadBytes) return;
        readRow(row, first, *schema_, cursor.aheadRows_.emplace_back());
        bytes += sizeOf(cursor.aheadRows_.back());
        ++cursor.aheadCount_;
    });
    // Without this the first `readNext` could take the buffered rows for outdated and read them
    // again.
    cursor.changes_ = connection_->changes();
    return cursor;
}

Cursor Table::rows(std::vector<int64_t> ids, std::string_view fields) const {
    database().renew();
    Cursor cursor;
    cursor.unread_ = unwantedPlaces(*schema_, fields);
    cursor.connection_ = connection_;
    // SQLite doesn't reorder the tables of a CROSS JOIN, so the list is the outer loop and rows
    // come in its order, on which `readAhead` relies. Ids without a row give no result.
    cursor.sql_ = "SELECT " + columnList(*schema_, cursor.unread_, "t.") + " FROM json_each(?) AS wanted CROSS JOIN " +
                  rowsOf(name_, *schema_) + " AS t ON t." + quotedName(schema_->idName) +
                  " = wanted.value";  // keeps the order of the list
    cursor.schema_ = schema_;
    cursor.ids_ = std::move(ids);
    return cursor;
}

bool Cursor::readNext(Row& row) {
    while (nextIndex_ < ids_.size()) {
        // Rows without a key can't be read singly, so as many as possible are read at once.
        const bool changed = !schema_->isNumbered && changes_ != connection_->changes();
        // After a change the buffer is dropped and a single row is read, because a loop that
        // updates what it reads would outdate a larger block at once. While nothing changes, the
        // blocks then grow to 4, 16, 64, 256 and 1024 rows.
        if (changed || usedCount_ >= aheadCount_)
            readAhead(step_ = schema_->isNumbered ? ids_.size() : changed ? 1 : std::min(step_ * 4, mostAhead));
        ++nextIndex_;
        Row& found = aheadRows_[usedCount_++];
        if (found.id == gone) continue;  // removed since the search
        std::swap(row, found);           // swapped, so that both rows keep their allocated memory
        return true;
    }
    return false;
}

void Cursor::readAhead(size_t maxCount) {
    maxCount = std::min(maxCount, ids_.size() - nextIndex_);
    usedCount_ = aheadCount_ = 0;
    Statement rows(*connection_, sql_, {idList(std::span(ids_).subspan(nextIndex_, maxCount))});
    changes_ = connection_->changes();
    bool hasRow = rows.step();
    for (size_t bytes = 0; aheadCount_ < maxCount && bytes < mostAheadBytes; ++aheadCount_) {
        if (aheadCount_ == aheadRows_.size()) aheadRows_.emplace_back();
        Row& row = aheadRows_[aheadCount_];
        row.id = gone;
        // The result lacks removed rows but keeps the order, so both lists are walked together.
        // For ids 5, 7 and 9 with 7 removed, the query gives 5 and 9: at the second place 9 isn't
        // 7, so that place stays `gone`, and 9 waits for the third.
        if (!hasRow || rows.integer(0) != ids_[nextIndex_ + aheadCount_]) continue;
        readRow(rows, 0, *schema_, row);
        bytes += sizeOf(row);
        hasRow = rows.step();
    }
}

std::optional<Row> Table::get(int64_t id) const {
    Row row;
    return rows({id}).readNext(row) ? std::optional(std::move(row)) : std::nullopt;
}

int64_t Table::insert(const Row& row, const std::vector<int>& put) {
    checkWritable();
    const std::vector<Field>& fields = schema_->fields;
    if (row.values.size() != fields.size())
        fail(E_INVALIDARG, "The row has another number of values than the table has fields.");
    const bool isInTransaction = !connection_->transactions.empty();
    if (!isInTransaction) connection_->checkIsThere();
    struct Holding {
        // Set under the same condition by which the extent goes to `pendingExtents` below. The
        // destructor resets it, also when a value is refused or the statement fails.
        explicit Holding(bool& flag, bool value) : flag(flag) { flag = value; }
        ~Holding() { flag = false; }
        bool& flag;
    } const holding(connection_->holding, isInTransaction);
    std::vector<bool> isLeftOut(fields.size());
    // A null in a column that the database works out is left out of the statement, since a given
    // NULL would take the place of the computed value. A field in `put` does get its NULL, unless
    // it isn't nullable, because `convertedTo` would refuse it.
    for (size_t i = 0; i < fields.size(); ++i)
        isLeftOut[i] = isNull(row.values[i]) && isWorkedOut(*schema_, i) &&
                       !(fields[i].nullable && std::ranges::find(put, static_cast<int>(i)) != put.end());
    const bool isWhole = std::ranges::find(isLeftOut, true) == isLeftOut.end();
    Statement statement(*connection_, isWhole ? sql_->insert : insertSql(name_, *schema_, isLeftOut));
    int place = 1;
    statement.bind(place++, row.id != 0 ? Value(row.id) : Value());
    for (size_t i = 0; i < fields.size(); ++i)
        if (!isLeftOut[i])
            statement.bind(place++, connection_->checkedValue(row.id, i, convertedTo(row.values[i], fields[i])));
    if (schema_->shape != ShapeKind::none)
        statement.bind(place, packShape(row.shape, schema_->referenceId, schema_->ofOnePart));
    statement.step();
    const int64_t id = row.id != 0 ? row.id : connection_->lastId();
    const Box2 box = extentOf(row.shape);
    connection_->grow(name_, box);
    // In a transaction extents are held to be indexed together, which is faster than singly; empty
    // ones have no place in the index. At `mostHeld` entries they are settled early to limit the
    // memory, and `extents` isn't used after that.
    if (isInTransaction && schema_->hasSpatialIndex && !box.isEmpty()) {
        std::vector<IndexEntry>& extents = connection_->pendingExtents[sql_->index];
        extents.emplace_back(id, box);
        if (extents.size() >= mostHeld) connection_->settle();
    }
    return id;
}

void Table::update(const Row& row) {
    std::vector<int> all(schema_->fields.size());
    std::iota(all.begin(), all.end(), 0);
    if (schema_->shape != ShapeKind::none) all.push_back(shapePlace);
    update(row, all);
}

void Table::update(const Row& row, const std::vector<int>& places) {
    checkWritable();
    database().renew();
    const std::vector<Field>& fields = schema_->fields;
    if (row.values.size() != fields.size())
        fail(E_INVALIDARG, "The row has another number of values than the table has fields.");
    std::string sets;
    std::vector<Value> values;
    Box2 grown;
    for (const int place : places) {
        if (place != shapePlace) {
            const auto at = static_cast<size_t>(place);
            const Field& field = fields[at];
            values.push_back(connection_->checkedValue(row.id, at, convertedTo(row.values[at], field)));
            sets += (sets.empty() ? "" : ", ") + quotedName(field.name) + " = ?";
            continue;
        }
        // An unchanged shape isn't written again: this saves work for the index, and curves aren't replaced by the
        // lines that were read.
        Value shape = packShape(row.shape, schema_->referenceId, schema_->ofOnePart);
        // Three cases leave the shape alone: the row is missing, which is reported below; the
        // packed bytes are equal; or the unpacked shapes are equal although their bytes differ.
        Statement now(*connection_, "SELECT " + quotedName(schema_->shapeName) + sql_->thisRow, {row.id});
        if (!now.step() || now.value(0) == shape || unpackShape(now.bytes(0)) == row.shape) continue;
        values.push_back(std::move(shape));
        sets += (sets.empty() ? "" : ", ") + quotedName(schema_->shapeName) + " = ?";
        grown = extentOf(row.shape);
    }
    values.emplace_back(row.id);
    bool isThere = true;
    // With nothing to write, as when just an unchanged shape was given, `values` holds the id
    // alone, and a query checks that the row exists.
    if (sets.empty()) {
        isThere = Statement(*connection_, "SELECT 1" + sql_->thisRow, values).step();
    } else {
        connection_->run(
            "UPDATE " + quotedName(name_) + " SET " + sets + " WHERE " + quotedName(schema_->idName) + " = ?", values);
        // SQLite counts the rows that the WHERE found, even if their values stay the same, and
        // leaves out those changed by triggers. So 0 means that there is no such row.
        isThere = sqlite3_changes(connection_->handle()) > 0;
    }
    if (!isThere) fail(E_FAIL, "There is no row " + std::to_string(row.id) + " in " + name_ + ".");
    connection_->grow(name_, grown);
}

void Table::remove(int64_t id) {
    checkWritable();
    database().renew();
    connection_->run("DELETE FROM " + quotedName(name_) + " WHERE " + quotedName(schema_->idName) + " = ?", {id});
}
void Table::remove(const Query& query) {
    Transaction all(database());
    const std::vector<int64_t> ids = idsOf(query);
    // Taking a row out of the spatial index takes some ten times as long as building the index anew for one that stays,
    // which needs up to 100 bytes of memory for each.
    constexpr size_t worth = 8;
    // Of 100,000 rows, removing 20,000 leaves 80,000, fewer than 8 * 20,000 = 160,000, so the
    // index is rebuilt; removing 10,000 leaves 90,000, more than 80,000, and it isn't. The other
    // limit is for memory: a 200th of the free bytes, at 100 bytes an entry, takes half of them,
    // though `mostHeld` is the least it can be.
    const bool rebuildsIndex =
        schema_->hasSpatialIndex && ids.size() > 1000 &&
        static_cast<size_t>(count()) - ids.size() <
            std::min(worth * ids.size(), std::max(mostHeld, static_cast<size_t>(freeMemory()) / 200));
    // The index must be emptied first, or each deletion below would still take its own entry out.
    if (rebuildsIndex) clearIndex(*connection_, sql_->index);
    for (const int64_t id : ids) remove(id);
    if (rebuildsIndex) {
        // Queues the extents of the rows that are left, as `insert` does in a transaction. This
        // must follow the deletions, so that removed rows don't return to the index.
        Statement rows(*connection_, "SELECT " + quotedName(schema_->idName) + ", " + quotedName(schema_->shapeName) +
                                         " FROM " + quotedName(name_));
        std::vector<IndexEntry>& extents = connection_->pendingExtents[sql_->index];
        while (rows.step())
            if (const Box2 box = packedExtent(rows.bytes(1)); !box.isEmpty())
                extents.emplace_back(rows.integer(0), box);
    }
    all.commit();
}

void Table::addField(const Field& field) {
    if (!isCurrent()) refresh();
    if (schema_->find(field.name) >= 0) fail(E_INVALIDARG, "There is a field " + field.name + " already.");
    if (!field.nullable && isNull(field.defaultValue))
        fail(E_INVALIDARG,
             "The new field allows no empty values and has no default, so the rows that are there would have none.");
    Transaction all(database());
    connection_->run("ALTER TABLE " + quotedName(name_) + " ADD COLUMN " + columnSql(field));
    describeColumn(*connection_, name_, field);
    all.commit();
    connection_->savedChangeCount = -1;
    // The new count makes `isCurrent` false for other Table objects of this connection, and
    // `refresh` takes it over for this one. A failed change raises before this and leaves the
    // count alone.
    ++connection_->layouts;
    refresh();
}
void Table::addIndex(const std::string& field) {
    const int found = schema_->find(field);
    if (found < 0) fail(E_INVALIDARG, "There is no field " + field + " to index.");
    // Taken from the schema, so that the index gets the same name whatever letter case the caller
    // uses, and a second call does nothing.
    const std::string& name = schema_->fields[static_cast<size_t>(found)].name;
    connection_->run("CREATE INDEX IF NOT EXISTS " + quotedName("index_" + name_ + "_" + name) + " ON " +
                     quotedName(name_) + " (" + quotedName(name) + ")");
}

void Table::emptyOnChangeOf(const Table& other, const std::vector<std::string>& columns) {
    std::string list;
    for (const std::string& column : columns) list += (list.empty() ? "" : ", ") + quotedName(column);
    Transaction transaction(database());
    // The triggers are stored in the database, which is why changes by other programs set them off
    // too. `UPDATE OF` fires when a listed column is set, even to the value it had. Their names
    // hold just this table's name, so it can follow one other table.
    for (const auto& [kind, event] : {std::pair<std::string, std::string>{"insert", "INSERT"},
                                      {"update", "UPDATE OF " + list},
                                      {"delete", "DELETE"}})
        connection_->run("CREATE TRIGGER " + quotedName("empty_" + name_ + "_" + kind) + " AFTER " + event + " ON " +
                         quotedName(other.name_) + " BEGIN DELETE FROM " + quotedName(name_) + "; END");
    transaction.commit();
}

// The id stays 0, so `insert` lets the database choose one, and there is one value for each field,
// as `insert` demands.
Row Table::newRow() const {
    Row row;
    for (const Field& field : schema_->fields) row.values.push_back(field.defaultValue);
    return row;
}

Database Table::database() const {
    Database base;
    base.connection_ = connection_;
    return base;
}

}  // namespace vexa
