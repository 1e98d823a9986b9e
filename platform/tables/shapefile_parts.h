// Protects the files of a shapefile from damage while GDAL changes them. GDAL writes in place. When rows were deleted,
// it packs the files into copies, which then replace the attributes, the shapes and the index one after the other.
#pragma once

#include "platform/tables/locked_file.h"

#include <optional>
#include <string>

namespace vexa {

// The path of a part, in the same letter case as the shapefile's own extension.
std::string partOf(const std::string& path, const std::string& extension);

// Locks a shapefile for one writer or several readers. The lock is on the folder, since the files themselves may be
// replaced. If a killed process has left the files half packed, the lock's constructor completes that.
class ShapefileLock {
public:
    ShapefileLock(const std::string& path, LockedFile::Mode mode);
    ShapefileLock(const ShapefileLock&) = delete;

private:
    HeldFile folder_;
    std::optional<LockedFile> file_;  // for folders that can't be locked
};

// Reserves disk space before a file grows: if GDAL ran out of space, the shapefile would be unreadable.
void reserveRoom(const std::string& path, size_t more);
void checkRoomBeside(const std::string& path, size_t size);  // the same for new files

}  // namespace vexa
