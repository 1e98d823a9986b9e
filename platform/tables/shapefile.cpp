#include "platform/tables/shapefile.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/file.h"
#include "platform/core/file_stamp.h"
#include "platform/geometry/wkb.h"
#include "platform/tables/code_page.h"
#include "platform/tables/dbf.h"
#include "platform/tables/dbf_changes.h"
#include "platform/tables/field_names.h"
#include "platform/tables/same_rows.h"
#include "platform/tables/shapefile_parts.h"

#include <ogrsf_frmts.h>

#include <filesystem>

namespace vexa {
namespace fs = std::filesystem;
namespace {

GDALDriver* driver() {
    RegisterOGRShape();  // repeated registration does no harm
    return GetGDALDriverManager()->GetDriverByName("ESRI Shapefile");
}

// Raises GDAL errors that were reported between the construction and `check`.
class GdalErrorCheck {
public:
    GdalErrorCheck() { CPLErrorReset(); }
    void check(const std::string& path, bool isWell = true) const {
        const std::string text = CPLGetLastErrorMsg();
        if (isWell && CPLGetLastErrorType() < CE_Failure) return;
        fail(E_FAIL, path + ": " + (text.empty() ? "the shapefile can't be used." : text));
    }

private:
    CPLErrorHandlerPusher quiet_{CPLQuietErrorHandler};
};

GDALDatasetUniquePtr openByGdal(const std::string& path, unsigned access, const std::string& codePage = "") {
    driver();
    const char* const drivers[] = {"ESRI Shapefile", nullptr};
    const std::string encoding = "ENCODING=" + codePage;
    const char* const options[] = {codePage.empty() ? nullptr : encoding.c_str(), nullptr};
    const GdalErrorCheck complaints;
    GDALDatasetUniquePtr file(GDALDataset::Open(path.c_str(), GDAL_OF_VECTOR | access, drivers, options));
    complaints.check(path, file && file->GetLayerCount() == 1);
    return file;
}

std::string knownCodePage(OGRLayer& layer) {
    const char* const page = layer.GetMetadataItem("SOURCE_ENCODING", "SHAPEFILE");
    return page ? page : "";
}

// Where GDAL knows no code page, it takes texts for UTF-8.
GDALDatasetUniquePtr open(const std::string& path, unsigned access) {
    GDALDatasetUniquePtr file = openByGdal(path, access);
    std::string table;
    if (!knownCodePage(*file->GetLayer(0)).empty() || !readFileIfThere(partOf(path, ".dbf"), table)) return file;
    const std::string codePage = codePageOf(partOf(path, ".dbf"), table).name;
    if (codePage.empty()) return file;
    file.reset();
    return openByGdal(path, access, codePage);
}

void close(GDALDatasetUniquePtr file, const std::string& path) {
    const GdalErrorCheck complaints;
    file->FlushCache(true);
    file.reset();
    complaints.check(path);
}

struct Kind {
    ShapeKind shape;
    OGRwkbGeometryType type;
};
constexpr Kind kinds[] = {{ShapeKind::point, wkbPoint},
                          {ShapeKind::multipoint, wkbMultiPoint},
                          {ShapeKind::line, wkbLineString},
                          {ShapeKind::polygon, wkbPolygon}};

std::unique_ptr<OGRFieldDefn> definitionOf(const Field& field, const std::string& name) {
    auto definition = std::make_unique<OGRFieldDefn>(name.c_str(), OFTString);
    switch (field.type) {
        case FieldType::smallInteger:
        case FieldType::integer: definition->SetType(OFTInteger); break;
        case FieldType::bigInteger: definition->SetType(OFTInteger64); break;
        case FieldType::single:
        case FieldType::real: definition->SetType(OFTReal); break;
        case FieldType::date: definition->SetType(OFTDate); break;
        case FieldType::blob:
        case FieldType::raster: fail(E_INVALIDARG, "A shapefile can't hold the bytes of " + field.name + ".");
        default: definition->SetWidth(std::clamp(field.length > 0 ? field.length : 254, 1, 254));
    }
    return definition;
}

Field fieldOf(const OGRFieldDefn& definition) {
    const std::string name = definition.GetNameRef();
    switch (definition.GetType()) {
        case OFTInteger: return {name, FieldType::integer};
        case OFTInteger64: return {name, FieldType::bigInteger};
        case OFTReal: return {name, FieldType::real};
        case OFTDate: return {.name = name, .type = FieldType::date, .wholeDays = true};
        default: return {name, FieldType::text, definition.GetWidth()};
    }
}

Value valueOf(const OGRFeature& feature, int i) {
    if (!feature.IsFieldSetAndNotNull(i)) return {};
    switch (feature.GetFieldDefnRef(i)->GetType()) {
        case OFTInteger:
        case OFTInteger64: return int64_t{feature.GetFieldAsInteger64(i)};
        case OFTReal: return feature.GetFieldAsDouble(i);
        case OFTDate: {
            int year = 0, month = 0, day = 0, none;
            feature.GetFieldAsDateTime(i, &year, &month, &day, &none, &none, &none, &none);
            char text[40];
            std::snprintf(text, sizeof text, "%04d-%02d-%02d", year, month, day);
            double days;
            return readDate(text, days) ? Value(std::string(text)) : Value();
        }
        default: return std::string(feature.GetFieldAsString(i));
    }
}

Shape shapeOf(const OGRGeometry* geometry) {
    if (!geometry || geometry->IsEmpty()) return {};
    std::vector<uint8_t> bytes(geometry->WkbSize());
    if (geometry->exportToWkb(wkbNDR, bytes.data(), wkbVariantIso) != OGRERR_NONE) fail(E_FAIL, "A shape is damaged.");
    return fromWkb(bytes);
}

Row rowOf(const OGRFeature& feature, size_t fields) {
    Row row{.shape = shapeOf(feature.GetGeometryRef())};
    for (int i = 0; i < feature.GetFieldCount() && row.values.size() < fields; ++i)
        row.values.push_back(valueOf(feature, i));
    row.values.resize(fields);
    return row;
}

size_t markOf(const Shape& shape) {
    const std::vector<uint8_t> bytes = shape.isEmpty() ? std::vector<uint8_t>() : toWkb(shape);
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

// The last state in which a row was the same in the table and the file, and the number of its record. New rows may be
// in records out of order, and others may have changed the record since.
struct SyncedRow {
    GIntBig record = 0;
    std::vector<Value> values;
    size_t shape = 0;

    SyncedRow(GIntBig record, const Row& row) : record(record), values(row.values), shape(markOf(row.shape)) {}
    RowMarks marks() const {
        size_t all = shape;
        for (const Value& value : values) all = all * 31 + std::hash<std::string>()(textOf(value));
        return {all, shape == markOf({}) ? all : shape};
    }
};
using Records = std::map<int64_t, SyncedRow>;  // by row id

struct Column {
    explicit Column(const OGRFieldDefn& field)
        : name(field.GetNameRef()),
          width(field.GetType() == OFTReal ? field.GetWidth() : 0),
          decimals(field.GetPrecision()) {}
    bool operator==(const Column& other) const { return name == other.name; }

    // GDAL rewrites all numbers of a row and cuts those that are too long. Losing decimals is acceptable, losing digits
    // before the point isn't. The point is a comma where the host's locale has one.
    void check(double number) const {
        const std::string text = CPLSPrintf("%.*f", decimals, number);
        if (width > 0 && std::min(text.find_first_of(".,"), text.size()) > static_cast<size_t>(width))
            fail(E_INVALIDARG, "The value " + numberText(number) + " doesn't fit the field " + name + ".");
    }

    std::string name;
    int width, decimals;  // for reals; columns of other types are wide enough
};

std::vector<Column> columnsOf(OGRLayer& layer) {
    std::vector<Column> columns;
    for (int i = 0; i < layer.GetLayerDefn()->GetFieldCount(); ++i)
        columns.emplace_back(*layer.GetLayerDefn()->GetFieldDefn(i));
    return columns;
}

struct OpenFile {
    const std::string path;
    std::vector<Column> columns;  // the columns that the table has
    Records records;
    // State of the files when the table last matched them; empty after changes by others.
    std::vector<FileStamp> stamps;

    std::vector<FileStamp> stampsNow() const { return {stampOf(path), stampOf(partOf(path, ".dbf"))}; }
    [[noreturn]] void failForColumns() const {
        fail(E_FAIL, "The table " + path + " has got other fields since it was opened.");
    }
    void checkColumns(OGRLayer& layer) const {
        const std::vector<Column> now = columnsOf(layer);
        if (now.size() < columns.size() || !std::equal(columns.begin(), columns.end(), now.begin())) failForColumns();
    }
    std::vector<std::pair<int64_t, SyncedRow>> matchRecords(OGRLayer& layer);
    void check(int64_t row, size_t field, const Value& value) const;
    void renew(Table table);
    void keep(const Table& table, const std::set<int64_t>& rows);

private:
    struct Written {
        Records changedRecords;  // without rows that failed, which are written again next time
        std::set<GIntBig> deletedRecords;
    };
    GDALDatasetUniquePtr openToChange(const Table& table, const std::set<int64_t>& rows) const;
    bool reserveForShapes(const Table& table, const std::set<int64_t>& rows) const;
    void reserveForValues(OGRLayer& layer, size_t rows, size_t newFields) const;
    void checkRoomToPack() const;
    void addFields(OGRLayer& layer, const std::vector<Field>& fields) const;
    Written write(OGRLayer& layer, const Table& table, const std::set<int64_t>& rows) const;
    void renumber(const std::set<GIntBig>& deletedRecords);
};

// Finds the record of each row after others have changed the file, and forgets rows that they have deleted. Returns the
// rows that they have changed or added; new ones have the id 0.
std::vector<std::pair<int64_t, SyncedRow>> OpenFile::matchRecords(OGRLayer& layer) {
    std::vector<std::pair<int64_t, SyncedRow>> oldRows(records.begin(), records.end()), news;
    std::ranges::sort(oldRows, {}, [](const auto& one) { return one.second.record; });
    std::vector<SyncedRow> newRows;
    for (const auto& feature : layer) newRows.emplace_back(feature->GetFID(), rowOf(*feature, columns.size()));
    std::vector<RowMarks> marks, marksNow;
    for (const auto& one : oldRows) marks.push_back(one.second.marks());
    for (const SyncedRow& one : newRows) marksNow.push_back(one.marks());
    const std::vector<size_t> places = placesBefore(marks, marksNow);
    records.clear();
    for (size_t i = 0; i < newRows.size(); ++i) {
        const bool isNew = places[i] == newRow;
        if (!isNew) oldRows[places[i]].second.record = newRows[i].record, records.insert(oldRows[places[i]]);
        if (isNew || marks[places[i]] != marksNow[i])
            news.emplace_back(isNew ? 0 : oldRows[places[i]].first, std::move(newRows[i]));
    }
    return news;
}

void OpenFile::check(int64_t row, size_t field, const Value& value) const {
    if (field >= columns.size() || columns[field].width == 0 || !isNumber(value)) return;
    const auto known = records.find(row);
    // Unchanged values needn't fit, because they aren't written. Rows that were read before the field was added have no
    // value for it.
    const bool stays =
        known != records.end() && field < known->second.values.size() && known->second.values[field] == value;
    if (!stays) columns[field].check(numberOf(value));
}

// Writes only values that were changed in the table; the file keeps the others.
void put(OGRFeature& feature, const Row& row, const SyncedRow* syncedRow) {
    for (size_t at = 0; at < row.values.size(); ++at) {
        const auto i = static_cast<int>(at);
        const Value& value = row.values[at];
        if (syncedRow && at < syncedRow->values.size() && value == syncedRow->values[at]) continue;
        if (value == valueOf(feature, i)) continue;  // keeps the number's text in the file
        if (isNull(value)) feature.SetFieldNull(i);
        else if (const auto* whole = std::get_if<int64_t>(&value)) feature.SetField(i, GIntBig{*whole});
        else if (const auto* real = std::get_if<double>(&value)) feature.SetField(i, *real);
        else feature.SetField(i, textOf(value).c_str());
    }
    for (int i = 0; i < feature.GetFieldCount(); ++i)
        if (feature.GetFieldDefnRef(i)->GetType() == OFTReal && feature.IsFieldSetAndNotNull(i))
            Column(*feature.GetFieldDefnRef(i)).check(feature.GetFieldAsDouble(i));
    if ((syncedRow && markOf(row.shape) == syncedRow->shape) || row.shape == shapeOf(feature.GetGeometryRef())) return;
    OGRGeometry* geometry = nullptr;
    if (!row.shape.isEmpty()) {
        const std::vector<uint8_t> bytes = toWkb(row.shape);
        if (OGRGeometryFactory::createFromWkb(bytes.data(), nullptr, &geometry, bytes.size(), wkbVariantIso) !=
            OGRERR_NONE)
            fail(E_FAIL, "The shape can't be written.");
    }
    feature.SetGeometryDirectly(geometry);
}

// Updates the table with changes that others have made to the file.
void OpenFile::renew(Table table) {
    if (stampsNow() == stamps) return;
    const ShapefileLock lock(path, LockedFile::read);
    const std::vector<FileStamp> newStamps = stampsNow();
    const GDALDatasetUniquePtr file = open(path, GDAL_OF_READONLY);
    OGRLayer& layer = *file->GetLayer(0);
    checkColumns(layer);
    const GdalErrorCheck complaints;
    auto news = matchRecords(layer);
    Transaction transaction(table.database());
    for (const int64_t id : table.idsOf({}))
        if (!records.contains(id)) table.remove(id);
    for (auto& [id, synced] : news) {
        const OGRFeatureUniquePtr feature(layer.GetFeature(synced.record));
        complaints.check(path, feature != nullptr);
        Row row = rowOf(*feature, columns.size());
        row.id = id;
        if (id) table.update(row);
        else id = table.insert(row);
        records.insert_or_assign(id, std::move(synced));
    }
    transaction.commit();
    stamps = newStamps;
}

// Whether rows or names of new fields have characters that the file's code page lacks. GDAL would replace them by "?".
bool exceedsCodePage(OGRLayer& layer, const Table& table, const std::set<int64_t>& rows, size_t oldFields) {
    const std::string page = knownCodePage(layer);
    const Recoder toPage(Recoder::utf8, page.empty() ? Recoder::utf8 : page);
    const auto lacks = [&](std::string text) { return !toPage.convert(text); };
    for (size_t i = oldFields; i < table.schema().fields.size(); ++i)
        if (lacks(table.schema().fields[i].name)) return true;
    for (const int64_t id : rows)
        if (const std::optional<Row> row = table.get(id))
            for (const Value& value : row->values)
                if (const auto* text = std::get_if<std::string>(&value); text && lacks(*text)) return true;
    return false;
}

// Opens the file for changes to these rows, after it has got a code page that has all their characters.
GDALDatasetUniquePtr OpenFile::openToChange(const Table& table, const std::set<int64_t>& rows) const {
    GDALDatasetUniquePtr file = open(path, GDAL_OF_UPDATE);
    if (!exceedsCodePage(*file->GetLayer(0), table, rows, columns.size())) return file;
    file.reset();
    recodeDbf(partOf(path, ".dbf"));
    return open(path, GDAL_OF_UPDATE);
}

// Returns whether the table has lost some of the rows.
bool OpenFile::reserveForShapes(const Table& table, const std::set<int64_t>& rows) const {
    size_t shapes = 0;
    bool deletes = false;
    for (const int64_t id : rows)
        if (const std::optional<Row> row = table.get(id)) shapes += 100 + 2 * toWkb(row->shape).size();
        else deletes = true;
    reserveRoom(path, shapes);
    reserveRoom(partOf(path, ".shx"), 8 * rows.size());
    return deletes;
}

void OpenFile::reserveForValues(OGRLayer& layer, size_t rows, size_t newFields) const {
    size_t width = 1;
    for (int i = 0; i < layer.GetLayerDefn()->GetFieldCount(); ++i)
        width += static_cast<size_t>(layer.GetLayerDefn()->GetFieldDefn(i)->GetWidth());
    const size_t added = 254 * newFields;
    reserveRoom(partOf(path, ".dbf"), (width + added) * rows + added * records.size());
}

// After rows were deleted, GDAL packs the files into copies.
void OpenFile::checkRoomToPack() const {
    size_t size = 1 << 16;
    for (const char* part : {".shp", ".shx", ".dbf"}) size += stampOf(partOf(path, part)).size;
    checkRoomBeside(path, size);
}

// Adds the fields that the table has got since it was opened.
void OpenFile::addFields(OGRLayer& layer, const std::vector<Field>& fields) const {
    FieldNames names(longestDbfName);
    const std::vector<Column> there = columnsOf(layer);
    for (size_t i = 0; i < fields.size(); ++i) {
        const std::string name = names.reserve(fields[i].name);
        if (i < columns.size()) continue;
        if (i < there.size() && there[i].name != name) failForColumns();
        if (i < there.size()) continue;  // was added by an earlier `keep` that failed later
        const GdalErrorCheck complaints;
        const auto definition = definitionOf(fields[i], name);
        complaints.check(path, layer.CreateField(definition.get()) == OGRERR_NONE);
    }
}

OpenFile::Written OpenFile::write(OGRLayer& layer, const Table& table, const std::set<int64_t>& rows) const {
    Written writtenRecords;
    for (const int64_t id : rows) {
        const auto known = records.find(id);
        const SyncedRow* const syncedRow = known == records.end() ? nullptr : &known->second;
        const std::optional<Row> row = table.get(id);
        const GdalErrorCheck complaints;
        if (!row) {
            if (!syncedRow) continue;  // added and removed since the last `keep`
            complaints.check(path, layer.DeleteFeature(syncedRow->record) == OGRERR_NONE);
            writtenRecords.deletedRecords.insert(syncedRow->record);
            continue;
        }
        const OGRFeatureUniquePtr feature(syncedRow ? layer.GetFeature(syncedRow->record)
                                                    : OGRFeature::CreateFeature(layer.GetLayerDefn()));
        complaints.check(path, feature != nullptr);
        put(*feature, *row, syncedRow);
        complaints.check(
            path, (syncedRow ? layer.SetFeature(feature.get()) : layer.CreateFeature(feature.get())) == OGRERR_NONE);
        writtenRecords.changedRecords.emplace(id, SyncedRow(feature->GetFID(), *row));
    }
    return writtenRecords;
}

// Packing has removed the gaps of all deleted records, including those of others, so records are numbered anew.
void OpenFile::renumber(const std::set<GIntBig>& deletedRecords) {
    std::erase_if(records, [&](const auto& one) { return deletedRecords.contains(one.second.record); });
    std::vector<GIntBig*> places;
    for (auto& [id, synced] : records) places.push_back(&synced.record);
    std::ranges::sort(places, {}, [](const GIntBig* place) { return *place; });
    for (size_t i = 0; i < places.size(); ++i) *places[i] = static_cast<GIntBig>(i);
}

// Writes rows of the table that were added, changed or removed.
void OpenFile::keep(const Table& table, const std::set<int64_t>& rows) {
    const ShapefileLock lock(path, LockedFile::write);
    const bool isOurs = stampsNow() == stamps;
    const bool deletes = reserveForShapes(table, rows);
    GDALDatasetUniquePtr file = openToChange(table, rows);
    OGRLayer& layer = *file->GetLayer(0);
    checkColumns(layer);
    if (!isOurs) {
        matchRecords(layer);
        stamps.clear();
    }
    const std::vector<Field>& fields = table.schema().fields;
    reserveForValues(layer, rows.size(), fields.size() - columns.size());
    if (deletes) checkRoomToPack();
    addFields(layer, fields);
    Written writtenRecords = write(layer, table, rows);
    columns = columnsOf(layer);
    columns.erase(columns.begin() + static_cast<ptrdiff_t>(fields.size()),
                  columns.end());  // others may have added more columns
    close(std::move(file), path);
    if (isOurs) stamps = stampsNow();
    for (auto& [id, synced] : writtenRecords.changedRecords) records.insert_or_assign(id, std::move(synced));
    if (!writtenRecords.deletedRecords.empty()) renumber(writtenRecords.deletedRecords);
}

}  // namespace

void createShapefile(const std::string& path, const TableSchema& schema) {
    FieldNames names(longestDbfName);
    // The fields are created before the file, so that invalid ones leave no files behind.
    std::vector<std::unique_ptr<OGRFieldDefn>> fields;
    for (const Field& field : schema.fields) fields.push_back(definitionOf(field, names.reserve(field.name)));
    checkRoomBeside(path, 1 << 16);
    const GdalErrorCheck complaints;
    const auto newPath = [&](const char* extension) { return fs::path(path).replace_extension(extension).string(); };
    replaceFile(newPath(".cpg"), "UTF-8");  // created before GDAL does so, as GDAL crashes when it can't
    GDALDatasetUniquePtr file(driver()->Create(newPath(".shp").c_str(), 0, 0, 0, GDT_Unknown, nullptr));
    complaints.check(path, file != nullptr);
    OGRwkbGeometryType type = wkbNone;
    for (const Kind& kind : kinds)
        if (kind.shape == schema.shape) type = schema.hasZ ? wkbSetZ(kind.type) : kind.type;
    char encoding[] = "ENCODING=UTF-8";
    char* options[] = {encoding, nullptr};
    OGRLayer* layer = file->CreateLayer(fs::path(path).stem().c_str(), nullptr, type, options);
    complaints.check(path, layer != nullptr);
    for (const auto& field : fields) complaints.check(path, layer->CreateField(field.get()) == OGRERR_NONE);
    close(std::move(file), path);
    for (const char* part : {".cpg", ".dbf", ".shx", ".shp"})  // GDAL creates lower-case extensions
        if (newPath(part) != partOf(path, part)) renameFile(newPath(part), partOf(path, part));
    if (schema.reference.isKnown()) replaceFile(partOf(path, ".prj"), schema.reference.prjText());
}

Table openShapefile(const std::string& path, std::span<const Field> fields) {
    const ShapefileLock lock(path, LockedFile::read);
    const GDALDatasetUniquePtr file = open(path, GDAL_OF_READONLY);
    OGRLayer& layer = *file->GetLayer(0);
    TableSchema schema;
    for (const Kind& kind : kinds)
        if (kind.type == wkbFlatten(layer.GetGeomType())) schema.shape = kind.shape;
    const bool hasPatches = layer.GetGeomType() == wkbUnknown;  // 3D surfaces, such as buildings
    if (hasPatches) schema.shape = ShapeKind::polygon;
    schema.hasZ = hasPatches || wkbHasZ(layer.GetGeomType());
    std::string reference;
    for (const char* end : {".prj", ".PRJ"})
        if (reference.empty()) readFileIfThere(fs::path(path).replace_extension(end).string(), reference);
    if (reference.starts_with("\xEF\xBB\xBF")) reference.erase(0, 3);  // some editors write a byte order mark
    if (!reference.empty()) schema.reference = SpatialReference::fromText(reference);
    FieldNames names;
    for (int i = 0; i < layer.GetLayerDefn()->GetFieldCount(); ++i) {
        schema.fields.push_back(fieldOf(*layer.GetLayerDefn()->GetFieldDefn(i)));
        const auto at = static_cast<size_t>(i);
        schema.fields.back().name = names.reserve(at < fields.size() ? fields[at].name : schema.fields.back().name);
    }
    schema.idName = names.reserve(schema.idName);
    schema.shapeName = names.reserve(schema.shapeName);
    Database base = Database::inMemory();
    Table table = base.createTable(fs::path(path).stem().string(), schema);
    const auto openFile = std::make_shared<OpenFile>(OpenFile{path, columnsOf(layer), {}, {}});
    openFile->stamps = openFile->stampsNow();
    {
        Transaction transaction(base);
        const GdalErrorCheck complaints;
        for (const auto& feature : layer) {
            Row row = rowOf(*feature, schema.fields.size());
            row.id = feature->GetFID() + 1;
            table.insert(row);
            openFile->records.emplace(row.id, SyncedRow(feature->GetFID(), row));
        }
        complaints.check(path);
        transaction.commit();
    }
    // The functions are owned by the connection, so they must not own it: a cycle would never be freed.
    base.keepBy([openFile, name = table.name()](
                    const Database& own, const std::set<int64_t>& rows) { openFile->keep(own.table(name), rows); },
                [openFile, name = table.name()](const Database& own) { openFile->renew(own.table(name)); },
                [openFile](int64_t row, size_t field, const Value& value) { openFile->check(row, field, value); });
    return table;
}

void checkShapefile(const std::string& path) {
    const ShapefileLock lock(path, LockedFile::read);
    openByGdal(path, GDAL_OF_READONLY);
}

void removeShapefile(const std::string& path) {
    // GDAL doesn't delete files with upper-case extensions, and reports success nevertheless. So all files are removed
    // here.
    for (const char* part : {".shp", ".shx", ".dbf", ".cpg", ".prj", ".qpj", ".qix", ".idm", ".ind", ".sbn", ".sbx"})
        removeFile(partOf(path, part));
}

}  // namespace vexa
