// A companion of a raster that GDAL makes, such as its pyramids or its statistics. GDAL writes it in place, byte by
// byte; here it works in a folder aside, on links to the raster's files, and the finished companion takes the place of
// the old one. Disks without links, such as memory sticks, get it from a folder among the temporary files.
#pragma once

#include "platform/raster_store/gdal.h"
#include "platform/raster_store/save_folder.h"

#include <functional>

namespace vexa {

class CompanionDraft {
public:
    // `ending`: what its name has behind that of the raster, ".ovr". `keep`: the work begins with a copy of
    // the old one.
    CompanionDraft(const std::string& raster, const std::string& ending, bool keep = false);

    // Work on the linked raster, which is open for reading.
    void write(const std::function<void(GDALDataset&)>& work);
    const std::string& linked() const { return linked_; }
    // Nothing happens when GDAL made no such file; the old one goes when the work began with it and left nothing to keep.
    void publish();

private:
    std::string raster_, linked_;
    const bool keep_;
    SaveFolder save_;
    ScratchFileHelper elsewhere_;
    std::string made_;  // where GDAL makes it
};

}  // namespace vexa
