#include "platform/tables/table.h"

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/file.h"
#include "platform/geometry/wkb.h"
#include "platform/tables/clause.h"
#include "platform/tables/connection.h"

#include <algorithm>
#include <cstring>
#include <unistd.h>
#include <unordered_set>

namespace vexa {
namespace {

struct TypeName {
    FieldType type;
    const char* sql;
};
// The first name of a type is written, all are read.
constexpr TypeName typeNames[] = {
    {FieldType::smallInteger, "SMALLINT"}, {FieldType::integer, "MEDIUMINT"}, {FieldType::bigInteger, "INTEGER"}, {FieldType::single, "FLOAT"},
    {FieldType::real, "DOUBLE"}, {FieldType::text, "TEXT"}, {FieldType::date, "DATETIME"}, {FieldType::blob, "BLOB"}, {FieldType::guid, "TEXT(38)"},
    {FieldType::bigInteger, "INT"}, {FieldType::smallInteger, "TINYINT"}, {FieldType::smallInteger, "BOOLEAN"}, {FieldType::real, "REAL"},
    {FieldType::date, "DATE"}};

std::string sqlType(const Field& field) {
    if (field.type == FieldType::text && field.length > 0) return "TEXT(" + std::to_string(field.length) + ")";
    for (const TypeName& name : typeNames)
        if (name.type == field.type) return name.sql;
    fail(E_INVALIDARG, "The field " + field.name + " is of a type that no table holds.");
}

Field fieldOf(const std::string& name, const std::string& type, bool nullable) {
    Field field{.name = name, .nullable = nullable};
    const std::string_view bare = std::string_view(type).substr(0, type.find('('));
    for (const TypeName& known : typeNames)
        if (equalNoCase(bare, known.sql)) {
            field.type = known.type;
            break;
        }
    if (field.type == FieldType::text && bare.size() < type.size()) field.length = std::atoi(type.c_str() + bare.size() + 1);
    return field;
}

// What makes a file a GeoPackage.
constexpr const char* packageTables[] = {
    "PRAGMA application_id = 1196444487",
    "PRAGMA user_version = 10300",
    "CREATE TABLE IF NOT EXISTS gpkg_spatial_ref_sys (srs_name TEXT NOT NULL, srs_id INTEGER PRIMARY KEY, organization TEXT NOT NULL, "
    "organization_coordsys_id INTEGER NOT NULL, definition TEXT NOT NULL, description TEXT)",
    "INSERT OR IGNORE INTO gpkg_spatial_ref_sys VALUES ('Undefined cartesian', -1, 'NONE', -1, 'undefined', NULL), "
    "('Undefined geographic', 0, 'NONE', 0, 'undefined', NULL)",
    "CREATE TABLE IF NOT EXISTS gpkg_contents (table_name TEXT NOT NULL PRIMARY KEY, data_type TEXT NOT NULL, identifier TEXT UNIQUE, "
    "description TEXT DEFAULT '', last_change DATETIME NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ','now')), min_x DOUBLE, min_y DOUBLE, "
    "max_x DOUBLE, max_y DOUBLE, srs_id INTEGER, CONSTRAINT fk_gc_r_srs_id FOREIGN KEY (srs_id) REFERENCES gpkg_spatial_ref_sys(srs_id))",
    "CREATE TABLE IF NOT EXISTS gpkg_geometry_columns (table_name TEXT NOT NULL, column_name TEXT NOT NULL, geometry_type_name TEXT NOT NULL, "
    "srs_id INTEGER NOT NULL, z TINYINT NOT NULL, m TINYINT NOT NULL, CONSTRAINT pk_geom_cols PRIMARY KEY (table_name, column_name), "
    "CONSTRAINT uk_gc_table_name UNIQUE (table_name))",
    "CREATE TABLE IF NOT EXISTS gpkg_extensions (table_name TEXT, column_name TEXT, extension_name TEXT NOT NULL, definition TEXT NOT NULL, "
    "scope TEXT NOT NULL, CONSTRAINT ge_tce UNIQUE (table_name, column_name, extension_name))"};

constexpr std::pair<ShapeKind, const char*> shapeNames[] = {{ShapeKind::point, "POINT"}, {ShapeKind::multipoint, "MULTIPOINT"}, {ShapeKind::line, "MULTILINESTRING"},
                                                            {ShapeKind::polygon, "MULTIPOLYGON"}, {ShapeKind::line, "LINESTRING"}, {ShapeKind::polygon, "POLYGON"}};

int32_t referenceId(Connection& base, const SpatialReference& reference) {
    if (!reference.isKnown()) return -1;
    const int64_t code = reference.code();
    const std::string text = reference.prjText();
    Statement known(base, code ? "SELECT srs_id FROM gpkg_spatial_ref_sys WHERE organization <> 'NONE' AND organization_coordsys_id = ?"
                               : "SELECT srs_id FROM gpkg_spatial_ref_sys WHERE definition = ?", {code ? Value(code) : Value(text)});
    if (known.next()) return static_cast<int32_t>(known.integer(0));
    int64_t id = code;
    if (!code) {
        Statement last(base, "SELECT max(100000, max(srs_id) + 1) FROM gpkg_spatial_ref_sys");
        last.next();
        id = last.integer(0);
    }
    base.run("INSERT INTO gpkg_spatial_ref_sys VALUES (?, ?, ?, ?, ?, NULL)",
             {reference.name(), id, std::string(!code ? "NONE" : code < 32768 ? "EPSG" : "ESRI"), id, text});
    return static_cast<int32_t>(id);
}

SpatialReference referenceOf(Connection& base, int64_t id) {
    if (id <= 0) return {};
    Statement row(base, "SELECT organization, organization_coordsys_id, definition FROM gpkg_spatial_ref_sys WHERE srs_id = ?", {id});
    if (!row.next()) return {};
    return row.text(0) == "NONE" ? SpatialReference::fromText(row.text(2)) : SpatialReference::fromCode(static_cast<int>(row.integer(1)));
}

// A shape as a GeoPackage keeps it: a head with its extent, then well-known binary.
Value packed(const Shape& shape, int32_t reference) {
    if (shape.kind == ShapeKind::none) return {};
    const Box2 box = extentOf(shape);
    const double extent[] = {box.xMin, box.xMax, box.yMin, box.yMax};
    Blob bytes{'G', 'P', 0, static_cast<uint8_t>(box.isEmpty() ? 0x11 : 0x03)};
    const auto add = [&](const void* data, size_t size) { bytes.insert(bytes.end(), static_cast<const uint8_t*>(data), static_cast<const uint8_t*>(data) + size); };
    add(&reference, 4);
    if (!box.isEmpty()) add(extent, sizeof extent);
    const std::vector<uint8_t> wkb = toWkb(shape);
    add(wkb.data(), wkb.size());
    return bytes;
}

Shape unpacked(const Value& value) {
    const auto* bytes = std::get_if<Blob>(&value);
    if (!bytes) return {};
    if (bytes->size() < 8 || (*bytes)[0] != 'G' || (*bytes)[1] != 'P') fail(E_FAIL, "A stored shape is damaged.");
    const int envelope = ((*bytes)[3] >> 1) & 7;
    const size_t head = 8 + (envelope == 0 ? 0u : envelope == 1 ? 32u : envelope < 4 ? 48u : 64u);
    if (head > bytes->size()) fail(E_FAIL, "A stored shape is damaged.");
    return fromWkb(std::span(*bytes).subspan(head));
}

std::string indexName(const std::string& table, const TableSchema& schema) { return "rtree_" + table + "_" + schema.shapeName; }

// Keeps the index in step with the table, whichever program writes to it.
void addSpatialIndex(Connection& base, const std::string& table, const TableSchema& schema) {
    const std::string index = quotedName(indexName(table, schema)), t = quotedName(table), c = quotedName(schema.shapeName), i = quotedName(schema.idName);
    const auto trigger = [&](const char* name, const std::string& rest) {
        base.run("CREATE TRIGGER " + quotedName(indexName(table, schema) + "_" + name) + " AFTER " + rest + "; END");
    };
    const std::string there = "(NEW." + c + " NOT NULL AND NOT ST_IsEmpty(NEW." + c + "))", gone = "(NEW." + c + " ISNULL OR ST_IsEmpty(NEW." + c + "))";
    const std::string put = "INSERT OR REPLACE INTO " + index + " VALUES (NEW." + i + ", ST_MinX(NEW." + c + "), ST_MaxX(NEW." + c + "), ST_MinY(NEW." + c + "), ST_MaxY(NEW." + c + "))";
    base.run("CREATE VIRTUAL TABLE " + index + " USING rtree(id, minx, maxx, miny, maxy)");
    trigger("insert", "INSERT ON " + t + " WHEN " + there + " BEGIN " + put);
    trigger("update1", "UPDATE OF " + c + " ON " + t + " WHEN OLD." + i + " = NEW." + i + " AND " + there + " BEGIN " + put);
    trigger("update2", "UPDATE OF " + c + " ON " + t + " WHEN OLD." + i + " = NEW." + i + " AND " + gone + " BEGIN DELETE FROM " + index + " WHERE id = OLD." + i);
    trigger("update3", "UPDATE ON " + t + " WHEN OLD." + i + " != NEW." + i + " AND " + there + " BEGIN DELETE FROM " + index + " WHERE id = OLD." + i + "; " + put);
    trigger("update4", "UPDATE ON " + t + " WHEN OLD." + i + " != NEW." + i + " AND " + gone + " BEGIN DELETE FROM " + index + " WHERE id IN (OLD." + i + ", NEW." + i + ")");
    trigger("delete", "DELETE ON " + t + " WHEN OLD." + c + " NOT NULL BEGIN DELETE FROM " + index + " WHERE id = OLD." + i);
    base.run("INSERT INTO gpkg_extensions VALUES (?, ?, 'gpkg_rtree_index', 'http://www.geopackage.org/spec120/#extension_rtree', 'write-only')", {table, schema.shapeName});
}

std::shared_ptr<const TableSchema> readSchema(Connection& base, const std::string& table) {
    auto schema = std::make_shared<TableSchema>();
    schema->idName.clear();
    schema->shapeName.clear();
    Statement shapes(base, "SELECT column_name, geometry_type_name, srs_id, z FROM gpkg_geometry_columns WHERE table_name = ?", {table});
    if (shapes.next()) {
        schema->shapeName = shapes.text(0);
        for (const auto& [kind, name] : shapeNames)
            if (schema->shape == ShapeKind::none && equalNoCase(name, shapes.text(1))) schema->shape = kind;
        if (schema->shape == ShapeKind::none) schema->shape = ShapeKind::polygon;  // any kind: the rows tell
        schema->referenceId = static_cast<int32_t>(shapes.integer(2));
        schema->reference = referenceOf(base, shapes.integer(2));
        schema->hasZ = shapes.integer(3) == 1;
    }
    for (Statement columns(base, "PRAGMA table_info(" + quotedName(table) + ")"); columns.next();) {
        const std::string name = columns.text(1);
        if (columns.integer(5) == 1) schema->idName = name;
        else if (name != schema->shapeName) schema->fields.push_back(fieldOf(name, columns.text(2), columns.integer(3) == 0));
    }
    if (schema->idName.empty()) schema->idName = "rowid";
    return schema;
}

// "NAME DESC, HEIGHT", with or without the words ORDER BY; every name must be a field.
std::string orderSql(std::string_view order, const TableSchema& schema) {
    std::string sql;
    const auto word = [&] {
        while (!order.empty() && std::isspace(static_cast<unsigned char>(order[0]))) order.remove_prefix(1);
        size_t end = 0;
        if (!order.empty() && (order[0] == '"' || order[0] == '[')) end = std::min(order.size(), order.find(order[0] == '"' ? '"' : ']', 1) + 1);
        else while (end < order.size() && !std::isspace(static_cast<unsigned char>(order[end])) && order[end] != ',') ++end;
        std::string_view found = order.substr(0, end);
        order.remove_prefix(end);
        if (found.size() > 1 && (found[0] == '"' || found[0] == '[')) found = found.substr(1, found.size() - 2);
        return std::string(found);
    };
    std::string name = word();
    if (equalNoCase(name, "ORDER") && equalNoCase(word(), "BY")) name = word();
    while (!name.empty()) {
        const int field = schema.find(name);
        if (field < 0 && !equalNoCase(name, schema.idName)) fail(E_INVALIDARG, "There is no field " + name + " to sort by.");
        sql += (sql.empty() ? " ORDER BY " : ", ") + quotedName(field < 0 ? schema.idName : schema.fields[static_cast<size_t>(field)].name);
        const std::string way = word();
        if (equalNoCase(way, "DESC")) sql += " DESC";
        else if (!way.empty() && !equalNoCase(way, "ASC")) fail(E_INVALIDARG, "The order can't be read at " + way + ".");
        while (!order.empty() && std::isspace(static_cast<unsigned char>(order[0]))) order.remove_prefix(1);
        if (order.empty()) break;
        if (order[0] != ',') fail(E_INVALIDARG, "The order can't be read at " + std::string(order) + ".");
        order.remove_prefix(1);
        name = word();
        if (name.empty()) fail(E_INVALIDARG, "The order ends in a comma.");
    }
    return sql;
}

std::string columnList(const TableSchema& schema) {
    std::string sql = quotedName(schema.idName);
    for (const Field& field : schema.fields) sql += ", " + quotedName(field.name);
    if (schema.shape != ShapeKind::none) sql += ", " + quotedName(schema.shapeName);
    return sql;
}

void readRow(const Statement& statement, const TableSchema& schema, Row& row) {
    const int count = static_cast<int>(schema.fields.size());
    row.id = statement.integer(0);
    row.values.resize(schema.fields.size());
    for (int i = 0; i < count; ++i) row.values[static_cast<size_t>(i)] = statement.value(i + 1);
    row.shape = schema.shape != ShapeKind::none ? unpacked(statement.value(count + 1)) : Shape{};
}

void checkRow(const TableSchema& schema, const Row& row) {
    if (row.values.size() != schema.fields.size()) fail(E_INVALIDARG, "The row has another number of values than the table has fields.");
    for (size_t i = 0; i < row.values.size(); ++i)
        if (isNull(row.values[i]) && !schema.fields[i].nullable) fail(E_INVALIDARG, "The field " + schema.fields[i].name + " needs a value.");
}

}  // namespace

int TableSchema::find(std::string_view name) const {
    for (size_t i = 0; i < fields.size(); ++i)
        if (equalNoCase(fields[i].name, name)) return static_cast<int>(i);
    return -1;
}

std::vector<int64_t> Table::idsOf(const Query& query) const {
    const TableSchema& schema = *schema_;
    const bool testsShape = query.area && !query.extentsOnly;
    std::vector<Value> values;
    const Clause clause(query.where);
    std::string sql = "SELECT " + quotedName(schema.idName) + (testsShape ? ", " + quotedName(schema.shapeName) : "") + " FROM " + quotedName(name_) + " WHERE ";
    sql += clause.toSql([&](size_t column) {
        const std::string& name = clause.columns()[column];
        const int field = schema.find(name);
        if (field < 0 && !equalNoCase(name, schema.idName)) fail(E_INVALIDARG, "The table " + name_ + " has no field " + name + ".");
        return quotedName(field < 0 ? schema.idName : schema.fields[static_cast<size_t>(field)].name);
    }, values);
    if (query.area) {
        if (schema.shape == ShapeKind::none) fail(E_INVALIDARG, "The table " + name_ + " has no shapes to look for.");
        const Box2 box = extentOf(*query.area);
        const bool anywhere = query.relation == Relation::disjoint || !query.matrix.empty();
        if (box.isEmpty() && !anywhere) return {};
        if (!anywhere || query.extentsOnly) {
            sql += " AND " + quotedName(schema.idName) + " IN (SELECT id FROM " + quotedName(indexName(name_, schema)) + " WHERE maxx >= ? AND minx <= ? AND maxy >= ? AND miny <= ?)";
            values.insert(values.end(), {box.xMin, box.xMax, box.yMin, box.yMax});
        }
    }
    sql += orderSql(query.orderBy, schema);

    std::unordered_set<int64_t> wanted;
    if (query.ids) wanted.insert(query.ids->begin(), query.ids->end());
    std::optional<PreparedShape> area;
    if (testsShape && query.matrix.empty() && (query.relation == Relation::intersects || query.relation == Relation::contains)) area.emplace(*query.area);
    std::vector<int64_t> ids;
    for (Statement rows(*connection_, sql, values); rows.next();) {
        const int64_t id = rows.integer(0);
        if (query.ids && !wanted.count(id)) continue;
        if (testsShape) {
            const Shape shape = unpacked(rows.value(1));
            const bool fits = !query.matrix.empty() ? related(*query.area, query.matrix, shape)
                              : !area               ? related(*query.area, query.relation, shape)
                              : query.relation == Relation::intersects ? area->intersects(shape) : area->contains(shape);
            if (!fits) continue;
        }
        ids.push_back(id);
    }
    return ids;
}

Cursor Table::search(const Query& query) const { return rows(idsOf(query)); }

Cursor Table::rows(std::vector<int64_t> ids) const {
    Cursor cursor;
    cursor.connection_ = connection_;
    cursor.schema_ = schema_;
    cursor.ids_ = std::move(ids);
    cursor.sql_ = "SELECT " + columnList(*schema_) + " FROM " + quotedName(name_) + " WHERE " + quotedName(schema_->idName) + " = ?";
    return cursor;
}

bool Cursor::next(Row& row) {
    while (next_ < ids_.size()) {
        Statement statement(*connection_, sql_, {ids_[next_++]});
        if (!statement.next()) continue;  // gone since the search
        readRow(statement, *schema_, row);
        return true;
    }
    return false;
}

int64_t Table::count(const Query& query) const {
    if (!query.where.empty() || query.ids || query.area) return static_cast<int64_t>(idsOf(query).size());
    Statement all(*connection_, "SELECT count(*) FROM " + quotedName(name_));
    all.next();
    return all.integer(0);
}

std::optional<Row> Table::get(int64_t id) const {
    Statement statement(*connection_, "SELECT " + columnList(*schema_) + " FROM " + quotedName(name_) + " WHERE " + quotedName(schema_->idName) + " = ?", {id});
    if (!statement.next()) return std::nullopt;
    Row row;
    readRow(statement, *schema_, row);
    return row;
}

int64_t Table::insert(const Row& row) {
    checkRow(*schema_, row);
    const bool hasShape = schema_->shape != ShapeKind::none;
    std::string places = "?";
    for (size_t i = 0; i < row.values.size() + hasShape; ++i) places += ", ?";
    Statement statement(*connection_, "INSERT INTO " + quotedName(name_) + " (" + columnList(*schema_) + ") VALUES (" + places + ")");
    int place = 1;
    statement.bind(place++, row.id != 0 ? Value(row.id) : Value());
    for (const Value& value : row.values) statement.bind(place++, value);
    if (hasShape) statement.bind(place, packed(row.shape, schema_->referenceId));
    statement.next();
    return row.id != 0 ? row.id : connection_->lastId();
}

void Table::update(const Row& row) {
    checkRow(*schema_, row);
    std::string sql;
    std::vector<Value> values;
    const auto set = [&](const std::string& name, Value value) {
        sql += (sql.empty() ? "" : ", ") + quotedName(name) + " = ?";
        values.push_back(std::move(value));
    };
    for (size_t i = 0; i < row.values.size(); ++i) set(schema_->fields[i].name, row.values[i]);
    if (schema_->shape != ShapeKind::none) set(schema_->shapeName, packed(row.shape, schema_->referenceId));
    values.push_back(row.id);
    connection_->run("UPDATE " + quotedName(name_) + " SET " + sql + " WHERE " + quotedName(schema_->idName) + " = ?", values);
    if (sqlite3_changes(connection_->handle()) == 0) fail(E_FAIL, "There is no row " + std::to_string(row.id) + " in " + name_ + ".");
}

void Table::remove(int64_t id) {
    connection_->run("DELETE FROM " + quotedName(name_) + " WHERE " + quotedName(schema_->idName) + " = ?", {id});
}
void Table::remove(const Query& query) {
    for (const int64_t id : idsOf(query)) remove(id);
}

void Table::addField(const Field& field) {
    if (schema_->find(field.name) >= 0) fail(E_INVALIDARG, "There is a field " + field.name + " already.");
    if (!field.nullable) fail(E_INVALIDARG, "A field that comes later must allow for rows without a value.");
    connection_->run("ALTER TABLE " + quotedName(name_) + " ADD COLUMN " + quotedName(field.name) + " " + sqlType(field));
    refresh();
}
void Table::addIndex(const std::string& field) {
    const int found = schema_->find(field);
    if (found < 0) fail(E_INVALIDARG, "There is no field " + field + " to index.");
    const std::string& name = schema_->fields[static_cast<size_t>(found)].name;
    connection_->run("CREATE INDEX IF NOT EXISTS " + quotedName("index_" + name_ + "_" + name) + " ON " + quotedName(name_) + " (" + quotedName(name) + ")");
}
void Table::refresh() { schema_ = readSchema(*connection_, name_); }

Database Table::database() const {
    Database base;
    base.connection_ = connection_;
    return base;
}

Box2 Table::extent() const {
    Box2 box;
    if (schema_->shape == ShapeKind::none) return box;
    Statement all(*connection_, "SELECT min(minx), min(miny), max(maxx), max(maxy) FROM " + quotedName(indexName(name_, *schema_)));
    if (all.next() && !isNull(all.value(0))) box = {numberOf(all.value(0)), numberOf(all.value(1)), numberOf(all.value(2)), numberOf(all.value(3))};
    return box;
}

Database Database::open(const std::string& path, Mode mode) {
    Database base;
    const bool fresh = !fileExists(path);
    if (fresh && mode != create) fail(STG_E_FILENOTFOUND, "There is no database " + path + ".");
    const int flags = mode == read ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE | (mode == create ? SQLITE_OPEN_CREATE : 0);
    base.connection_ = std::make_shared<Connection>(path, flags);
    // Readers go on reading while one writes, and a killed writer leaves the old state or the new.
    if (mode != read) base.connection_->run("PRAGMA journal_mode = WAL");
    if (mode == create) {
        Transaction all(base);
        for (const char* sql : packageTables) base.connection_->run(sql);
        all.commit();
    }
    return base;
}

Database Database::inMemory() {
    Database base;
    base.connection_ = std::make_shared<Connection>(":memory:", SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE);
    for (const char* sql : packageTables) base.connection_->run(sql);
    return base;
}

const std::string& Database::path() const { return connection_->path; }

std::vector<std::string> Database::tables() const {
    std::vector<std::string> names;
    for (Statement all(*connection_, "SELECT table_name FROM gpkg_contents WHERE data_type IN ('features', 'attributes') ORDER BY table_name"); all.next();)
        names.push_back(all.text(0));
    return names;
}

bool Database::has(std::string_view table) const {
    const std::vector<std::string> all = tables();
    return std::any_of(all.begin(), all.end(), [&](const std::string& name) { return equalNoCase(name, table); });
}

Table Database::table(std::string_view name) const {
    for (const std::string& known : tables())
        if (equalNoCase(known, name)) {
            Table table;
            table.connection_ = connection_;
            table.name_ = known;
            table.refresh();
            return table;
        }
    fail(E_FAIL, "There is no table " + std::string(name) + " in " + path() + ".");
}

Table Database::createTable(const std::string& name, const TableSchema& wanted) {
    if (name.empty() || name.size() > 200 || equalNoCase(name.substr(0, 5), "gpkg_") || equalNoCase(name.substr(0, 7), "sqlite_") || equalNoCase(name.substr(0, 6), "rtree_"))
        fail(E_INVALIDARG, "A table can't be called \"" + name + "\".");
    if (has(name)) fail(E_INVALIDARG, "There is a table " + name + " already.");
    Transaction all(*this);
    std::string sql = "CREATE TABLE " + quotedName(name) + " (" + quotedName(wanted.idName) + " INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL";
    const char* shapeType = nullptr;
    for (const auto& [kind, text] : shapeNames)
        if (!shapeType && kind == wanted.shape) shapeType = text;
    if (shapeType) sql += ", " + quotedName(wanted.shapeName) + " " + shapeType;
    for (const Field& field : wanted.fields) sql += ", " + quotedName(field.name) + " " + sqlType(field) + (field.nullable ? "" : " NOT NULL");
    connection_->run(sql + ")");
    const int64_t reference = shapeType ? referenceId(*connection_, wanted.reference) : 0;
    connection_->run("INSERT INTO gpkg_contents (table_name, data_type, identifier, srs_id) VALUES (?, ?, ?, ?)",
                     {name, std::string(shapeType ? "features" : "attributes"), name, shapeType ? Value(reference) : Value()});
    if (shapeType) {
        connection_->run("INSERT INTO gpkg_geometry_columns VALUES (?, ?, ?, ?, ?, 0)", {name, wanted.shapeName, std::string(shapeType), reference, int64_t{wanted.hasZ}});
        addSpatialIndex(*connection_, name, wanted);
    }
    all.commit();
    return table(name);
}

void Database::dropTable(const std::string& name) {
    const Table old = table(name);
    Transaction all(*this);
    if (old.schema().shape != ShapeKind::none) connection_->run("DROP TABLE IF EXISTS " + quotedName(indexName(old.name(), old.schema())));
    connection_->run("DROP TABLE " + quotedName(old.name()));
    for (const char* list : {"gpkg_extensions", "gpkg_geometry_columns", "gpkg_contents"}) connection_->run(std::string("DELETE FROM ") + list + " WHERE table_name = ?", {old.name()});
    all.commit();
}

Transaction::Transaction(const Database& database) : connection_(database.connection_) {
    connection_->run(connection_->depth == 0 ? "BEGIN IMMEDIATE" : "SAVEPOINT part" + std::to_string(connection_->depth));
    ++connection_->depth;
}
void Transaction::commit() {
    if (!open_) return;
    connection_->run(connection_->depth == 1 ? "COMMIT" : "RELEASE part" + std::to_string(connection_->depth - 1));
    --connection_->depth;
    open_ = false;
}
Transaction::~Transaction() {
    if (!open_) return;
    const std::string part = "part" + std::to_string(--connection_->depth);
    // The database may have taken everything back by itself (a full disk); then there is nothing left to do.
    const std::string sql = connection_->depth == 0 ? "ROLLBACK" : "ROLLBACK TO " + part + "; RELEASE " + part;
    sqlite3_exec(connection_->handle(), sql.c_str(), nullptr, nullptr, nullptr);
}

}  // namespace vexa
