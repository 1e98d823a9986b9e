// Changes a raster's metadata, such as its georeference. The change goes into the .aux.xml file if the format gives
// that precedence, otherwise into a copy that then replaces the raster, or into the database itself. A full disk or a
// killed process leaves the raster as it was.
//
// A raster that this process has created (created_rasters.h) is changed itself, and its .aux.xml file only gets what the
// format can't hold: whoever passes the file on may leave that one behind. TIFF files are then changed in place.
#pragma once

#include "platform/raster_store/gdal.h"

#include <functional>

namespace vexa {

struct FileChange {
    std::function<CPLErr(GDALDataset&)> make;
    std::function<bool(GDALDataset&)> isThere;  // checks the change on the newly opened raster
    // Deletes statistics, histograms and pyramids, which the change makes invalid.
    bool dropsDerivedData = false;
    bool staysBeside = false;                                 // also for a raster that this process has created
    std::function<void(const std::string& path)> prepare;     // changes the companion before GDAL reads it
    std::function<void(const std::string& path)> tellBeside;  // changes the companion if the driver doesn't write to it
    // Mends the raster's own files after drivers that write them wrong.
    std::function<void(const std::string& path)> correct;
};
// Raises E_NOTIMPL when the format can't hold the change.
void changeFile(const std::string& path, const FileChange& change);

}  // namespace vexa
