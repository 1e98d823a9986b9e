/*
 * Keeps a record of an export in a text file, so that a stopped one can go on. The constructor
 * reads what an earlier run left and restores its parts only if the terms are equal. For a new
 * export, begin must come before the first add, as it writes the two lines that the constructor
 * expects at the top; finish removes the file.
 */
#include "learning/export/unfinished_export.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sstream>
#include <unistd.h>

namespace vexa {
namespace {

// The file is read line by line, so the terms are encoded to keep line breaks in them from
// splitting their line.
std::string textOf(const std::string& bytes) {
    return base64({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

}  // namespace

// The file has a line with the terms, a line with the first chip number, and a line for each finished part. An
// incomplete last line is ignored.
UnfinishedExport::UnfinishedExport(const std::string& folder, const std::string& terms)
    : path_(folder + "/map.unfinished"), terms_(textOf(terms)) {
    std::string text;
    if (!readFileIfThere(path_, text)) return;
    // Without any line break rfind gives npos, and adding 1 makes it 0, so the text becomes empty.
    text.resize(text.rfind('\n') + 1);
    const std::vector<std::string> lines = splitList(text, "\n");
    if (lines.size() < 2) return;
    std::istringstream(lines[1]) >> firstNumber_;
    // Once parts are recorded, map.txt must exist as well; with only the two first lines it isn't
    // needed yet.
    isSame_ = wasStopped() && lines[0] == terms_ && (lines.size() == 2 || fileExists(folder + "/map.txt"));
    for (size_t i = 2; isSame_ && i < lines.size(); ++i) {
        const auto part = UnpackObject(Variant(SafeArray::of(std::span<const uint8_t>(fromBase64(lines[i])))));
        parts_.push_back(part.query<IPropertySet>());
        if (!parts_.back()) fail(E_FAIL, path_ + " is damaged. Without it the export begins anew.");
    }
}

void UnfinishedExport::begin(int64_t first) const { replaceFile(path_, terms_ + "\n" + std::to_string(first) + "\n"); }

// The line break comes last and marks the part as complete.
void UnfinishedExport::add(IPropertySet* part) const {
    addToFile(path_, base64(PackObject(part).list<uint8_t>()) + "\n");
}

void UnfinishedExport::finish() const { removeFile(path_); }

void addToFile(const std::string& path, std::string_view text) {
    const int file = ::open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0666);
    if (file < 0) failWithErrno(path, "can't be written");
    ssize_t put = 0;
    // A call may write just a part of the text, so the loop goes on with the rest. After an
    // interruption the result is -1, which must not shorten the text.
    while (!text.empty() && ((put = ::write(file, text.data(), text.size())) > 0 || (put < 0 && errno == EINTR)))
        text.remove_prefix(static_cast<size_t>(std::max<ssize_t>(put, 0)));
    // Kept because close can overwrite errno. If all was written and only close failed, its own
    // errno is reported.
    const int reason = errno;
    const bool isClosed = ::close(file) == 0;
    if (text.empty() && isClosed) return;
    if (!text.empty()) errno = reason;
    failWithErrno(path, "can't be written");
}

}  // namespace vexa
