/*
 * Takes the reduced images of a TIFF file out of its chain of directories in place; their bytes
 * stay in the file. The chain is read to its end first, while the new links are collected, and
 * these are written afterwards, so a file that turns out to be damaged is left as it was. The
 * result tells whether a link was changed.
 */
#include "platform/raster_store/tiff_pyramids.h"

#include "platform/core/file.h"

#include <cstdint>
#include <fstream>
#include <set>
#include <utility>
#include <vector>

namespace vexa {

// A file is a chain of directories, each of which ends with the place of the next one. What is left out of it has gone.
bool dropTiffPyramids(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    bool isBigEndian = false;
    const auto numberAt = [&](uint64_t place, size_t size) {
        char bytes[8];
        uint64_t number = 0;
        if (!file.seekg(static_cast<std::streamoff>(place)).read(bytes, static_cast<std::streamsize>(size)))
            return number;
        for (size_t i = 0; i < size; ++i)
            number = number << 8 | static_cast<uint8_t>(bytes[isBigEndian ? i : size - 1 - i]);
        return number;
    };
    // Both marks consist of two equal bytes, so they can be read before the byte order is known.
    const uint64_t mark = numberAt(0, 2);
    isBigEndian = mark == 0x4D4D;
    const uint64_t version = numberAt(2, 2);
    if ((mark != 0x4D4D && mark != 0x4949) || (version != 42 && version != 43)) return false;
    const bool isBig = version == 43;
    const size_t wide = isBig ? 8 : 4, entry = isBig ? 20 : 12, count = isBig ? 8 : 2;

    std::vector<std::pair<uint64_t, uint64_t>> changes;  // places of links, and where these lead from now on
    std::set<uint64_t> seen;
    bool skipped = false;
    uint64_t link = wide, directory = numberAt(link, wide);
    for (uint64_t next = 0; directory != 0; directory = next) {
        const uint64_t entries = numberAt(directory, count), end = directory + count + entries * entry;
        bool isReduced = false;
        for (uint64_t at = directory + count; at < end && file; at += entry) {
            const uint64_t tag = numberAt(at, 2);
            // Bit 0 marks a reduced image, also if it is a mask. The value stands behind the tag,
            // its type and its count.
            if (tag == 254) isReduced = numberAt(at + 4 + wide, numberAt(at + 2, 2) == 3 ? 2 : 4) & 1;
            if (tag >= 254) break;  // they are in order
        }
        next = numberAt(end, wide);
        // A directory seen twice means a loop without an end. A failed read leaves the stream
        // failed, so one test covers the reads above.
        if (!file || !seen.insert(directory).second) return false;  // it is damaged
        if (isReduced) {
            skipped = true;
            continue;
        }
        // Of A, b, c, D with b and c reduced, the link at the end of A then leads to D.
        if (std::exchange(skipped, false)) changes.emplace_back(link, directory);
        link = end;
    }
    if (skipped) changes.emplace_back(link, 0);
    if (changes.empty()) return false;

    std::fstream out(path, std::ios::binary | std::ios::in | std::ios::out);
    for (const auto& [place, target] : changes) {
        char bytes[8];
        for (size_t i = 0; i < wide; ++i) bytes[isBigEndian ? wide - 1 - i : i] = static_cast<char>(target >> 8 * i);
        out.seekp(static_cast<std::streamoff>(place)).write(bytes, static_cast<std::streamsize>(wide));
    }
    if (!out.flush()) failWithErrno(path, "can't be written");
    return true;
}

}  // namespace vexa
