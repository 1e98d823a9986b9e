// Changes of what a raster says of itself beside its pixels. They go into its companion file where the format lets that
// speak, else into a copy of the raster that takes its place: a full disk or a killed process leaves it as it was.
#pragma once

#include "platform/raster_store/gdal.h"

#include <functional>

namespace vexa {

struct FileChange {
    std::function<CPLErr(GDALDataset&)> make;
    std::function<bool(GDALDataset&)> isThere;                // asked of the raster as it is read afterwards
    bool dropsDerivedData = false;                            // statistics, histograms and pyramids are no longer true
    std::function<void(const std::string& path)> prepare;     // the companion, before GDAL reads it
    std::function<void(const std::string& path)> tellBeside;  // the companion, where the driver puts nothing there
    std::function<void(const std::string& path)> correct;     // the raster's own files, where the driver gets it wrong
};
// Raises E_NOTIMPL when the format can't keep it.
void changeFile(const std::string& path, const FileChange& change);

}  // namespace vexa
