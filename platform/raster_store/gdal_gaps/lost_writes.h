// Watches which writes of GDAL fail. Its drivers hold back the last bytes of a file until they close it, and few check
// the result. On a full disk they report success and leave a truncated file. So every local file that GDAL writes is
// watched, and code that has made a file asks here before it is used.
//
//     forgetLostWrites(draft);                // those of an earlier attempt
//     ...                                     // GDAL writes and closes
//     checkLostWrites(draft, "City.tif");     // raises an error that names the file as the user knows it
//
// The path of a raster includes all files with its stem, and that of a folder, which ends with '/', all files in it.
// The libraries of some formats write files themselves, which isn't noticed (see isWatched).
//
// The files are watched during forks, too: a forked process gets a position of its own in each of them. And the link from a
// TIFF file's header to its first directory is written last, so that a killed process leaves the old directory.
#pragma once

#include <string>

namespace vexa {

void watchWrites();  // call it once per process, before GDAL opens any file

// Call it when GDAL's threads couldn't compress a block, usually for lack of memory. It isn't known which file the
// block belonged to, so all files that are being written count as damaged.
void markAllWritesLost(int reason);

void forgetLostWrites(const std::string& path);
void checkLostWrites(const std::string& path, const std::string& name);
bool hasLostWrites(const std::string& path);
bool isWatched(const std::string& driver);

// Lets GDAL open files for changes on this thread only if they are in the raster's folder or below, as long as the
// object lives. A raster can be a text that names any file for its pixels or mask.
class ChangesBeside {
public:
    explicit ChangesBeside(const std::string& raster);
    ~ChangesBeside();
    ChangesBeside(const ChangesBeside&) = delete;
    bool allows(const char* path);
    const std::string& refusedPath() const { return refusedPath_; }  // the last path that was refused

private:
    const std::string folder_;
    std::string refusedPath_;
    ChangesBeside* const outerGuard_;
};

}  // namespace vexa
