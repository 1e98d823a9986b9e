#include "platform/mosaic/new_mosaic_file.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "platform/tables/table.h"

namespace vexa {
namespace {

TableSchema catalogSchema(const SpatialReference& reference) {
    return {.fields = {{"Raster", FieldType::raster},
                       {"Name", FieldType::text},
                       {"LowPS", FieldType::real},  // the finest and the coarsest cell size of the image
                       {"HighPS", FieldType::real},
                       {"MinPS", FieldType::real},  // read by other programs; here a MaxPS of 0 hides the image
                       {"MaxPS", FieldType::real},
                       {"Category", FieldType::integer},
                       {"AcquisitionDate", FieldType::date},
                       {"ItemTS", FieldType::real}},  // when its colours were last corrected
            .shape = ShapeKind::polygon,
            .reference = reference};
}

TableSchema stereoSchema(const SpatialReference& reference) {
    TableSchema schema{.shape = ShapeKind::polygon, .reference = reference};
    for (const char* name : {"ImageID1", "ImageID2"}) schema.fields.push_back({name, FieldType::integer});
    for (const char* name : {"StereoID1", "StereoID2"}) schema.fields.push_back({name, FieldType::text, 50});
    for (const char* name : {"Overlap", "Angle", "DiffGSD", "DiffOP", "AdjustmentQuality", "ObliquenessAngle"})
        schema.fields.push_back({name, FieldType::real});
    schema.fields.push_back({"Used", FieldType::integer});
    return schema;
}

void checkName(const std::string& path) {
    if (!hasExtension(path, ".qmd") || stemOf(path).empty())
        fail(E_INVALIDARG, "The file of a mosaic dataset is called like \"City.qmd\", not \"" + path + "\".");
}

}  // namespace

NewMosaicFile::NewMosaicFile(const std::string& path, const SpatialReference& reference)
    : path_(path), draft_((checkName(path), Draft::folderFor(path))) {
    const std::string prefix = "QMD_" + stemOf(path);
    Database base = Database::open(draftPath(), Database::create);
    {
        Transaction transaction(base);
        const Table catalog = base.createTable(prefix + "_CAT", catalogSchema(reference));
        base.createTable(prefix + "_STR", stereoSchema(reference));
        Table values = base.createTable(prefix + "_DEF", {.fields = {{"Name", FieldType::text, 0, false}, {"Value"}}});
        Table boundary = base.createTable(prefix + "_BND", {.shape = ShapeKind::polygon, .reference = reference});
        boundary.emptyOnChangeOf(catalog, {catalog.schema().shapeName, "Category"});
        for (const auto& [name, value] : {std::pair("Operator", "1"), {"OrderField", "MinPS"}, {"Ascending", "1"}})
            values.insert({0, {name, value}, {}});
        transaction.commit();
    }
    base.flush();  // writes SQLite's log into the file that will be moved; a full disk raises an error here
}

std::string NewMosaicFile::draftPath() const { return joinPath(draft_.path(), splitPath(path_).name); }

bool NewMosaicFile::publish() const {
    // A dataset that was deleted while it was open leaves its log. SQLite would replay it into the new one, so it is
    // removed first.
    for (const char* log : {"-wal", "-shm", "-journal"})
        if (!fileExists(path_)) removeFile(path_ + log);
    return renameIfFree(draftPath(), path_);
}

}  // namespace vexa
