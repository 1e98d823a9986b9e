// Identifies a file's state, to find out whether it was changed or replaced.
#pragma once

#include <cstdint>
#include <string>
#include <sys/stat.h>

namespace vexa {

struct FileStamp {
    uint64_t device = 0, number = 0, size = 0;
    int64_t seconds = 0, nanoseconds = 0;  // time of the last change
    bool operator==(const FileStamp&) const = default;
};

inline FileStamp stampOf(const struct stat& info) {
    return {info.st_dev, info.st_ino, static_cast<uint64_t>(info.st_size), info.st_mtim.tv_sec, info.st_mtim.tv_nsec};
}
// All 0 when there is no such file.
inline FileStamp stampOf(const std::string& path) {
    struct stat info;
    return ::stat(path.c_str(), &info) == 0 ? stampOf(info) : FileStamp{};
}

}  // namespace vexa
