/*
 * Gives GDAL a read-only handle that works directly on the descriptor of a regular local file.
 * openToRead opens the descriptor, and the handle owns it until Close. Small sequential reads go
 * through a buffer of 4096 bytes at the handle's own position, while PRead gets its position from
 * the caller and changes no member. The position of the descriptor itself plays no part, because
 * all reading uses pread.
 */
#include "platform/raster_store/gdal_gaps/read_file.h"

#include "platform/raster_store/gdal_classes.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <limits>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace vexa {
namespace {

class ReadFile final : public OwnFile {
public:
    explicit ReadFile(int file) : file_(file) {}
    ~ReadFile() override { ReadFile::Close(); }

    int Seek(vsi_l_offset to, int from) override {
        // Offsets are unsigned, so a step of -4 arrives as a huge number, and the sum wraps: from
        // place 10 it gives 6.
        if (from == SEEK_CUR) to += place_;
        if (from == SEEK_END) {
            struct stat facts;
            if (::fstat(file_, &facts) != 0) return -1;
            to += static_cast<vsi_l_offset>(facts.st_size);
        }
        // A target before the start has wrapped too, such as 10 - 11 to the largest 64-bit number,
        // so this test also refuses it. Place and end flag then stay unchanged. A target behind
        // the end is allowed.
        if (to > static_cast<vsi_l_offset>(std::numeric_limits<off_t>::max())) {
            errno = EINVAL;
            return -1;
        }
        place_ = to;
        isAtEnd_ = false;
        return 0;
    }
    vsi_l_offset Tell() override { return place_; }
    size_t Read(void* to, size_t size) override {
        auto* const bytes = static_cast<uint8_t*>(to);
        size_t doneSize = 0;
        while (doneSize < size) {
            const size_t left = size - doneSize;
            const ssize_t got =
                left < sizeof buffer_ ? readBuffered(bytes + doneSize, left) : readAt(place_, bytes + doneSize, left);
            // Only a read that wants more and gets nothing sets this. Reading exactly up to the
            // last byte leaves it false, as feof does.
            isAtEnd_ = got == 0;
            hasFailed_ |= got < 0;
            if (got <= 0) break;
            doneSize += static_cast<size_t>(got);
            place_ += static_cast<size_t>(got);
        }
        return doneSize;
    }
    bool HasPRead() const override { return true; }
    size_t PRead(void* to, size_t size, vsi_l_offset from) const override {
        return static_cast<size_t>(std::max<ssize_t>(readAt(from, to, size), 0));
    }
    size_t Write(const void*, size_t) override {
        errno = EBADF;
        return 0;
    }
    int Eof() override { return isAtEnd_; }
    int Error() override { return hasFailed_; }
    void ClearErr() override { isAtEnd_ = hasFailed_ = false; }
    // The exchange makes a second call harmless, which the destructor makes after an explicit
    // Close.
    int Close() override { return file_ < 0 ? 0 : ::close(std::exchange(file_, -1)); }
    void* GetNativeFileDescriptor() override { return reinterpret_cast<void*>(static_cast<intptr_t>(file_)); }

private:
    ssize_t readAt(vsi_l_offset from, void* to, size_t size) const {  // -1: an error
        ssize_t got;
        do got = ::pread(file_, to, size, static_cast<off_t>(from));
        while (got < 0 && errno == EINTR);
        return got;
    }
    ssize_t readBuffered(void* target, size_t size) {
        if (place_ < start_ || place_ >= start_ + bufferedSize_) {
            const ssize_t got = readAt(place_, buffer_, sizeof buffer_);
            start_ = place_;
            // After an error or at the end the buffer counts as empty, so the next call asks the
            // file again.
            bufferedSize_ = static_cast<size_t>(std::max<ssize_t>(got, 0));
            if (got <= 0) return got;
        }
        // May be less than wanted, and Read then calls again: with a full buffer from 0, 100 bytes
        // at 4090 come as 6, then 94 after a refill.
        const size_t got = std::min<size_t>(size, start_ + bufferedSize_ - place_);
        memcpy(target, buffer_ + (place_ - start_), got);
        return static_cast<ssize_t>(got);
    }

    int file_;
    vsi_l_offset place_ = 0;
    bool isAtEnd_ = false;
    bool hasFailed_ = false;
    vsi_l_offset start_ = 0;  // position of the buffer in the file
    size_t bufferedSize_ = 0;
    uint8_t buffer_[4096];
};

}  // namespace

std::unique_ptr<VSIVirtualHandle> openToRead(const char* path) {
    struct stat facts;
    if (::stat(path, &facts) != 0 || !S_ISREG(facts.st_mode)) return nullptr;  // a pipe must only be opened once
    const int file = ::open(path, O_RDONLY | O_CLOEXEC);
    return file < 0 ? nullptr : std::make_unique<ReadFile>(file);
}

}  // namespace vexa
