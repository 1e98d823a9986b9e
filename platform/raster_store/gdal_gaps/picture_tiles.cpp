/*
 * Marks the tiles under a part as changed in GDAL's cache, and asks the SQLite database behind a
 * GeoPackage how its tiles are packed. The two jobs share no state. The constructor works through
 * GDAL's blocks alone, while hasLossyTiles sends two questions through answerTo: the first finds
 * the table, the second looks into its tiles.
 */
#include "platform/raster_store/gdal_gaps/picture_tiles.h"

#include <sqlite3.h>

#include <string>

namespace vexa {

WholeTiles::WholeTiles(GDALDataset& dataset, const CellWindow& part, const GdalErrors& errors) {
    const bool hasTiles = EQUAL(dataset.GetDriverName(), "GPKG") || EQUAL(dataset.GetDriverName(), "MBTiles");
    if (!hasTiles || dataset.GetRasterBand(dataset.GetRasterCount())->GetColorInterpretation() != GCI_AlphaBand) return;
    int width = 0, height = 0;
    dataset.GetRasterBand(1)->GetBlockSize(&width, &height);
    // The loops end before the first block that begins behind the part. With blocks of 256 rows,
    // rows 300 to 599 touch blocks 1 and 2, as block 3 begins at row 768.
    for (int64_t y = part.row / height; y * height < part.row + part.rows; ++y)
        for (int64_t x = part.column / width; x * width < part.column + part.columns; ++x)
            for (GDALRasterBand* band : dataset.GetBands()) {
                GDALRasterBlock* const block = band->GetLockedBlockRef(static_cast<int>(x), static_cast<int>(y));
                if (!block) errors.raise("can't be read", STG_E_READFAULT);
                blocks_.emplace_back(block)->MarkDirty();
            }
}

namespace {

// The first value of the answer as text; empty if there is none. `name` takes the place of %Q or %w.
std::string answerTo(const char* question, const std::string& name, sqlite3* database) {
    const std::unique_ptr<char, void (*)(void*)> text(sqlite3_mprintf(question, name.c_str(), name.c_str()),
                                                      sqlite3_free);
    sqlite3_stmt* statement = nullptr;
    sqlite3_prepare_v2(database, text.get(), -1, &statement, nullptr);
    const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> closing(statement, sqlite3_finalize);
    const bool hasRow = statement && sqlite3_step(statement) == SQLITE_ROW;
    const unsigned char* const value = hasRow ? sqlite3_column_text(statement, 0) : nullptr;
    // The text belongs to the statement, so it is copied before `closing` finalizes that. A
    // question that SQLite can't prepare, and a NULL, also give an empty answer.
    return value ? reinterpret_cast<const char*>(value) : "";
}

}  // namespace

// The longest table name that ends the description wins: if that ends with "city_roads", this
// table scores 10 and "roads" only 5.
bool hasLossyTiles(GDALDataset& dataset) {
    if (!EQUAL(dataset.GetDriverName(), "GPKG")) return false;
    auto* const database = static_cast<sqlite3*>(dataset.GetInternalHandle("SQLITE_HANDLE"));
    // The name of one of several rasters ends with that of its table.
    const std::string table = answerTo(
        "SELECT table_name FROM gpkg_contents WHERE data_type = 'tiles' ORDER BY "
        "(substr(%Q, -length(table_name)) = table_name) * length(table_name) DESC",
        dataset.GetDescription(), database);
    // A table without tiles has no greatest rowid, so the answer is empty and the result false.
    return answerTo(
               "SELECT max(substr(tile_data, 1, 4) <> x'89504E47') FROM (SELECT tile_data FROM \"%w\" WHERE rowid "
               ">= (SELECT max(rowid) / 2 FROM \"%w\") LIMIT 3)",
               table, database) == "1";
}

}  // namespace vexa
