// A transaction around GDAL's changes of a raster in a database, a GeoPackage. Other programs may have the database open
// and go on writing to it, so its file must never be replaced by a changed copy. Instead all changes take effect with
// `commit`. Without it, after an error, or if the process is killed, the raster is as it was.
//
//     DatabaseChange all(*dataset);  // right after the dataset was opened for changes
//     ... change it ...
//     all.commit();
//     dataset.reset();               // without a commit, this takes everything back
#pragma once

#include <string>

class GDALDataset;
struct sqlite3;

namespace vexa {

class DatabaseChange {
public:
    static bool canHold(const std::string& driver) { return driver == "GPKG"; }

    // Waits while others write to the database. Does nothing for rasters in plain files.
    explicit DatabaseChange(GDALDataset& dataset);
    DatabaseChange(const DatabaseChange&) = delete;
    void commit();

private:
    GDALDataset& dataset_;
    sqlite3* database_ = nullptr;
};

}  // namespace vexa
