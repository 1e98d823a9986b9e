#include "learning/export/unfinished_export.h"

#include "platform/com/error.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/core/pack.h"
#include "platform/core/path.h"

#include <charconv>
#include <fstream>

namespace vexa {
namespace {

std::string textOf(const std::string& bytes) {
    return base64({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

}  // namespace

// A line with the terms, one with the first number, and one for each part. One that was cut counts as not there.
UnfinishedExport::UnfinishedExport(const std::string& folder, const std::string& terms)
    : path_(folder + "/map.unfinished"), terms_(textOf(terms)) {
    std::string text;
    if (!readFileIfThere(path_, text)) return;
    text.resize(text.rfind('\n') + 1);
    const std::vector<std::string> lines = splitList(text, "\n");
    if (lines.size() < 2) return;
    std::from_chars(lines[1].data(), lines[1].data() + lines[1].size(), first_);
    isSame_ = wasStopped() && lines[0] == terms_ && (lines.size() == 2 || fileExists(folder + "/map.txt"));
    for (size_t i = 2; isSame_ && i < lines.size(); ++i) {
        const auto part = UnpackObject(Variant(SafeArray::of(std::span<const uint8_t>(fromBase64(lines[i])))));
        parts_.push_back(part.query<IPropertySet>());
        if (!parts_.back()) fail(E_FAIL, path_ + " is damaged. Without it the export begins anew.");
    }
}

void UnfinishedExport::begin(int64_t first) const { replaceFile(path_, terms_ + "\n" + std::to_string(first) + "\n"); }

void UnfinishedExport::add(IPropertySet* part) const {
    std::ofstream file(path_, std::ios::app | std::ios::binary);
    file << base64(PackObject(part).list<uint8_t>()) << '\n' << std::flush;
    if (!file) failWithErrno(path_, "can't be written");
}

void UnfinishedExport::finish() const { removeFile(path_); }

}  // namespace vexa
