#include "platform/raster_store/gdal_gaps/imagine_file.h"

#include "platform/core/file.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <iterator>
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

// The place that holds the position of the first entry; 0 for files of other formats.
uint32_t linkToRoot(std::istream& file) {
    Header header;
    return readAt(file, 0, header) && std::memcmp(header.mark, "EHFA_HEADER_TAG", 16) == 0 ? header.start + 8 : 0;
}

#pragma pack(push, 2)
struct Layer {
    int32_t width, height;
    uint16_t kind, pixelType;
    int32_t blockWidth, blockHeight;
};
struct Block {
    uint16_t file;
    uint32_t offset, size;
    uint16_t isWritten, compression;
};
struct PixelsBeside {
    uint64_t flags, data;
    uint32_t layers, layer;
};
#pragma pack(pop)

// Of a layer whose pixels lie in the file: a few facts, then all its blocks. What free places there are and when it was
// changed may stand behind them.
uint64_t endOfBlocks(std::istream& file, const Entry& table) {
    constexpr uint32_t countAt = 14, facts = 22, most = 1024;
    uint64_t end = 0;
    uint32_t count = 0;
    if (table.dataSize < static_cast<int32_t>(facts) || !readAt(file, table.data + countAt, count)) return end;
    std::vector<Block> blocks(most);
    for (uint32_t left = std::min<uint32_t>(count, (table.dataSize - facts) / sizeof(Block)), from = table.data + facts;
         left > 0; left -= static_cast<uint32_t>(blocks.size()), from += most * sizeof(Block)) {
        blocks.resize(std::min(left, most));
        const auto size = static_cast<std::streamsize>(blocks.size() * sizeof(Block));
        if (!file.seekg(from).read(reinterpret_cast<char*>(blocks.data()), size)) return end;
        for (const Block& block : blocks)
            if (block.file == 0 && block.isWritten) end = std::max(end, uint64_t{block.offset} + block.size);
    }
    return end;
}

// The file beside has the blocks of all layers, one after the other for each place.
uint64_t endBeside(std::istream& file, const Entry& entry) {
    constexpr uint64_t bits[] = {1, 2, 4, 8, 8, 16, 16, 32, 32, 32, 64, 64, 128};
    Entry parent;
    Layer layer;
    PixelsBeside pixels;
    if (!readAt(file, entry.data + static_cast<uint32_t>(entry.dataSize) - sizeof pixels, pixels) ||
        !readAt(file, entry.parent, parent) || !readAt(file, parent.data, layer) || layer.blockWidth < 1 ||
        layer.blockHeight < 1 || layer.pixelType >= std::size(bits))
        return 0;
    const auto count = [](int32_t size, int32_t block) {
        return (uint64_t{static_cast<uint32_t>(size)} + block - 1) / block;
    };
    const uint64_t bytes = (bits[layer.pixelType] * layer.blockWidth * layer.blockHeight + 7) / 8;
    return pixels.data +
           count(layer.width, layer.blockWidth) * count(layer.height, layer.blockHeight) * bytes * pixels.layers;
}

}  // namespace

ImagineEnds endsOfImagine(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    ImagineEnds ends;
    uint32_t root = 0;
    if (const uint32_t link = linkToRoot(file); link == 0 || !readAt(file, link, root)) return ends;
    std::set<uint32_t> seen;  // a damaged tree may lead back into itself
    for (std::vector<uint32_t> open{root}; !open.empty();) {
        const uint32_t position = open.back();
        open.pop_back();
        file.clear();  // what was cut off says nothing
        Entry entry;
        if (position == 0 || !seen.insert(position).second || !readAt(file, position, entry)) continue;
        open.insert(open.end(), {entry.next, entry.child});
        const std::string_view name(entry.name, ::strnlen(entry.name, sizeof entry.name));
        if (name == "RasterDMS") ends.inside = std::max(ends.inside, endOfBlocks(file, entry));
        if (name == "ExternalRasterDMS") ends.beside = std::max(ends.beside, endBeside(file, entry));
    }
    return ends;
}

bool dropImagineStatistics(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    const uint32_t start = linkToRoot(file);
    uint32_t root = 0;
    if (start == 0 || !readAt(file, start, root)) return false;

    // A link is a place in the file that holds the position of an entry.
    struct Change {
        uint32_t link, entry;
    };
    std::vector<Change> changes;
    std::set<uint32_t> seen;  // a damaged tree may lead back into itself
    std::vector<Change> links{{start, root}};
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
