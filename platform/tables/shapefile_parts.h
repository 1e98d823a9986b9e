// The files of a shapefile on the disk. GDAL changes them in place, and where rows are deleted it packs them into copies that
// then take their places one after the other: the attributes, the shapes, their index. Here they get what keeps them whole
// meanwhile.
#pragma once

#include "platform/tables/locked_file.h"

#include <optional>
#include <string>

namespace vexa {

// In the letter case that the shapefile's own extension has.
std::string partOf(const std::string& path, const std::string& extension);

// Held by one who writes, or by many who read. Its folder is locked: the files themselves may be replaced under a lock. What a
// killed process has left half packed is finished first.
class ShapefileLock {
public:
    ShapefileLock(const std::string& path, LockedFile::Mode mode);
    ShapefileLock(const ShapefileLock&) = delete;

private:
    HeldFile folder_;
    std::optional<LockedFile> file_;  // where folders can't be locked
};

// Takes room on the disk for what a file will grow by: where GDAL runs out of it, nobody can read the shapefile any more.
void reserveRoom(const std::string& path, size_t more);
void checkRoomBeside(const std::string& path, size_t size);  // for new files

}  // namespace vexa
