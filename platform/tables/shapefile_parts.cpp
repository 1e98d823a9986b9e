#include "platform/tables/shapefile_parts.h"

#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/file_stamp.h"
#include "platform/tables/dbf_layout.h"

#include <algorithm>
#include <filesystem>
#include <sys/file.h>

namespace vexa {
namespace fs = std::filesystem;
namespace {

// The name that GDAL gives to a packed file.
std::string packedPart(const std::string& path, const char* extension) {
    return fs::path(path).replace_extension().string() + "_packed" + extension;
}

// Whether a process was killed after some packed files had replaced the old ones, but not all. An unrelated shapefile
// may have the name of the packed files: it has other attributes, at least as many shapes, or a reference.
bool isHalfPacked(const std::string& path) {
    const bool dbfIsThere = fileExists(partOf(path, ".dbf")), dbfIsLeft = fileExists(packedPart(path, ".dbf"));
    const size_t index = stampOf(packedPart(path, ".shx")).size, oldIndex = stampOf(partOf(path, ".shx")).size;
    if (index < 100 || dbfIsThere == dbfIsLeft || (oldIndex > 0 && oldIndex <= index) ||
        fileExists(packedPart(path, ".prj")))
        return false;
    const std::string dbf = dbfIsThere ? partOf(path, ".dbf") : packedPart(path, ".dbf");
    return DbfLayout::of(dbf, LockedFile(dbf, LockedFile::read).bytes(65536)).count == (index - 100) / 8;
}

void finishPacking(const std::string& path) {
    for (const char* extension : {".dbf", ".shp", ".shx"})
        if (const std::string packed = packedPart(path, extension); fileExists(packed))
            renameFile(packed, partOf(path, extension));
}

void reserve(int file, size_t from, size_t more, const std::string& name) {
    const bool isDone =
        file >= 0 && ::fallocate(file, FALLOC_FL_KEEP_SIZE, static_cast<off_t>(from), static_cast<off_t>(more)) == 0;
    const int error = errno;
    if (file >= 0) ::close(file);
    errno = error;
    if (!isDone && errno != EOPNOTSUPP && errno != ENOSYS) failWithErrno(name, "can't be written");
}

}  // namespace

std::string partOf(const std::string& path, const std::string& extension) {
    std::string own = extension;
    if (fs::path(path).extension() == ".SHP") std::transform(own.begin(), own.end(), own.begin(), ::toupper);
    return fs::path(path).replace_extension(own).string();
}

ShapefileLock::ShapefileLock(const std::string& path, LockedFile::Mode mode) {
    const fs::path folder = fs::path(path).parent_path();
    folder_ = HeldFile(::open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // Folders without the right to read can't be locked. The lock of the file itself must then suffice.
    folder_.lock(mode == LockedFile::read ? LOCK_SH : LOCK_EX);
    if (isHalfPacked(path)) {
        folder_.lock(LOCK_EX);
        if (isHalfPacked(path)) finishPacking(path);
    }
    file_.emplace(path, mode);
}

void reserveRoom(const std::string& path, size_t more) {
    if (more > 0 && fileExists(path))
        reserve(::open(path.c_str(), O_WRONLY | O_CLOEXEC), stampOf(path).size, more, path);
}
void checkRoomBeside(const std::string& path, size_t size) {
    const Draft tried = Draft::fileFor(path);
    reserve(::open(tried.path().c_str(), O_WRONLY | O_CLOEXEC), 0, size, path);
}

}  // namespace vexa
