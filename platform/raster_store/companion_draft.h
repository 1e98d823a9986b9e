// Lets GDAL make a companion file of a raster, such as pyramids or statistics. GDAL would write it in place, byte by
// byte. Here it works in another folder, on symbolic links to the raster's files, and the finished companion replaces
// the old one. If the disk has no links, as memory sticks, the folder is among the temporary files.
#pragma once

#include "platform/raster_store/gdal.h"
#include "platform/raster_store/save_folder.h"

#include <functional>

namespace vexa {

class CompanionDraft {
public:
    // `ending` is appended to the raster's name, such as ".ovr". `keep`: GDAL starts with a copy of the existing
    // companion.
    CompanionDraft(const std::string& raster, const std::string& ending, bool keep = false);

    // Calls `work` with the linked raster, which is open for reading. Deletes other new files: some drivers store what
    // they are told in a file of their own, such as a.prj, which isn't published.
    void write(const std::function<void(GDALDataset&)>& work);
    const std::string& linkedPath() const { return linkedPath_; }
    // Moves the new companion to its place. If GDAL made none, nothing happens, unless the work started with the old
    // companion: that is then deleted.
    void publish();

private:
    std::string raster_, linkedPath_;
    const bool keep_;
    SaveFolder save_;
    ScratchFileHelper scratchFile_;
    std::string newPath_;  // the path at which GDAL writes it
};

}  // namespace vexa
