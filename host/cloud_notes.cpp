/*
 * Keeps the notes of a cloud locked while the object lives, reads what an earlier run left in
 * them, and refuses a cloud whose owner is another mosaic dataset that still exists. The lock is
 * taken before the reading, as turn_ is initialized before the constructor's body runs. Later,
 * write() replaces the whole text.
 */
#include "host/cloud_notes.h"

#include <cerrno>
#include <fstream>
#include <iterator>
#include <stdexcept>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace host {

namespace fs = std::filesystem;

CloudNotes::Turn::Turn(const fs::path& file) : file_(::open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666)) {
    // The destructor doesn't run if this constructor throws, so the file is closed here.
    if (file_ >= 0 && ::flock(file_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
        ::close(file_);
        throw std::runtime_error("another run is working on " + file.parent_path().string());
    }
}
CloudNotes::Turn::~Turn() { ::close(file_); }

CloudNotes::CloudNotes(const fs::path& file, const std::string& mosaic, std::string madeOf)
    : file_(file), turn_(file), madeOf_(std::move(madeOf)), owner_(fs::relative(mosaic, file.parent_path())) {
    std::ifstream notes(file);
    earlier_.assign(std::istreambuf_iterator(notes), {});
    checkOwner();
}

constexpr std::string_view ownerMark = "mosaic=";

void CloudNotes::checkOwner() const {
    // The last mark counts, since madeOf_ stands before it and may contain the same text.
    const size_t mark = earlier_.rfind(ownerMark);
    if (mark == std::string::npos) return;
    const size_t start = mark + ownerMark.size();
    const std::string other = earlier_.substr(start, earlier_.find('\n', start) - start);
    const fs::path path = (fs::canonical(file_.parent_path()) / other).lexically_normal();
    // An owner that was deleted or moved away no longer holds the folder.
    if (other != owner_ && fs::exists(path))
        throw std::runtime_error(file_.parent_path().parent_path().string() + " has the points of " + path.string() +
                                 ", which has the same name: choose another folder");
}

void CloudNotes::write(const char* state) const {
    std::ofstream notes(file_);
    // isBegun() and isComplete() compare the start and the end of this text, so madeOf_ and the
    // state come first and ownChoice last.
    notes << madeOf_ << state << ownerMark << owner_ << "\n" << ownChoice;
    notes.close();
    if (!notes) throw std::runtime_error(file_.string() + " can't be written");
}

}  // namespace host
