// What GDAL couldn't write. Its drivers hold back the last bytes of a file until they close it, and few of them look whether
// that went well: on a full disk they report success and leave a cut file. So every local file that GDAL writes is watched,
// and who made it asks here before anybody relies on it.
//
//     forgetLostWrites(draft);                // of an earlier try
//     ...                                     // GDAL writes and closes
//     checkLostWrites(draft, "City.tif");     // raises, and names the file as its user knows it
//
// A raster stands for all files of its stem, and a folder, which ends with '/', for what it holds. What the libraries of
// some formats write by themselves isn't seen (`isWatched`).
#pragma once

#include <string>

namespace vexa {

void watchWrites();  // once a process, before GDAL opens files for us

// GDAL's threads couldn't pack a block, mostly for want of memory, and it is missing now in one of the files that are being
// written. Nobody knows in which, so all of them count as damaged.
void loseAnyWrite(int reason);

void forgetLostWrites(const std::string& path);
void checkLostWrites(const std::string& path, const std::string& name);
bool hasLostWrites(const std::string& path);
bool isWatched(const std::string& driver);

// A raster can be a text that names any file for its pixels, and so can its mask. While this lives, what GDAL opens for changes on
// this thread has to lie beside the raster, or below.
class ChangesBeside {
public:
    explicit ChangesBeside(const std::string& raster);
    ~ChangesBeside();
    ChangesBeside(const ChangesBeside&) = delete;
    bool allows(const char* path);
    const std::string& refused() const { return refused_; }  // the last of the others

private:
    const std::string folder_;
    std::string refused_;
    ChangesBeside* const around_;
};

}  // namespace vexa
