// The files that a virtual raster shows. When one of them is replaced, the virtual raster's own file stays as it is, so
// whoever has it open looks at these, too.
#pragma once

#include "platform/core/file_stamp.h"

#include <optional>
#include <set>
#include <string>
#include <vector>

namespace vexa {

std::string identityOf(const std::string& path);  // the same text for a file, whatever path leads to it

// The rasters that the description of a virtual raster names; none if it can't be read.
std::optional<std::vector<std::string>> sourcesOf(const std::string& virtualRaster);

class FilesBelow {
public:
    FilesBelow() = default;
    explicit FilesBelow(const std::string& path);  // with those below virtual rasters among them

    // False if changes of some can't be noticed: those on servers aren't looked at, because each look would cost a
    // request, and folders hold further files.
    bool areKnown() const { return areKnown_; }
    size_t count() const { return files_.size(); }

    // Whether a file or one of its companions was changed, replaced, deleted or put back since this object was made.
    bool haveChanged() const { return hasChanged(false); }
    // The same without files that somebody may still be writing.
    bool areReplaced() const { return hasChanged(true); }

private:
    void addSources(const std::string& path, std::set<std::string>& files, std::set<std::string>& virtualRasters);
    bool hasChanged(bool onlyFinished) const;

    std::vector<std::string> files_;
    std::vector<FileStamp> stamps_;  // of each file and its companions
    bool areKnown_ = true;
};

}  // namespace vexa
