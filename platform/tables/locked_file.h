// A file that is changed in place, locked for one writer or several readers.
#pragma once

#include "platform/core/file.h"
#include "platform/core/held_file.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

namespace vexa {

// Opens a file and waits for its lock. If the file was replaced in the meantime, the new one is opened. The lock covers
// a single byte far behind the end, since some file servers prevent other handles from reading and writing locked
// bytes.
class LockedFile {
public:
    enum Mode { read = O_RDONLY, write = O_RDWR };
    LockedFile(const std::string& path, Mode mode) : path_(path) {
        for (struct stat openFile, namedFile;;) {
            file_ = HeldFile(::open(path.c_str(), mode | O_CLOEXEC));
            if (!file_) failWithErrno(path, mode == read ? "can't be read" : "can't be written");
            if (!file_.lockByte(lockedByte, mode == read ? F_RDLCK : F_WRLCK, true) && mode == write &&
                !knowsNoLocks(errno))
                failWithErrno(path, "can't be locked");
            if (::fstat(file_.get(), &openFile) != 0) failWithErrno(path, "can't be read");
            if (::stat(path.c_str(), &namedFile) == 0 && openFile.st_ino == namedFile.st_ino &&
                openFile.st_dev == namedFile.st_dev)
                break;
        }
    }
    LockedFile(const LockedFile&) = delete;
    LockedFile& operator=(const LockedFile&) = delete;

    size_t size() const {
        struct stat info;
        if (::fstat(file_.get(), &info) != 0) failWithErrno(path_, "can't be read");
        return static_cast<size_t>(info.st_size);
    }
    std::string bytes(size_t most = std::string::npos) const {
        std::string content(std::min(size(), most), 0);
        size_t readCount = 0;
        while (readCount < content.size()) {
            const ssize_t piece = ::pread(file_.get(), content.data() + readCount, content.size() - readCount,
                                          static_cast<off_t>(readCount));
            if (piece < 0 && errno != EINTR) failWithErrno(path_, "can't be read");
            if (piece == 0) break;
            if (piece > 0) readCount += static_cast<size_t>(piece);
        }
        content.resize(readCount);
        return content;
    }
    void put(size_t offset, std::string_view bytes) {
        while (!bytes.empty()) {
            const ssize_t piece = ::pwrite(file_.get(), bytes.data(), bytes.size(), static_cast<off_t>(offset));
            if (piece < 0 && errno != EINTR) failWithErrno(path_, "can't be written");
            if (piece <= 0) continue;
            bytes.remove_prefix(static_cast<size_t>(piece));
            offset += static_cast<size_t>(piece);
        }
    }
    void sync() {
        if (::fsync(file_.get()) != 0 && errno != EINVAL) failWithErrno(path_, "can't be written");
    }

private:
    static constexpr off_t lockedByte = 0x7661'0000'0000'0002;
    std::string path_;
    HeldFile file_;
};

}  // namespace vexa
