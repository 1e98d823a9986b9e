#include "platform/tables/shapefile.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/file.h"
#include "platform/core/file_stamp.h"
#include "platform/geometry/wkb.h"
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
    RegisterOGRShape();  // once is enough, more do no harm
    return GetGDALDriverManager()->GetDriverByName("ESRI Shapefile");
}

// What GDAL complains of between its making and `check` is raised.
class Complaints {
public:
    Complaints() { CPLErrorReset(); }
    void check(const std::string& path, bool isWell = true) const {
        const std::string text = CPLGetLastErrorMsg();
        if (isWell && CPLGetLastErrorType() < CE_Failure) return;
        fail(E_FAIL, path + ": " + (text.empty() ? "the shapefile can't be used." : text));
    }

private:
    CPLErrorHandlerPusher quiet_{CPLQuietErrorHandler};
};

GDALDatasetUniquePtr open(const std::string& path, unsigned access) {
    driver();
    const char* const drivers[] = {"ESRI Shapefile", nullptr};
    const Complaints complaints;
    GDALDatasetUniquePtr file(GDALDataset::Open(path.c_str(), GDAL_OF_VECTOR | access, drivers));
    complaints.check(path, file && file->GetLayerCount() == 1);
    return file;
}

void close(GDALDatasetUniquePtr file, const std::string& path) {
    const Complaints complaints;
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

// A row as the table and the file had it when they last met, and the record that it stands in: those that were added may
// not follow the ones that were read. Others may have changed the record since.
struct Met {
    GIntBig record = 0;
    std::vector<Value> values;
    size_t shape = 0;

    Met(GIntBig record, const Row& row) : record(record), values(row.values), shape(markOf(row.shape)) {}
    RowMarks marks() const {
        size_t all = shape;
        for (const Value& value : values) all = all * 31 + std::hash<std::string>()(textOf(value));
        return {all, shape == markOf({}) ? all : shape};
    }
};
using Records = std::map<int64_t, Met>;  // by the row's id

struct Column {
    explicit Column(const OGRFieldDefn& field)
        : name(field.GetNameRef()),
          width(field.GetType() == OFTReal ? field.GetWidth() : 0),
          decimals(field.GetPrecision()) {}
    bool operator==(const Column& other) const { return name == other.name; }

    // GDAL writes all numbers of a row anew, and cuts those that are too long: that may cost decimals, and nothing more.
    void check(double number) const {
        const std::string text = CPLSPrintf("%.*f", decimals, number);
        if (width > 0 && std::min(text.find('.'), text.size()) > static_cast<size_t>(width))
            fail(E_INVALIDARG, "The value " + numberText(number) + " doesn't fit the field " + name + ".");
    }

    std::string name;
    int width, decimals;  // of real numbers; others have all the room that they need
};

std::vector<Column> columnsOf(OGRLayer& layer) {
    std::vector<Column> columns;
    for (int i = 0; i < layer.GetLayerDefn()->GetFieldCount(); ++i)
        columns.emplace_back(*layer.GetLayerDefn()->GetFieldDefn(i));
    return columns;
}

struct OpenFile {
    const std::string path;
    std::vector<Column> columns;  // whose values the table has
    Records records;
    std::vector<FileStamp> stamps;  // when the table had all that the file has; none: others have changed it since

    std::vector<FileStamp> stampsNow() const { return {stampOf(path), stampOf(partOf(path, ".dbf"))}; }
    [[noreturn]] void failForColumns() const {
        fail(E_FAIL, "The table " + path + " has got other fields since it was opened.");
    }
    void checkColumns(OGRLayer& layer) const {
        const std::vector<Column> now = columnsOf(layer);
        if (now.size() < columns.size() || !std::equal(columns.begin(), columns.end(), now.begin())) failForColumns();
    }
    std::vector<std::pair<int64_t, Met>> findAgain(OGRLayer& layer);
    void check(int64_t row, size_t field, const Value& value) const;
    void renew(Table table);
    void keep(const Table& table, const std::set<int64_t>& rows);
};

// The record of each row, after others have changed the file. Rows that they have deleted are forgotten; those that they have
// changed or added come back as they are now, the new ones with the id 0.
std::vector<std::pair<int64_t, Met>> OpenFile::findAgain(OGRLayer& layer) {
    std::vector<std::pair<int64_t, Met>> before(records.begin(), records.end()), news;
    std::ranges::sort(before, {}, [](const auto& one) { return one.second.record; });
    std::vector<Met> now;
    for (const auto& feature : layer) now.emplace_back(feature->GetFID(), rowOf(*feature, columns.size()));
    std::vector<RowMarks> marks, marksNow;
    for (const auto& one : before) marks.push_back(one.second.marks());
    for (const Met& one : now) marksNow.push_back(one.marks());
    const std::vector<size_t> places = placesBefore(marks, marksNow);
    records.clear();
    for (size_t i = 0; i < now.size(); ++i) {
        const bool isNew = places[i] == newRow;
        if (!isNew) before[places[i]].second.record = now[i].record, records.insert(before[places[i]]);
        if (isNew || marks[places[i]] != marksNow[i])
            news.emplace_back(isNew ? 0 : before[places[i]].first, std::move(now[i]));
    }
    return news;
}

void OpenFile::check(int64_t row, size_t field, const Value& value) const {
    if (field >= columns.size() || columns[field].width == 0 || !isNumber(value)) return;
    const auto known = records.find(row);
    // Rows that were read before the field was added have no value for it.
    const bool stays =
        known != records.end() && field < known->second.values.size() && known->second.values[field] == value;
    if (!stays) columns[field].check(numberOf(value));
}

// What wasn't changed in the table stays as the file has it.
void put(OGRFeature& feature, const Row& row, const Met* met) {
    for (size_t at = 0; at < row.values.size(); ++at) {
        const auto i = static_cast<int>(at);
        const Value& value = row.values[at];
        if (met && at < met->values.size() && value == met->values[at]) continue;
        if (value == valueOf(feature, i)) continue;  // keeps its text as it is
        if (isNull(value)) feature.SetFieldNull(i);
        else if (const auto* whole = std::get_if<int64_t>(&value)) feature.SetField(i, GIntBig{*whole});
        else if (const auto* real = std::get_if<double>(&value)) feature.SetField(i, *real);
        else feature.SetField(i, textOf(value).c_str());
    }
    for (int i = 0; i < feature.GetFieldCount(); ++i)
        if (feature.GetFieldDefnRef(i)->GetType() == OFTReal && feature.IsFieldSetAndNotNull(i))
            Column(*feature.GetFieldDefnRef(i)).check(feature.GetFieldAsDouble(i));
    if ((met && markOf(row.shape) == met->shape) || row.shape == shapeOf(feature.GetGeometryRef())) return;
    OGRGeometry* geometry = nullptr;
    if (!row.shape.isEmpty()) {
        const std::vector<uint8_t> bytes = toWkb(row.shape);
        if (OGRGeometryFactory::createFromWkb(bytes.data(), nullptr, &geometry, bytes.size(), wkbVariantIso) !=
            OGRERR_NONE)
            fail(E_FAIL, "The shape can't be written.");
    }
    feature.SetGeometryDirectly(geometry);
}

// Brings the table to what others have made of the file.
void OpenFile::renew(Table table) {
    if (stampsNow() == stamps) return;
    const ShapefileLock lock(path, LockedFile::read);
    const std::vector<FileStamp> now = stampsNow();
    const GDALDatasetUniquePtr file = open(path, GDAL_OF_READONLY);
    OGRLayer& layer = *file->GetLayer(0);
    checkColumns(layer);
    const Complaints complaints;
    auto news = findAgain(layer);
    Transaction all(table.database());
    for (const int64_t id : table.idsOf({}))
        if (!records.contains(id)) table.remove(id);
    for (auto& [id, met] : news) {
        const OGRFeatureUniquePtr feature(layer.GetFeature(met.record));
        complaints.check(path, feature != nullptr);
        Row row = rowOf(*feature, columns.size());
        row.id = id;
        if (id) table.update(row);
        else id = table.insert(row);
        records.insert_or_assign(id, std::move(met));
    }
    all.commit();
    stamps = now;
}

// Whether rows, or the names of new fields, have letters that the code page of the attributes lacks: GDAL would write "?".
bool lacksLetters(OGRLayer& layer, const Table& table, const std::set<int64_t>& rows, size_t oldFields) {
    const char* const page = layer.GetMetadataItem("SOURCE_ENCODING", "SHAPEFILE");
    const Recoder way(Recoder::utf8, page && *page ? page : Recoder::utf8);
    const auto lacks = [&](std::string text) { return !way.convert(text); };
    for (size_t i = oldFields; i < table.schema().fields.size(); ++i)
        if (lacks(table.schema().fields[i].name)) return true;
    for (const int64_t id : rows)
        if (const std::optional<Row> row = table.get(id))
            for (const Value& value : row->values)
                if (const auto* text = std::get_if<std::string>(&value); text && lacks(*text)) return true;
    return false;
}

void OpenFile::keep(const Table& table, const std::set<int64_t>& rows) {
    const ShapefileLock lock(path, LockedFile::write);
    const bool isOurs = stampsNow() == stamps;
    size_t shapes = 0;
    bool deletes = false;
    for (const int64_t id : rows)
        if (const std::optional<Row> row = table.get(id)) shapes += 100 + 2 * toWkb(row->shape).size();
        else deletes = true;
    reserveRoom(path, shapes);
    reserveRoom(partOf(path, ".shx"), 8 * rows.size());
    GDALDatasetUniquePtr file = open(path, GDAL_OF_UPDATE);
    if (lacksLetters(*file->GetLayer(0), table, rows, columns.size())) {
        file.reset();
        recodeDbf(partOf(path, ".dbf"));
        file = open(path, GDAL_OF_UPDATE);
    }
    OGRLayer& layer = *file->GetLayer(0);
    checkColumns(layer);
    if (!isOurs) {
        findAgain(layer);
        stamps.clear();
    }
    const std::vector<Field>& fields = table.schema().fields;
    size_t width = 1;
    for (int i = 0; i < layer.GetLayerDefn()->GetFieldCount(); ++i)
        width += static_cast<size_t>(layer.GetLayerDefn()->GetFieldDefn(i)->GetWidth());
    const size_t added = 254 * (fields.size() - columns.size());
    reserveRoom(partOf(path, ".dbf"), (width + added) * rows.size() + added * records.size());
    if (deletes) {  // they are packed into copies then
        size_t size = 1 << 16;
        for (const char* part : {".shp", ".shx", ".dbf"}) size += stampOf(partOf(path, part)).size;
        checkRoomBeside(path, size);
    }
    FieldNames names(longestDbfName);
    const std::vector<Column> there = columnsOf(layer);
    for (size_t i = 0; i < fields.size(); ++i) {
        const std::string name = names.take(fields[i].name);
        if (i < columns.size()) continue;
        if (i < there.size() && there[i].name != name) failForColumns();
        if (i < there.size()) continue;  // since a change that failed later
        const Complaints complaints;
        const auto definition = definitionOf(fields[i], name);
        complaints.check(path, layer.CreateField(definition.get()) == OGRERR_NONE);
    }
    std::set<GIntBig> gone;
    Records changed;  // what fails hasn't met, and is written the next time
    for (const int64_t id : rows) {
        const auto known = records.find(id);
        const Met* const met = known == records.end() ? nullptr : &known->second;
        const std::optional<Row> row = table.get(id);
        const Complaints complaints;
        if (!row) {
            if (!met) continue;  // came and went
            complaints.check(path, layer.DeleteFeature(met->record) == OGRERR_NONE);
            gone.insert(met->record);
            continue;
        }
        const OGRFeatureUniquePtr feature(met ? layer.GetFeature(met->record)
                                              : OGRFeature::CreateFeature(layer.GetLayerDefn()));
        complaints.check(path, feature != nullptr);
        put(*feature, *row, met);
        complaints.check(path,
                         (met ? layer.SetFeature(feature.get()) : layer.CreateFeature(feature.get())) == OGRERR_NONE);
        changed.emplace(id, Met(feature->GetFID(), *row));
    }
    columns = columnsOf(layer);
    columns.erase(columns.begin() + static_cast<ptrdiff_t>(fields.size()),
                  columns.end());  // others may have added more
    close(std::move(file), path);
    if (isOurs) stamps = stampsNow();
    for (auto& [id, met] : changed) records.insert_or_assign(id, std::move(met));
    if (gone.empty()) return;
    std::erase_if(records, [&](const auto& one) { return gone.contains(one.second.record); });
    // The files have closed all gaps, also those that others had left.
    std::vector<GIntBig*> places;
    for (auto& [id, met] : records) places.push_back(&met.record);
    std::ranges::sort(places, {}, [](const GIntBig* place) { return *place; });
    for (size_t i = 0; i < places.size(); ++i) *places[i] = static_cast<GIntBig>(i);
}

}  // namespace

void createShapefile(const std::string& path, const TableSchema& schema) {
    FieldNames names(longestDbfName);
    std::vector<std::unique_ptr<OGRFieldDefn>> fields;  // refused ones leave no files behind
    for (const Field& field : schema.fields) fields.push_back(definitionOf(field, names.take(field.name)));
    checkRoomBeside(path, 1 << 16);
    const Complaints complaints;
    const auto made = [&](const char* extension) { return fs::path(path).replace_extension(extension).string(); };
    replaceFile(made(".cpg"), "UTF-8");  // GDAL crashes when it can't make it
    GDALDatasetUniquePtr file(driver()->Create(made(".shp").c_str(), 0, 0, 0, GDT_Unknown, nullptr));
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
    for (const char* part : {".cpg", ".dbf", ".shx", ".shp"})  // GDAL's names have small letters
        if (made(part) != partOf(path, part)) renameFile(made(part), partOf(path, part));
    if (schema.reference.isKnown()) replaceFile(partOf(path, ".prj"), schema.reference.prjText());
}

Table openShapefile(const std::string& path, std::span<const Field> fields) {
    const ShapefileLock lock(path, LockedFile::read);
    const GDALDatasetUniquePtr file = open(path, GDAL_OF_READONLY);
    OGRLayer& layer = *file->GetLayer(0);
    TableSchema schema;
    for (const Kind& kind : kinds)
        if (kind.type == wkbFlatten(layer.GetGeomType())) schema.shape = kind.shape;
    const bool hasPatches = layer.GetGeomType() == wkbUnknown;  // surfaces in space, such as buildings
    if (hasPatches) schema.shape = ShapeKind::polygon;
    schema.hasZ = hasPatches || wkbHasZ(layer.GetGeomType());
    std::string reference;
    for (const char* end : {".prj", ".PRJ"})
        if (reference.empty()) readFileIfThere(fs::path(path).replace_extension(end).string(), reference);
    if (reference.starts_with("\xEF\xBB\xBF")) reference.erase(0, 3);  // editors put a mark before it
    if (!reference.empty()) schema.reference = SpatialReference::fromText(reference);
    FieldNames names;
    for (int i = 0; i < layer.GetLayerDefn()->GetFieldCount(); ++i) {
        schema.fields.push_back(fieldOf(*layer.GetLayerDefn()->GetFieldDefn(i)));
        const auto at = static_cast<size_t>(i);
        schema.fields.back().name = names.take(at < fields.size() ? fields[at].name : schema.fields.back().name);
    }
    schema.idName = names.take(schema.idName), schema.shapeName = names.take(schema.shapeName);
    Database base = Database::inMemory();
    Table table = base.createTable(fs::path(path).stem().string(), schema);
    const auto known = std::make_shared<OpenFile>(OpenFile{path, columnsOf(layer), {}, {}});
    known->stamps = known->stampsNow();
    {
        Transaction all(base);
        const Complaints complaints;
        for (const auto& feature : layer) {
            Row row = rowOf(*feature, schema.fields.size());
            row.id = feature->GetFID() + 1;
            table.insert(row);
            known->records.emplace(row.id, Met(feature->GetFID(), row));
        }
        complaints.check(path);
        all.commit();
    }
    // The connection holds the ways, so they must not hold the connection.
    base.keepBy([known, name = table.name()](const Database& own,
                                             const std::set<int64_t>& rows) { known->keep(own.table(name), rows); },
                [known, name = table.name()](const Database& own) { known->renew(own.table(name)); },
                [known](int64_t row, size_t field, const Value& value) { known->check(row, field, value); });
    return table;
}

void checkShapefile(const std::string& path) {
    const ShapefileLock lock(path, LockedFile::read);
    open(path, GDAL_OF_READONLY);
}

void removeShapefile(const std::string& path) {
    // GDAL would leave those whose names have capitals, and call it a success.
    for (const char* part : {".shp", ".shx", ".dbf", ".cpg", ".prj", ".qpj", ".qix", ".idm", ".ind", ".sbn", ".sbx"})
        removeFile(partOf(path, part));
}

}  // namespace vexa
