/*
 * Takes entries with three known names out of the tree in an IMAGINE file by redirecting the
 * positions that lead to them. A read-only walk goes from the root position in the header through
 * sibling chains and children and gathers the changes; only then are they written. A failed read
 * thus ends the call before the file is touched.
 */
#include "platform/raster_store/imagine_file.h"

#include "platform/core/file.h"

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

namespace vexa {
namespace {

// As it lies in the file. Positions count from its beginning, 0 is none.
struct Entry {
    uint32_t next, previous, parent, child, data;
    int32_t dataSize;
    char name[64];
};

struct Header {
    char mark[16];
    uint32_t start;
};

bool isDerived(const Entry& entry) {
    const std::string_view name(entry.name, ::strnlen(entry.name, sizeof entry.name));
    return name == "Statistics" || name == "HistogramParameters" || name == "Histogram";
}

template<class T> bool readAt(std::istream& file, uint32_t position, T& value) {
    return static_cast<bool>(file.seekg(position).read(reinterpret_cast<char*>(&value), sizeof value));
}

}  // namespace

bool dropImagineStatistics(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    Header header;
    uint32_t root = 0;
    if (!readAt(file, 0, header) || std::memcmp(header.mark, "EHFA_HEADER_TAG", 16) != 0 ||
        !readAt(file, header.start + 8, root))
        return false;

    // A link is a place in the file that holds the position of an entry.
    struct Change {
        uint32_t link, entry;
    };
    std::vector<Change> changes;
    std::set<uint32_t> seen;  // a damaged tree may lead back into itself
    std::vector<Change> links{{header.start + 8, root}};
    // Each item on the stack starts one chain of siblings. `link` stays at the last kept entry
    // while derived ones are passed over, so a run of them needs one pair of changes. With entries
    // at 100, 300 (Statistics) and 500, for example, 500 is written to 100, where `next` lies, and
    // 100 to 504, where `previous` lies.
    while (!links.empty()) {
        auto [link, position] = links.back();
        links.pop_back();
        uint32_t previous = 0;
        bool skipped = false;
        for (Entry entry; position != 0 && seen.insert(position).second && readAt(file, position, entry);
             position = entry.next) {
            if (isDerived(entry)) {
                skipped = true;
                continue;
            }
            if (std::exchange(skipped, false)) {
                changes.push_back({link, position});
                changes.push_back({position + static_cast<uint32_t>(offsetof(Entry, previous)), previous});
            }
            previous = position;
            link = position + offsetof(Entry, next);
            links.push_back({position + static_cast<uint32_t>(offsetof(Entry, child)), entry.child});
        }
        if (!file) return false;
        // The chain ended in derived entries, so the last link kept gets the position where the
        // walk stopped, normally 0.
        if (skipped) changes.push_back({link, position});
    }
    if (changes.empty()) return false;

    std::fstream out(path, std::ios::binary | std::ios::in | std::ios::out);
    for (const Change& change : changes)
        out.seekp(change.link).write(reinterpret_cast<const char*>(&change.entry), sizeof change.entry);
    if (!out.flush()) failWithErrno(path, "can't be written");
    return true;
}

}  // namespace vexa
