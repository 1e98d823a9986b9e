// Tables of rows with an id, values and perhaps a shape, in GeoPackages (which any geographic program reads) or in
// memory.
//
//     Database base = Database::open(path, Database::create);
//     Table table = base.createTable("Places", schema);
//     Transaction change(base);
//     table.insert(row);
//     change.commit();                        // without this nothing stays
//     for (Cursor rows = table.search({.where = "Height > 10"}); rows.next(row);) ...
//
// A cursor settles at its start which rows it gives, so rows may be changed, removed and added while it runs: it gives
// each as it is then, and passes over those that are gone. What goes wrong is raised; false from `next` means the end
// and nothing else.
//
// Several processes may read while one writes; writers wait for each other. A database and what comes from it belong to
// one thread at a time: another thread opens the file anew.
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
    raster = 9,  // bytes that a RasterValue reads and writes
    guid = 10,
    bigInteger = 13
};

struct Field {
    std::string name;
    FieldType type = FieldType::text;
    int32_t length = 0;  // of texts; 0: any
    bool nullable = true;
    bool wholeDays = false;  // dates without a time
    std::string alias;       // "": the name
    Value defaultValue;      // that new rows begin with, in whatever program
    bool operator==(const Field&) const = default;
};

struct TableSchema {
    std::vector<Field> fields;  // beside the id and the shape
    std::string idName = "OBJECTID";
    std::string shapeName = "Shape";
    ShapeKind shape = ShapeKind::none;
    bool hasZ = false;
    bool ofOnePart = false;  // as others declare their lines and polygons: shapes are kept so where they can be
    SpatialReference reference;
    int32_t referenceId = 0;  // the database's own number for it
    bool indexed = false;     // the extents of its shapes
    // Views and their like have no numbers for their rows: they are counted through, and can only be read.
    bool numbered = false;

    int find(std::string_view name) const;  // without regard to letter case; -1 when there is none
    int findRaster() const;                 // the first field of rasters; -1
};

struct Row {
    int64_t id = 0;             // 0: none yet
    std::vector<Value> values;  // in the order of the fields
    Shape shape;
};

struct Query {
    std::string fields;  // "NAME, HEIGHT": the others stay empty in the rows; "" or "*": all
    std::string where;
    std::string orderBy;                       // "NAME DESC, HEIGHT"
    std::optional<std::vector<int64_t>> ids;   // only these
    std::optional<Shape> area;                 // in the table's reference; an empty one finds nothing
    Relation relation = Relation::intersects;  // of the area to the row's shape: contains finds what lies in it
    std::string matrix;                        // instead of the relation, when it isn't empty
    bool extentsOnly = false;                  // it is enough that the extents touch
};

class Connection;
class Database;
class Statement;

class Cursor {
public:
    bool next(Row& row);
    size_t size() const { return ids_.size(); }

private:
    friend class Table;
    void readAhead(size_t most);
    std::shared_ptr<Connection> connection_;
    std::string sql_;  // takes a list of ids
    std::shared_ptr<const TableSchema> schema_;
    std::vector<int64_t> ids_;
    std::vector<int> unread_;  // places of the fields that stay empty; -1: the shape
    size_t next_ = 0;
    // Rows from here on that were read together. A change makes them old.
    std::vector<Row> ahead_;
    size_t used_ = 0, many_ = 0, step_ = 2;
    int64_t changes_ = 0;
};

class Table {
public:
    const std::string& name() const { return name_; }
    const TableSchema& schema() const { return *schema_; }

    Cursor search(const Query& query = {}) const;
    Cursor rows(std::vector<int64_t> ids, std::string_view fields = {}) const;  // in this order
    std::vector<int64_t> idsOf(const Query& query) const;
    int64_t count(const Query& query = {}) const;
    // The query's fields alone, as numbers (not-a-number: no value), for those who only count over millions of rows. Nothing
    // may change the table before the end.
    void eachNumbers(const Query& query, const std::function<void(std::span<const double> numbers)>& take) const;
    std::optional<Row> get(int64_t id) const;

    Row newRow() const;  // with the values that its fields begin with
    // Values are brought to the types of their fields; one that can't be is refused.
    // Gives the id; a row may bring its own. Other programs have fields that the database fills where a new row has no value,
    // unless that was `put` there, by its place: empty on purpose.
    int64_t insert(const Row& row, const std::vector<int>& put = {});
    void update(const Row& row);
    static constexpr int shapePlace = -1;
    void update(const Row& row, const std::vector<int>& places);  // writes only these fields, by their places
    void remove(int64_t id);
    void remove(const Query& query);

    void addField(const Field& field);
    // Fields may come by another copy of this table. It knows them after `refresh`.
    bool isCurrent() const;
    void refresh();
    void addIndex(const std::string& field);
    // All rows of this table go when one of the other, in the same database, comes, goes or changes in these columns,
    // whichever program does that: for what was computed from them.
    void emptyOnChangeOf(const Table& other, const std::vector<std::string>& columns);
    Box2 extent() const;
    Database database() const;

private:
    friend class Database;
    struct Sql;
    void checkWritable() const;
    // Calls `found` on each row that fits; the columns asked for begin at `first`.
    void find(const Query& query, const std::string& columns,
              const std::function<void(const Statement& row, int first)>& found) const;
    std::shared_ptr<Connection> connection_;
    std::shared_ptr<const Sql> sql_;
    std::string name_;
    std::shared_ptr<const TableSchema> schema_;
    int64_t layout_ = 0;  // the connection's when the schema was read
};

class Database {
public:
    enum Mode { read, write, create };  // create: made when it isn't there
    static Database open(const std::string& path, Mode mode = write);
    static Database inMemory();
    // The one that this thread has open already, if that is still there, or a new one. Writing by two doors would make one
    // wait for the other for ever.
    static Database ofThread(const std::string& path, Mode mode = write);
    static bool isOne(const std::string& path);  // a GeoPackage
    // As it is now, also while somebody writes: what came last stands beside the file, and no copy of that would have it.
    // False for a file that has nothing beside it: it is whole, and any copy is, too.
    static bool copyInUse(const std::string& from, const std::string& to);

    std::vector<std::string> tables() const;
    bool has(std::string_view table) const;
    Table table(std::string_view name) const;  // raises E_FAIL when there is none
    Table createTable(const std::string& name, const TableSchema& schema);
    void dropTable(const std::string& name);
    const std::string& path() const;
    // False once its file was removed or replaced: all that is asked of it and its tables fails then, and who opens the path
    // gets the one of now.
    bool isThere() const;

    // Changes outside of a transaction are written as they come, but a power cut may take back the last of them; after
    // this they are sure.
    void flush();
    // For a database in memory whose one table belongs elsewhere: whenever `keep` finds something new, `way` writes the
    // rows there that have come, changed or gone. Before the table answers or changes, `renew` may bring it to what others
    // have made of that place; not while there is something to keep. `check` refuses a new value of a row that the place can't
    // hold, before the table takes it: at the end it would keep all others out.
    void keepBy(std::function<void(const Database&, const std::set<int64_t>& rows)> way,
                std::function<void(const Database&)> renew = {},
                std::function<void(int64_t row, size_t field, const Value& value)> check = {});
    void keep();
    void renew() const;

private:
    friend class Table;
    friend class Transaction;
    std::shared_ptr<Connection> connection_;
};

// Changes between its making and `commit` are kept together or not at all, and are sure when `commit` returns. One
// inside another is a part of it, and ends before it.
class Transaction {
public:
    explicit Transaction(const Database& database);
    ~Transaction();  // takes everything back that wasn't committed
    Transaction(const Transaction&) = delete;
    Transaction& operator=(const Transaction&) = delete;
    void commit();

private:
    std::shared_ptr<Connection> connection_;
};

}  // namespace vexa
