// Tables of rows with an id, values and possibly a shape. They are stored in GeoPackages, a format that most geographic
// programs read, or in memory.
//
//     Database base = Database::open(path, Database::create);
//     Table table = base.createTable("Places", schema);
//     Transaction change(base);
//     table.insert(row);
//     change.commit();                        // without this nothing stays
//     for (Cursor rows = table.search({.where = "Height > 10"}); rows.readNext(row);) ...
//
// A cursor determines the ids of its rows at the start, so rows can be changed, removed and added while it runs: it
// gives each row in its present state and skips removed ones. Errors are raised; `readNext` answers false only at the end.
//
// Several processes can read while one writes; writers wait for each other. A database and all objects from it belong
// to one thread at a time: other threads open the file themselves.
#pragma once

#include "platform/geometry/shape_algebra.h"
#include "platform/geometry/spatial_reference.h"
#include "platform/tables/value.h"

#include <functional>
#include <memory>
#include <optional>
#include <set>

namespace vexa {

enum class FieldType : int32_t {
    smallInteger = 0,
    integer = 1,
    single = 2,
    real = 3,
    text = 4,
    date = 5,
    id = 6,
    shape = 7,
    blob = 8,
    raster = 9,  // bytes that a RasterValue object reads and writes
    guid = 10,
    bigInteger = 13
};

struct Field {
    std::string name;
    FieldType type = FieldType::text;
    int32_t length = 0;  // maximum length of a text; 0 for no limit
    bool nullable = true;
    bool wholeDays = false;  // dates without a time of day
    std::string alias;       // empty when it is the same as the name
    Value defaultValue;      // of new rows, whichever program adds them
    bool operator==(const Field&) const = default;
};

struct TableSchema {
    std::vector<Field> fields;  // without the id and the shape
    std::string idName = "OBJECTID";
    std::string shapeName = "Shape";
    ShapeKind shape = ShapeKind::none;
    bool hasZ = false;
    // The column is declared for single-part geometries, so shapes are stored as such where possible.
    bool ofOnePart = false;
    SpatialReference reference;
    int32_t referenceId = 0;       // the id of the reference within the database
    bool hasSpatialIndex = false;  // whether the shapes have a spatial index
    // Whether row ids are only row numbers of a query result. This is so for views, which are read-only.
    bool isNumbered = false;

    int find(std::string_view name) const;  // ignores letter case; -1 when there is no such field
    int findRaster() const;                 // index of the first raster field; -1 without one
};

struct Row {
    int64_t id = 0;             // 0 for a new row
    std::vector<Value> values;  // in the order of the fields
    Shape shape;
};

struct Query {
    std::string fields;  // "NAME, HEIGHT": only these are read, others stay empty in the rows; "" or "*" for all
    std::string where;
    std::string orderBy;                      // "NAME DESC, HEIGHT"
    std::optional<std::vector<int64_t>> ids;  // only rows with these ids
    std::optional<Shape> area;                // in the table's reference; an empty shape selects nothing
    // Relation of the area to the row's shape: `contains` selects shapes inside the area.
    Relation relation = Relation::intersects;
    std::string matrix;        // DE-9IM pattern; replaces the relation unless empty
    bool extentsOnly = false;  // compares extents only, which is faster
};

class Connection;
class Database;
class Statement;

class Cursor {
public:
    bool readNext(Row& row);
    size_t size() const { return ids_.size(); }

private:
    friend class Table;
    void readAhead(size_t maxCount);
    std::shared_ptr<Connection> connection_;
    std::string sql_;  // SQL with a parameter for a list of ids
    std::shared_ptr<const TableSchema> schema_;
    std::vector<int64_t> ids_;
    std::vector<int> unread_;  // indices of fields that aren't read; -1 for the shape
    size_t nextIndex_ = 0;
    // Rows that were read in advance. They are read again after a change of the database.
    std::vector<Row> aheadRows_;
    size_t usedCount_ = 0, aheadCount_ = 0, step_ = 2;
    int64_t changes_ = 0;
};

class Table {
public:
    const std::string& name() const { return name_; }
    const TableSchema& schema() const { return *schema_; }

    Cursor search(const Query& query = {}) const;
    Cursor rows(std::vector<int64_t> ids, std::string_view fields = {}) const;  // in the order of the ids
    std::vector<int64_t> idsOf(const Query& query) const;
    int64_t count(const Query& query = {}) const;
    // Calls `take` with the query's fields of each row as numbers (not-a-number for null). This is fast enough for
    // statistics over millions of rows. The table must not be changed meanwhile.
    void eachNumbers(const Query& query, const std::function<void(std::span<const double> numbers)>& take) const;
    std::optional<Row> get(int64_t id) const;

    Row newRow() const;  // with the default values of the fields
    // Adds a row and gives its id; a row may have an id already. Values are converted to the types of their fields, or
    // refused. In tables of other programs, the database may compute missing values of a new row. Fields whose indices
    // are in `put` stay empty instead.
    int64_t insert(const Row& row, const std::vector<int>& put = {});
    void update(const Row& row);
    static constexpr int shapePlace = -1;
    void update(const Row& row, const std::vector<int>& places);  // writes only the fields with these indices
    void remove(int64_t id);
    void remove(const Query& query);

    void addField(const Field& field);
    // False when fields were added through another Table object. `refresh` reads the new schema.
    bool isCurrent() const;
    void refresh();
    void addIndex(const std::string& field);
    // Removes all rows of this table whenever a row of the other is added, removed or changed in these columns, by any
    // program. Both tables must be in the same database. For data that is derived from the other table.
    void emptyOnChangeOf(const Table& other, const std::vector<std::string>& columns);
    Box2 extent() const;
    Database database() const;

private:
    friend class Database;
    struct Sql;
    void checkWritable() const;
    // Calls `found` for each selected row; the requested columns begin at index `first`.
    void find(const Query& query, const std::string& columns,
              const std::function<void(const Statement& row, int first)>& found) const;
    std::shared_ptr<Connection> connection_;
    std::shared_ptr<const Sql> sql_;
    std::string name_;
    std::shared_ptr<const TableSchema> schema_;
    int64_t layout_ = 0;  // value of the connection's `layouts` when the schema was read
};

class Database {
public:
    enum Mode { read, write, create };  // `create` also opens an existing file
    static Database open(const std::string& path, Mode mode = write);
    static Database inMemory();
    // The database that this thread has already opened, unless its file was replaced, or else a new one. Two
    // connections of one thread would wait for each other's write locks for ever.
    static Database ofThread(const std::string& path, Mode mode = write);
    static bool isOne(const std::string& path);  // whether the file is a GeoPackage
    // Copies a database together with its recent changes, which are in a journal beside the file while it is in use.
    // Returns false and copies nothing if there is no journal; a plain copy of the file is complete then.
    static bool copyWithJournal(const std::string& from, const std::string& to);

    std::vector<std::string> tables() const;
    bool has(std::string_view table) const;
    Table table(std::string_view name) const;  // raises E_FAIL when there is no such table
    Table createTable(const std::string& name, const TableSchema& schema);
    void dropTable(const std::string& name);
    const std::string& path() const;
    // False when the file was removed or replaced. All operations on this database and its tables fail then; open the
    // path again to get the new file.
    bool isThere() const;

    // Makes earlier changes durable. Outside of transactions, changes are written at once, but a power failure may undo
    // the last of them.
    void flush();
    // Connects a table in memory to a file. `write` is called by `keep` with the ids of rows that were added, changed or
    // removed, and writes them to the file. `renew` is called before queries and changes to read what others have
    // changed in the file, unless there are changes to write. `check` refuses values that the file can't hold, before
    // the table takes them; otherwise the next `keep` would fail for all rows.
    void keepBy(std::function<void(const Database&, const std::set<int64_t>& rows)> write,
                std::function<void(const Database&)> renew = {},
                std::function<void(int64_t row, size_t field, const Value& value)> check = {});
    void keep();
    void renew() const;

private:
    friend class Table;
    friend class Transaction;
    std::shared_ptr<Connection> connection_;
};

// Changes since the transaction's construction are committed together or not at all, and are durable when `commit`
// returns. Transactions can be nested: an inner one must end before the outer one, and is undone with it.
class Transaction {
public:
    explicit Transaction(const Database& database);
    ~Transaction();  // rolls back unless committed
    Transaction(const Transaction&) = delete;
    Transaction& operator=(const Transaction&) = delete;
    void commit();

private:
    std::shared_ptr<Connection> connection_;
};

}  // namespace vexa
