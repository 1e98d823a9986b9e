// Reads and writes rows of a table as plain records. A record names its fields once:
//
//     struct Strip {
//         int32_t image = 0, number = 0;
//         void fields(auto& a) { a("ImageID", image), a("StripID", number); }
//     };
//     Records<Strip> strips(table);
//     TableChange change(strips);
//     strips.insert({7, 1});
//     change.commit();                                  // without this nothing stays
//     Strip strip;
//     for (auto rows = strips.search({.where = "ImageID = 7"}); rows.nextRecord(strip);) ...
//
// Where a row or a table lacks a value, a number is NaN, an optional is empty, and anything else is as in a new record.
// NaN is stored as no value. A place (WKSPointZ) or a Shape is the row's shape, in the table's reference.
#pragma once

#include <vexa/geometry.h>

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/file.h"
#include "platform/tables/objects.h"

#include <cmath>
#include <list>
#include <optional>
#include <set>

namespace vexa {

namespace record {

// Tables that were imported from text files have empty texts where a number is missing.
inline bool hasNumber(const Value& value) {
    const auto* text = std::get_if<std::string>(&value);
    return !isNull(value) && !(text && text->empty());
}
inline void read(const Value& value, double& to) { to = hasNumber(value) ? numberOf(value) : NAN; }
template<std::integral T> void read(const Value& value, T& to) {
    if (!hasNumber(value)) return;
    const double number = numberOf(value);
    if (!(std::fabs(number) <= static_cast<double>(std::numeric_limits<T>::max())))
        fail(E_FAIL, "A row holds a number that is too large.");
    to = static_cast<T>(number);
}
inline void read(const Value& value, std::string& to) {
    if (!isNull(value)) to = textOf(value);
}
inline void read(const Value& value, Value& to) { to = value; }
inline void read(const Value& value, Blob& to) {
    if (const Blob* bytes = std::get_if<Blob>(&value)) to = *bytes;
}
template<class T> void read(const Value& value, std::optional<T>& to) {
    if (isNull(value)) to.reset();
    else read(value, to.emplace());
}

inline Value valueOf(double value) { return std::isnan(value) ? Value() : Value(value); }
template<std::integral T> Value valueOf(T value) { return static_cast<int64_t>(value); }
inline Value valueOf(const std::string& value) { return value; }
inline Value valueOf(const Blob& value) { return value; }
template<class T> Value valueOf(const std::optional<T>& value) { return value ? valueOf(*value) : Value(); }

inline void read(const Shape& shape, Shape& to) { to = shape; }
inline void read(const Shape& shape, WKSPointZ& to) {
    if (shape.points.empty()) to = {NAN, NAN, NAN};
    else to = {shape.points[0].x, shape.points[0].y, shape.hasZ() ? shape.z[0] : NAN};
}
inline Shape shapeOf(const Shape& shape) { return shape; }
inline Shape shapeOf(const WKSPointZ& place) {
    if (std::isnan(place.x)) return {};
    Shape shape = pointShape({place.x, place.y});
    shape.z = {place.z};
    return shape;
}
template<class T> constexpr bool isShape = std::is_same_v<T, Shape> || std::is_same_v<T, WKSPointZ>;

constexpr int missingField = -2;  // the table has no such field; Table::shapePlace is -1

struct Places {
    const TableSchema& schema;
    std::vector<int> places;
    std::string names;  // of the fields that the table has
    template<class T> void operator()(const char* name, T&) {
        int place = missingField;
        if constexpr (isShape<T>) {
            if (schema.shape != ShapeKind::none) {
                place = Table::shapePlace;
                name = schema.shapeName.c_str();
            }
        } else if (place = schema.find(name); place < 0) {
            place = missingField;
        }
        if (place != missingField) names += (names.empty() ? "" : ", ") + std::string(name);
        places.push_back(place);
    }
};
struct Reader {
    const Row& row;
    const int* place;
    template<class T> void operator()(const char*, T& value) {
        const int at = *place++;
        if constexpr (isShape<T>) read(row.shape, value);
        else if (at != missingField) read(row.values[static_cast<size_t>(at)], value);
        else read(Value(), value);
    }
};
struct Writer {
    Row& row;
    const int* place;
    template<class T> void operator()(const char*, const T& value) {
        const int at = *place++;
        if (at == missingField) return;
        if constexpr (isShape<T>) row.shape = shapeOf(value);
        else row.values[static_cast<size_t>(at)] = valueOf(value);
    }
};

}  // namespace record

template<class Record> class Records {
public:
    // `table` is an ITable. Raises E_INVALIDARG when it lacks one of the needed fields.
    explicit Records(IUnknown* table, std::initializer_list<const char*> needed = {})
        : Records(tableBehind(table), needed) {}
    explicit Records(Table table, std::initializer_list<const char*> needed = {}) : table_(std::move(table)) {
        for (const char* name : needed)
            if (!has(name)) fail(E_INVALIDARG, table_.name() + " has no field " + name + ".");
        record::Places found{table_.schema()};
        Record().fields(found);
        places_ = std::move(found.places);
        names_ = std::move(found.names);
        for (const int place : places_)
            if (place != record::missingField) writtenFields_.push_back(place);
    }

    Table& table() { return table_; }
    const Table& table() const { return table_; }
    bool has(std::string_view field) const { return table_.schema().find(field) >= 0; }

    class Search {
    public:
        bool nextRecord(Record& record) {
            if (!rows_.readNext(row_)) return false;
            record = {};
            record::Reader reader{row_, places_.data()};
            record.fields(reader);
            return true;
        }
        int64_t id() const { return row_.id; }  // of the row that was read last
        size_t size() const { return rows_.size(); }

    private:
        friend class Records;
        Search(Cursor rows, const std::vector<int>& places) : rows_(std::move(rows)), places_(places) {}
        Cursor rows_;
        Row row_;
        std::vector<int> places_;
    };
    Search search(Query query = {}) const {
        query.fields = names_.empty() ? table_.schema().idName : names_;
        return {table_.search(query), places_};
    }
    std::vector<Record> allRecords(const Query& query = {}) const {
        std::vector<Record> records;
        Search rows = search(query);
        records.reserve(rows.size());
        for (Record record; rows.nextRecord(record);) records.push_back(std::move(record));
        return records;
    }
    std::optional<Record> firstRecord(const Query& query) const {
        Record record;
        return search(query).nextRecord(record) ? std::optional(std::move(record)) : std::nullopt;
    }

    // Returns the id of the new row.
    int64_t insert(const Record& record) {
        if (newRow_.values.empty()) newRow_ = table_.newRow();
        write(record, newRow_);
        return table_.insert(newRow_);
    }
    // Writes the fields of the record, and leaves the others alone.
    void update(int64_t id, const Record& record) {
        Row row = table_.newRow();
        row.id = id;
        write(record, row);
        table_.update(row, writtenFields_);
    }

private:
    void write(const Record& record, Row& row) const {
        record::Writer writer{row, places_.data()};
        const_cast<Record&>(record).fields(writer);  // one list of fields serves reading and writing
    }
    Table table_;
    std::vector<int> places_, writtenFields_;
    std::string names_;
    Row newRow_;  // reused, as many rows are inserted one after the other
};

// Makes one change of all that happens from here to `commit`, in this table and others of its database: everything
// stays, or nothing.
class TableChange {
public:
    explicit TableChange(const Table& table) : base_(table.database()), transaction_(base_) {}
    template<class Record> explicit TableChange(const Records<Record>& records) : TableChange(records.table()) {}
    void commit() {
        transaction_.commit();
        base_.keep();
    }

private:
    Database base_;
    Transaction transaction_;
};

// The same for several tables. Tables of one file share a single change, because a change within another gets slower
// with each row.
class TableChanges {
public:
    void add(const Table& table) {
        const std::string path = table.database().path();
        if (!fileExists(path) || paths_.insert(path).second) changes_.emplace_front(table);
    }
    void commit() {
        for (; !changes_.empty(); changes_.pop_front()) changes_.front().commit();
    }
    ~TableChanges() {
        while (!changes_.empty()) changes_.pop_front();  // in reverse order
    }

private:
    std::list<TableChange> changes_;
    std::set<std::string> paths_;
};

}  // namespace vexa
