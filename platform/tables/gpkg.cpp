/*
 * Maps tables to and from the metadata of a GeoPackage, keeping no state outside the database.
 * Reading starts at readSchema, which joins the metadata tables with the columns SQLite reports
 * and returns a schema with extra facts that isWorkedOut and hasAnyShapes later cast back to.
 * Writing goes through createPackageTable, which builds the column SQL, stores aliases, finds or
 * adds the spatial reference, registers the table and adds its index. It inserts into tables that
 * makePackage creates, so that must have run on a new database. Type and shape names come from two
 * shared lists whose order decides what is written.
 */
#include "platform/tables/gpkg.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"

#include <optional>

namespace vexa {
namespace {

// The name is compared without its length, so fieldOf has to test for "TEXT(38)" separately.
// Because blob stands before raster under the same name, a lookup gives blob, and readSchema turns
// it into raster by the MIME type.
struct TypeName {
    FieldType type;
    const char* sql;
};
// The first name of each type is used for writing; all are recognised.
constexpr TypeName typeNames[] = {
    {FieldType::smallInteger, "SMALLINT"}, {FieldType::integer, "MEDIUMINT"}, {FieldType::bigInteger, "INTEGER"},
    {FieldType::single, "FLOAT"},          {FieldType::real, "DOUBLE"},       {FieldType::text, "TEXT"},
    {FieldType::date, "DATETIME"},         {FieldType::blob, "BLOB"},         {FieldType::raster, "BLOB"},
    {FieldType::guid, "TEXT(38)"},         {FieldType::bigInteger, "INT"},    {FieldType::smallInteger, "TINYINT"},
    {FieldType::smallInteger, "BOOLEAN"},  {FieldType::real, "REAL"},         {FieldType::date, "DATE"}};

// For each kind the multipart name comes first, as createPackageTable writes the first match. The
// single-part names serve for reading, where readSchema also sets ofOnePart for them.
constexpr std::pair<ShapeKind, const char*> shapeNames[] = {
    {ShapeKind::point, "POINT"},          {ShapeKind::multipoint, "MULTIPOINT"}, {ShapeKind::line, "MULTILINESTRING"},
    {ShapeKind::polygon, "MULTIPOLYGON"}, {ShapeKind::line, "LINESTRING"},       {ShapeKind::polygon, "POLYGON"}};

// Runs once per database, since these statements fail on tables that exist. The row -1 must be
// there because referenceId returns -1 for an unknown reference and gpkg_contents refers to it.
constexpr const char* packageTables = R"(
PRAGMA application_id = 1196444487;
PRAGMA user_version = 10300;
CREATE TABLE gpkg_spatial_ref_sys (srs_name TEXT NOT NULL, srs_id INTEGER PRIMARY KEY, organization TEXT NOT NULL,
    organization_coordsys_id INTEGER NOT NULL, definition TEXT NOT NULL, description TEXT);
INSERT INTO gpkg_spatial_ref_sys VALUES
    ('Undefined cartesian SRS', -1, 'NONE', -1, 'undefined', 'undefined cartesian coordinate reference system'),
    ('Undefined geographic SRS', 0, 'NONE', 0, 'undefined', 'undefined geographic coordinate reference system'),
    ('WGS 84 geodetic', 4326, 'EPSG', 4326, 'GEOGCS["WGS 84",DATUM["WGS_1984",SPHEROID["WGS 84",6378137,298.257223563,AUTHORITY["EPSG","7030"]],AUTHORITY["EPSG","6326"]],PRIMEM["Greenwich",0,AUTHORITY["EPSG","8901"]],UNIT["degree",0.0174532925199433,AUTHORITY["EPSG","9122"]],AUTHORITY["EPSG","4326"]]',
     'longitude and latitude on the WGS 84 spheroid');
CREATE TABLE gpkg_contents (table_name TEXT NOT NULL PRIMARY KEY, data_type TEXT NOT NULL, identifier TEXT UNIQUE,
    description TEXT DEFAULT '', last_change DATETIME NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ','now')),
    min_x DOUBLE, min_y DOUBLE, max_x DOUBLE, max_y DOUBLE,
    srs_id INTEGER, CONSTRAINT fk_gc_r_srs_id FOREIGN KEY (srs_id) REFERENCES gpkg_spatial_ref_sys(srs_id));
)";

// Metadata tables that other programs create only when they need them.
constexpr const char* optionalTables = R"(
CREATE TABLE IF NOT EXISTS gpkg_geometry_columns (table_name TEXT NOT NULL, column_name TEXT NOT NULL,
    geometry_type_name TEXT NOT NULL, srs_id INTEGER NOT NULL, z TINYINT NOT NULL, m TINYINT NOT NULL,
    CONSTRAINT pk_geom_cols PRIMARY KEY (table_name, column_name), CONSTRAINT uk_gc_table_name UNIQUE (table_name),
    CONSTRAINT fk_gc_tn FOREIGN KEY (table_name) REFERENCES gpkg_contents(table_name),
    CONSTRAINT fk_gc_srs FOREIGN KEY (srs_id) REFERENCES gpkg_spatial_ref_sys(srs_id));
CREATE TABLE IF NOT EXISTS gpkg_extensions (table_name TEXT, column_name TEXT, extension_name TEXT NOT NULL, definition TEXT NOT NULL,
    scope TEXT NOT NULL, CONSTRAINT ge_tce UNIQUE (table_name, column_name, extension_name));
)";

// Splits a declared type into name and length: "TEXT(20)" gives the bare name "TEXT" and the
// length 20. A name that isn't in the list leaves the type that a new Field has.
Field fieldOf(const std::string& name, const std::string& type, bool nullable) {
    Field field{.name = name, .nullable = nullable};
    // Must come before the length is cut off, or a guid would be read as a text of 38 characters.
    if (equalNoCase(type, "TEXT(38)")) return field.type = FieldType::guid, field;
    const std::string_view bare = std::string_view(type).substr(0, type.find('('));
    for (const TypeName& known : typeNames)
        if (equalNoCase(bare, known.sql)) {
            field.type = known.type;
            break;
        }
    // DATE and DATETIME share one field type; this flag keeps them apart, and sqlType writes DATE
    // again because of it.
    field.wholeDays = equalNoCase(bare, "DATE");
    if (field.type == FieldType::text && bare.size() < type.size())
        field.length = std::atoi(type.c_str() + bare.size() + 1);
    return field;
}

// Looks through everything that sqlite_master lists, so views, indexes and virtual tables such as
// the spatial index are found too.
bool hasTable(Connection& base, const std::string& name) {
    return Statement(base, "SELECT 1 FROM sqlite_master WHERE name = ? COLLATE NOCASE", {name}).step();
}

// GeoPackages with the extension for newer WKT have an additional column for it, which must not be empty.
bool hasNewerTexts(Connection& base) {
    // Asked before the column is named in a statement, because SQLite refuses to prepare one with
    // an unknown column.
    return Statement(base, "SELECT 1 FROM pragma_table_info('gpkg_spatial_ref_sys') WHERE name = 'definition_12_063'")
        .step();
}

bool isNumbered(std::string_view authority) { return equalNoCase(authority, "EPSG") || equalNoCase(authority, "ESRI"); }

// Whether the system's code was assigned by an organisation other than EPSG and ESRI. With these two, the same number
// stands for another system or for none, as with the codes of planets.
bool isForeignCode(const SpatialReference& reference) {
    const std::string text = reference.text(), mark = "ID[\"";
    const size_t last = text.rfind(mark);  // the last id in the text is that of the whole system
    // Four characters are enough to compare: ID["EPSG",4326] gives EPSG, while
    // ID["IAU_2015",30100] gives IAU_ and counts as foreign. A text without any id isn't foreign.
    return last != std::string::npos && !isNumbered(text.substr(last + mark.size(), 4));
}

// Returns the srs_id under which the package holds the reference, and adds a row if there is none
// yet. Calling it again for the same system finds the first row, because the lookup uses the same
// values that the insert stores.
int32_t referenceId(Connection& base, const SpatialReference& reference) {
    if (!reference.isKnown()) return -1;
    // With a vertical system the code isn't sufficient, so the whole text is stored.
    const int64_t code = reference.verticalCode() || isForeignCode(reference) ? 0 : reference.code();
    const std::string text = code ? reference.prjText() : reference.text();
    // The number alone decides the organisation: 4326 is stored as EPSG, 102100 as ESRI.
    const std::string authority = !code ? "NONE" : code < 32768 ? "EPSG" : "ESRI";
    // Searches by organisation and number rather than by srs_id, since the row may have been
    // stored under a different id.
    Statement known(base,
                    code ? "SELECT srs_id FROM gpkg_spatial_ref_sys WHERE organization = ? COLLATE NOCASE AND "
                           "organization_coordsys_id = ?"
                         : "SELECT srs_id FROM gpkg_spatial_ref_sys WHERE definition = ?",
                    code ? std::vector<Value>{authority, code} : std::vector<Value>{text});
    if (known.step()) return static_cast<int32_t>(known.integer(0));
    int64_t id = code;
    // The code doubles as the row id while that id is free. Otherwise the row gets the next id
    // from 100000 up: a largest id of 4326 gives 100000, one of 102100 gives 102101.
    if (!code || Statement(base, "SELECT 1 FROM gpkg_spatial_ref_sys WHERE srs_id = ?", {code}).step()) {
        Statement last(base, "SELECT max(100000, max(srs_id) + 1) FROM gpkg_spatial_ref_sys");
        last.step();
        id = last.integer(0);
    }
    std::string columns = "srs_name, srs_id, organization, organization_coordsys_id, definition",
                places = "?, ?, ?, ?, ?";
    // Without a code the row's own id fills organization_coordsys_id, which can't be null.
    std::vector<Value> values{reference.name(), id, authority, code ? code : id, text};
    if (hasNewerTexts(base)) {
        columns += ", definition_12_063";
        places += ", ?";
        values.push_back(reference.text());
    }
    base.run("INSERT INTO gpkg_spatial_ref_sys (" + columns + ") VALUES (" + places + ")", values);
    return static_cast<int32_t>(id);
}

// The reverse of referenceId. Ids up to 0, ids without a row and undefined definitions all give an
// empty reference.
SpatialReference referenceOf(Connection& base, int64_t id) {
    if (id <= 0) return {};
    Statement row(base,
                  "SELECT organization, organization_coordsys_id, definition, srs_name FROM gpkg_spatial_ref_sys "
                  "WHERE srs_id = ?",
                  {id});
    // GDAL 3.10 gives layers without a reference one that stands for none.
    if (!row.step() || equalNoCase(row.text(3), "Undefined SRS")) return {};
    // The number is preferred to the stored text for EPSG and ESRI. A Failure is swallowed here so
    // that the text below gets its turn.
    if (isNumbered(row.text(0))) try {
            return SpatialReference::fromCode(static_cast<int>(row.integer(1)));
        } catch (const Failure&) {}  // the code is newer than the installed PROJ; the text defines the same system
    std::string text = row.text(2);
    // A definition of "undefined" may only mean that the system is given in the newer column, so
    // that one is consulted before giving up.
    if (equalNoCase(text, "undefined") && hasNewerTexts(base)) {
        Statement newer(base, "SELECT definition_12_063 FROM gpkg_spatial_ref_sys WHERE srs_id = ?", {id});
        newer.step();
        text = newer.text(0);
    }
    return equalNoCase(text, "undefined") ? SpatialReference() : SpatialReference::fromText(text);
}

// Creates the spatial index with triggers that update it, whichever program writes to the table.
void addSpatialIndex(Connection& base, const std::string& table, const TableSchema& schema) {
    // These names are quoted once here, as they are spliced into SQL that can't take bound
    // parameters.
    const std::string index = quotedName(indexName(table, schema)), t = quotedName(table),
                      c = quotedName(schema.shapeName), i = quotedName(schema.idName);
    // Appends the final "; END", so the text passed in must end with a statement that has no
    // semicolon. The suffix is added before quoting, to stay inside the quotes.
    const auto trigger = [&](const char* name, const std::string& rest) {
        base.run("CREATE TRIGGER " + quotedName(indexName(table, schema) + "_" + name) + " AFTER " + rest + "; END");
    };
    // The two conditions are opposites, so one update fires either the trigger that stores an
    // extent or the one that removes it. The ST_ functions aren't part of SQLite: a connection
    // that writes to the table must have them registered.
    const std::string hasShape = "(NEW." + c + " NOT NULL AND NOT ST_IsEmpty(NEW." + c + "))",
                      hasNoShape = "(NEW." + c + " ISNULL OR ST_IsEmpty(NEW." + c + "))";
    // The values follow the column order of the rtree table: both x limits, then both y limits.
    // REPLACE is needed because an updated row usually has an entry already.
    const std::string put = "INSERT OR REPLACE INTO " + index + " VALUES (NEW." + i + ", ST_MinX(NEW." + c +
                            "), ST_MaxX(NEW." + c + "), ST_MinY(NEW." + c + "), ST_MaxY(NEW." + c + "))";
    base.run("CREATE VIRTUAL TABLE " + index + " USING rtree(id, minx, maxx, miny, maxy)");
    trigger("insert", "INSERT ON " + t + " WHEN " + hasShape + " BEGIN " + put);
    // The first two update triggers handle a changed shape under an unchanged id: this one stores
    // the new extent, the next removes the entry when the shape became null or empty.
    trigger("update1",
            "UPDATE OF " + c + " ON " + t + " WHEN OLD." + i + " = NEW." + i + " AND " + hasShape + " BEGIN " + put);
    trigger("update2", "UPDATE OF " + c + " ON " + t + " WHEN OLD." + i + " = NEW." + i + " AND " + hasNoShape +
                           " BEGIN DELETE FROM " + index + " WHERE id = OLD." + i);
    // The last two handle a changed id, whichever column was set. The entry of the old id has to
    // go, or searches would lead to a row that no longer exists.
    trigger("update3", "UPDATE ON " + t + " WHEN OLD." + i + " != NEW." + i + " AND " + hasShape +
                           " BEGIN DELETE FROM " + index + " WHERE id = OLD." + i + "; " + put);
    trigger("update4", "UPDATE ON " + t + " WHEN OLD." + i + " != NEW." + i + " AND " + hasNoShape +
                           " BEGIN DELETE FROM " + index + " WHERE id IN (OLD." + i + ", NEW." + i + ")");
    trigger("delete",
            "DELETE ON " + t + " WHEN OLD." + c + " NOT NULL BEGIN DELETE FROM " + index + " WHERE id = OLD." + i);
    // The index starts empty and rows already in the table aren't added, so this suits a table
    // that was just created. The table gpkg_extensions must exist by now.
    base.run(
        "INSERT INTO gpkg_extensions VALUES (?, ?, 'gpkg_rtree_index', "
        "'http://www.geopackage.org/spec120/#extension_rtree', 'write-only')",
        {table, schema.shapeName});
}

}  // namespace

bool isPackage(Connection& base) { return hasTable(base, "gpkg_contents"); }

// Calling it again does nothing. A database with any content but no gpkg_contents is refused
// before the first change, so that metadata isn't mixed into foreign data.
void makePackage(Connection& base) {
    if (isPackage(base)) return;
    if (Statement(base, "SELECT 1 FROM sqlite_master").step())
        fail(E_FAIL, base.path + " is a database of another kind.");
    base.runScript(packageTables);
    base.runScript(optionalTables);
}

// The result is unquoted: hasTable compares it as it is, while SQL text needs quotedName around
// it. Table "places" with shape column "geom" gives "rtree_places_geom".
std::string indexName(const std::string& table, const TableSchema& schema) {
    return "rtree_" + table + "_" + schema.shapeName;
}

// Views and tables without row ids get numbers counted from 1 under the name in idName. They are
// worked out anew by each query and stored nowhere.
std::string rowsOf(const std::string& table, const TableSchema& schema) {
    if (!schema.isNumbered) return quotedName(table);
    return "(SELECT row_number() OVER () AS " + quotedName(schema.idName) + ", * FROM " + quotedName(table) + ")";
}

namespace {

// Whole days and text lengths come first, because the list would give DATETIME and a plain TEXT
// for them. A raster becomes BLOB, so describeColumn must record the difference.
std::string sqlType(const Field& field) {
    if (field.wholeDays) return "DATE";
    if (field.type == FieldType::text && field.length > 0) return "TEXT(" + std::to_string(field.length) + ")";
    for (const TypeName& name : typeNames)
        if (name.type == field.type) return name.sql;
    fail(E_INVALIDARG, "The field " + field.name + " is of a type that no table holds.");
}

// Reads constant defaults only. Expressions are left for the database to compute.
Value readDefault(const std::string& sql, const Field& field) {
    int64_t integer = 0;
    double number = 0;
    // The size check keeps a lone quote from passing as both the opening and the closing one.
    if (sql.size() > 1 && sql.front() == '\'' && sql.back() == '\'') {
        std::string text;
        // Walks between the outer quotes, so that 'it''s' gives it's.
        for (size_t i = 1; i + 1 < sql.size(); ++i) {
            text += sql[i];
            if (sql[i] == '\'') ++i;  // a doubled quote stands for one
        }
        return text;
    }
    // Integers are tried first, since readNumber gives a double: "5" stays an integer, except in a
    // real field, where it becomes 5.0.
    if (readInteger(sql, integer))
        return field.type == FieldType::real ? Value(static_cast<double>(integer)) : Value(integer);
    // Null tells readSchema that a default which is present isn't constant, such as
    // CURRENT_TIMESTAMP.
    return readNumber(sql, number) ? Value(number) : Value();
}
// Writes what readDefault reads back. Null gives no clause at all, and quotes within a text are
// doubled: it's becomes 'it''s'.
std::string defaultSql(const Value& value) {
    if (isNull(value)) return "";
    if (const auto* real = std::get_if<double>(&value)) return " DEFAULT " + numberText(*real);
    if (isNumber(value)) return " DEFAULT " + textOf(value);
    std::string text = " DEFAULT '";
    for (const char c : textOf(value)) text.append(c == '\'' ? 2 : 1, c);
    return text + "'";
}

// The script also registers both tables in gpkg_extensions, so that table has to exist before it
// runs. The MIME type is the mark by which readSchema tells rasters from other blobs.
constexpr const char *rasterMime = "application/x-vexa-raster", *dataColumns = R"(
CREATE TABLE gpkg_data_columns (table_name TEXT NOT NULL, column_name TEXT NOT NULL, name TEXT, title TEXT,
    description TEXT, mime_type TEXT, constraint_name TEXT, CONSTRAINT pk_gdc PRIMARY KEY (table_name, column_name),
    CONSTRAINT gdc_tn UNIQUE (table_name, name));
CREATE TABLE gpkg_data_column_constraints (constraint_name TEXT NOT NULL, constraint_type TEXT NOT NULL, value TEXT,
    min NUMERIC, min_is_inclusive BOOLEAN, max NUMERIC, max_is_inclusive BOOLEAN, description TEXT,
    CONSTRAINT gdcc_ntv UNIQUE (constraint_name, constraint_type, value));
INSERT INTO gpkg_extensions VALUES
    ('gpkg_data_columns', NULL, 'gpkg_schema', 'http://www.geopackage.org/spec121/#extension_schema', 'read-write'),
    ('gpkg_data_column_constraints', NULL, 'gpkg_schema', 'http://www.geopackage.org/spec121/#extension_schema',
     'read-write');
)";

}  // namespace

std::string columnSql(const Field& field) {
    return quotedName(field.name) + " " + sqlType(field) + (field.nullable ? "" : " NOT NULL") +
           defaultSql(field.defaultValue);
}

void describeColumn(Connection& base, const std::string& table, const Field& field) {
    const bool isRaster = field.type == FieldType::raster;
    // A raster needs its row even without an alias, as its column type is only BLOB.
    if (field.alias.empty() && !isRaster) return;
    if (!hasTable(base, "gpkg_data_columns")) {
        // Creates gpkg_extensions if needed, since the next script inserts into it.
        base.runScript(optionalTables);
        base.runScript(dataColumns);
    }
    // A missing alias is stored as null, not as an empty text: names must be unique within a
    // table, but SQLite lets nulls repeat.
    base.run("INSERT OR REPLACE INTO gpkg_data_columns (table_name, column_name, name, mime_type) VALUES (?, ?, ?, ?)",
             {table, field.name, field.alias.empty() ? Value() : Value(field.alias),
              isRaster ? Value(std::string(rasterMime)) : Value()});
}

namespace {

// What readSchema learns beyond a TableSchema. Copying it into a plain TableSchema drops these
// members, so code that needs them must keep the original object.
struct PackageSchema : TableSchema {
    bool ofAnyShape = false;
    std::vector<bool> isWorkedOut;  // for each field
};

}  // namespace

// The index is the position in schema.fields and must be below their number.
bool isWorkedOut(const TableSchema& schema, size_t field) {
    return static_cast<const PackageSchema&>(schema).isWorkedOut[field];
}

bool hasAnyShapes(const Table& table) {
    return static_cast<const PackageSchema&>(table.schema()).ofAnyShape;  // every table's schema comes from readSchema
}

std::shared_ptr<const TableSchema> readSchema(Connection& base, const std::string& table) {
    // SQLite recognises other tables by the number of their changes. Where a file with the same number was copied over an
    // open one, it still knows those of the old file, until it is told to forget them.
    if (!Statement(base, "SELECT 1 FROM pragma_table_info(?)", {table}).step())
        base.runScript("PRAGMA writable_schema = RESET");
    auto schema = std::make_shared<PackageSchema>();
    // Empty names mean "not found yet": the steps below test idName for it, and an empty shapeName
    // matches no column.
    schema->idName.clear();
    schema->shapeName.clear();
    // Stays unset without the metadata table, because a statement on a missing table can't be
    // prepared.
    std::optional<Statement> shapes;
    if (hasTable(base, "gpkg_geometry_columns"))
        shapes.emplace(
            base, "SELECT column_name, geometry_type_name, srs_id, z FROM gpkg_geometry_columns WHERE table_name = ?",
            std::vector<Value>{table});
    if (shapes && shapes->step()) {
        schema->shapeName = shapes->text(0);
        for (const auto& [kind, name] : shapeNames)
            if (schema->shape == ShapeKind::none && equalNoCase(name, shapes->text(1))) schema->shape = kind;
        // Any type of geometry: the rows decide.
        if (schema->shape == ShapeKind::none) schema->shape = ShapeKind::polygon;
        // Other unlisted names are read as polygon too, but only GEOMETRY sets this flag.
        schema->ofAnyShape = equalNoCase(shapes->text(1), "GEOMETRY");
        schema->ofOnePart = equalNoCase(shapes->text(1), "LINESTRING") || equalNoCase(shapes->text(1), "POLYGON");
        schema->referenceId = static_cast<int32_t>(shapes->integer(2));
        schema->reference = referenceOf(base, shapes->integer(2));
        schema->hasZ = shapes->integer(3) != 0;
        schema->hasSpatialIndex = hasTable(base, indexName(table, *schema));
    }
    // A column is the row id when it is the only key and an integer.
    Statement key(base, "SELECT min(name), min(type) FROM pragma_table_info(?) WHERE pk > 0 HAVING count(*) = 1",
                  {table});
    if (key.step() && equalNoCase(key.text(1), "INTEGER")) schema->idName = key.text(0);
    for (Statement columns(base, "PRAGMA table_info(" + quotedName(table) + ")"); columns.step();)
        if (const std::string name = columns.text(1); equalNoCase(name, schema->shapeName))
            schema->shapeName = name;  // the metadata table may spell it in other letter case
        else if (name != schema->idName) {
            Field& field = schema->fields.emplace_back(fieldOf(name, columns.text(2), columns.integer(3) == 0));
            const std::string sql = columns.text(4);
            field.defaultValue = readDefault(sql, field);
            // Added in step with the fields, so that both lists share their indexes.
            schema->isWorkedOut.push_back(!sql.empty() && isNull(field.defaultValue));
        }
    if (hasTable(base, "gpkg_data_columns"))
        for (Statement descriptions(
                 base, "SELECT column_name, name, mime_type FROM gpkg_data_columns WHERE table_name = ?", {table});
             descriptions.step();)
            if (const int field = schema->find(descriptions.text(0)); field >= 0) {
                Field& one = schema->fields[static_cast<size_t>(field)];
                one.alias = descriptions.text(1);
                if (one.type == FieldType::blob && descriptions.text(2) == rasterMime) one.type = FieldType::raster;
            }
    // Tables with a real key are done. The rest need one of SQLite's hidden names or numbers from
    // rowsOf.
    if (!schema->idName.empty()) return schema;
    // Views and tables created WITHOUT ROWID have no hidden row id, so their rows are numbered
    // instead, under the name chosen next.
    Statement kind(base, "SELECT type = 'view' OR wr FROM pragma_table_list(?)", {table});
    schema->isNumbered = kind.step() && kind.integer(0) != 0;
    for (const char* name : {"rowid", "_rowid_", "oid"})  // SQLite's names for the row id, unless a column has the name
        if (schema->idName.empty() && schema->find(name) < 0) schema->idName = name;
    if (schema->idName.empty()) fail(E_FAIL, "The rows of " + table + " can't be told apart.");
    return schema;
}

// Expects the metadata tables of makePackage. The order follows the foreign keys: the spatial
// reference is stored before gpkg_contents names it, and gpkg_contents before
// gpkg_geometry_columns.
void createPackageTable(Connection& base, const std::string& name, const TableSchema& schema) {
    // AUTOINCREMENT keeps SQLite from giving the id of a deleted row to a new one.
    std::string sql = "CREATE TABLE " + quotedName(name) + " (" + quotedName(schema.idName) +
                      " INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL";
    // Stays null for a table without shapes, which is then registered as "attributes" and gets no
    // geometry column or index.
    const char* shapeType = nullptr;
    for (const auto& [kind, text] : shapeNames)
        if (!shapeType && kind == schema.shape) shapeType = text;
    if (shapeType) sql += ", " + quotedName(schema.shapeName) + " " + shapeType;
    for (const Field& field : schema.fields) sql += ", " + columnSql(field);
    base.run(sql + ")");
    for (const Field& field : schema.fields) describeColumn(base, name, field);
    const int64_t reference = shapeType ? referenceId(base, schema.reference) : 0;
    base.run("INSERT INTO gpkg_contents (table_name, data_type, identifier, srs_id) VALUES (?, ?, ?, ?)",
             {name, std::string(shapeType ? "features" : "attributes"), name, shapeType ? Value(reference) : Value()});
    if (!shapeType) return;
    base.runScript(optionalTables);
    base.run("INSERT INTO gpkg_geometry_columns VALUES (?, ?, ?, ?, ?, 0)",
             {name, schema.shapeName, std::string(shapeType), reference, int64_t{schema.hasZ}});
    addSpatialIndex(base, name, schema);
}

// The index is a table of its own and wouldn't vanish with the main one, whereas SQLite drops the
// triggers itself. The schema should come from readSchema, which finds out whether there is an
// index.
void dropPackageTable(Connection& base, const std::string& name, const TableSchema& schema) {
    if (schema.hasSpatialIndex) base.run("DROP TABLE " + quotedName(indexName(name, schema)));
    base.run("DROP TABLE " + quotedName(name));
    // gpkg_contents comes last because rows of gpkg_geometry_columns refer to it. Lists that this
    // database lacks are skipped.
    for (const std::string list :
         {"gpkg_data_columns", "gpkg_extensions", "gpkg_ogr_contents", "gpkg_geometry_columns", "gpkg_contents"})
        if (hasTable(base, list)) base.run("DELETE FROM " + list + " WHERE table_name = ? COLLATE NOCASE", {name});
}

}  // namespace vexa
