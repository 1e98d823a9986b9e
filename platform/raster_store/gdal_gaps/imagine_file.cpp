/*
 * Reads and patches the tree of entries in an IMAGINE file directly, without GDAL. A common walk
 * visits each readable entry once, even if the tree is damaged, and hands it to a callback that
 * picks entries by name. Changes either overwrite numbers in place, or append new data first and
 * point an entry to it later, so that the tree stays valid in between. The walk over a file ends
 * before that file is written. Structs are read byte for byte, so their layout is the format.
 */
#include "platform/raster_store/gdal_gaps/imagine_file.h"

#include "platform/com/text.h"
#include "platform/core/draft.h"
#include "platform/core/file.h"
#include "platform/core/path.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>
#include <vector>

namespace vexa {
namespace {

// A node of the file's tree, as it is stored. Positions count from the beginning of the file; 0 means none.
struct Entry {
    // These are 5 * 4 + 4 + 64 = 88 bytes without gaps. The offsets are also used to overwrite
    // single numbers: nextEntry is at 0, previousEntry at 4, child at 12 and data at 16.
    uint32_t nextEntry, previousEntry, parent, child, data;
    int32_t dataSize;
    char name[64];
};

struct Header {
    char mark[16];
    uint32_t start;
};

std::string_view nameOf(const Entry& entry) { return {entry.name, ::strnlen(entry.name, sizeof entry.name)}; }

bool isDerived(const Entry& entry) {
    const std::string_view name = nameOf(entry);
    return name == "Statistics" || name == "HistogramParameters" || name == "Histogram";
}

template<class T> bool readAt(std::istream& file, uint32_t position, T& value) {
    return static_cast<bool>(file.seekg(position).read(reinterpret_cast<char*>(&value), sizeof value));
}

// The position of the pointer to the root entry; 0 for files of other formats.
uint32_t linkToRoot(std::istream& file) {
    Header header;
    return readAt(file, 0, header) && std::memcmp(header.mark, "EHFA_HEADER_TAG", 16) == 0 ? header.start + 8 : 0;
}

// Calls look(entry, position) for each entry.
template<class Look> void forEachEntry(std::istream& file, Look look) {
    // Children come before the next sibling, since the child is pushed last. Both links are pushed
    // before look() is called, and each step clears the stream and seeks anew, so look() may move
    // the stream or leave it failed.
    uint32_t root = 0;
    if (const uint32_t link = linkToRoot(file); link == 0 || !readAt(file, link, root)) return;
    std::set<uint32_t> visitedPlaces;  // a damaged tree may lead back into itself
    for (std::vector<uint32_t> openPlaces{root}; !openPlaces.empty();) {
        const uint32_t position = openPlaces.back();
        openPlaces.pop_back();
        file.clear();  // clears the error of an entry that was cut off
        Entry entry;
        if (position == 0 || !visitedPlaces.insert(position).second || !readAt(file, position, entry)) continue;
        openPlaces.insert(openPlaces.end(), {entry.nextEntry, entry.child});
        look(entry, position);
    }
}

#pragma pack(push, 2)
struct Layer {
    int32_t width, height;
    uint16_t kind, pixelType;
    int32_t blockWidth, blockHeight;
};
// Packing to 2 bytes makes this 2 + 4 + 4 + 2 + 2 = 14 bytes. Normal alignment would make it 16,
// and each further record of a table would be read from a wrong place.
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

// The table of a layer whose pixels are in the file has 22 bytes of properties, followed by its blocks. Free space and
// times of changes may follow.
constexpr uint32_t factsOfBlocks = 22;
uint32_t countBlocks(std::istream& file, const Entry& table) {
    constexpr uint32_t countAt = 14;
    uint32_t count = 0;
    if (table.dataSize < static_cast<int32_t>(factsOfBlocks) || !readAt(file, table.data + countAt, count)) return 0;
    // The stored count is limited by the entry's size: in 50 bytes, (50 - 22) / 14 = 2 blocks fit,
    // even if the count says 5. The check above keeps the unsigned subtraction from wrapping
    // around.
    return std::min<uint32_t>(count, (table.dataSize - factsOfBlocks) / sizeof(Block));
}

// Reads at most 1024 records at once: 2500 take steps of 1024, 1024 and 452. If a read fails, the
// end found so far is returned. The sums have 64 bits, as offset plus size may exceed 32.
uint64_t endOfBlocks(std::istream& file, const Entry& table) {
    constexpr uint32_t most = 1024;
    uint64_t end = 0;
    std::vector<Block> blocks(most);
    for (uint32_t left = countBlocks(file, table), from = table.data + factsOfBlocks; left > 0;
         left -= static_cast<uint32_t>(blocks.size()), from += most * sizeof(Block)) {
        blocks.resize(std::min(left, most));
        const auto size = static_cast<std::streamsize>(blocks.size() * sizeof(Block));
        if (!file.seekg(from).read(reinterpret_cast<char*>(blocks.data()), size)) return end;
        for (const Block& block : blocks)
            if (block.file == 0 && block.isWritten) end = std::max(end, uint64_t{block.offset} + block.size);
    }
    return end;
}

// The end of the pixels in the .ige file. It contains the blocks of all layers, interleaved by position.
uint64_t endBeside(std::istream& file, const Entry& entry) {
    constexpr uint64_t bits[] = {1, 2, 4, 8, 8, 16, 16, 32, 32, 32, 64, 64, 128};
    Entry parent;
    Layer layer;
    PixelsBeside pixels;
    // These facts are the last 24 bytes of the entry's data, and are found from its end because a
    // name of varying length comes first. The layer's size is in the data of the parent entry.
    if (!readAt(file, entry.data + static_cast<uint32_t>(entry.dataSize) - sizeof pixels, pixels) ||
        !readAt(file, entry.parent, parent) || !readAt(file, parent.data, layer) || layer.blockWidth < 1 ||
        layer.blockHeight < 1 || layer.pixelType >= std::size(bits))
        return 0;
    // Rounds up, as blocks at the edge count in full: 1000 columns in blocks of 64 give (1000 +
    // 63) / 64 = 16. With 600 rows (10 blocks), 8 bits per cell and 3 layers, the pixels take 16 *
    // 10 * 4096 * 3 = 1,966,080 bytes.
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
    forEachEntry(file, [&](const Entry& entry, uint32_t) {
        if (nameOf(entry) == "RasterDMS") ends.ownEnd = std::max(ends.ownEnd, endOfBlocks(file, entry));
        if (nameOf(entry) == "ExternalRasterDMS") ends.igeEnd = std::max(ends.igeEnd, endBeside(file, entry));
    });
    return ends;
}

ImagineBlocks::ImagineBlocks(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    std::error_code none;
    const uint64_t end = std::filesystem::file_size(path, none);
    forEachEntry(file, [&](const Entry& entry, uint32_t) {
        if (nameOf(entry) != "RasterDMS") return;
        const size_t size = countBlocks(file, entry) * sizeof(Block);
        const uint32_t place = entry.data + factsOfBlocks;
        if (place + size > end) return;  // it is damaged
        std::string blocks(size, 0);
        if (file.seekg(place).read(blocks.data(), static_cast<std::streamsize>(blocks.size())))
            tables_.emplace_back(place, std::move(blocks));
    });
}

// A block whose offset is unchanged may have been rewritten in place, so its new record must stay.
// One that moved gets its whole old record back, as offset and size belong together: 420 bytes at
// 90000 become 300 bytes at 5000 again.
void ImagineBlocks::takeBack(const std::string& path) const {
    std::fstream file(path, std::ios::binary | std::ios::in | std::ios::out);
    for (const auto& [place, before] : tables_) {
        std::string table(before.size(), 0);
        file.seekg(place).read(table.data(), static_cast<std::streamsize>(table.size()));
        for (size_t at = 0; at < before.size(); at += sizeof(Block)) {
            const auto offsetIn = [at](const std::string& blocks) {
                return std::string_view(blocks).substr(at + offsetof(Block, offset), sizeof(Block::offset));
            };
            if (offsetIn(table) != offsetIn(before)) table.replace(at, sizeof(Block), before, at, sizeof(Block));
        }
        // If the read failed, `table` may hold zeros, but the failed stream then refuses this
        // write, and the check at the end reports it.
        file.seekp(place).write(table.data(), static_cast<std::streamsize>(table.size()));
    }
    if (!file.flush()) failWithErrno(path, "can't be written");
}

namespace {

// Rewrites the data of an entry that begins with texts, each preceded by its length and its position in the file, with
// new names and for a new position. Empty if no name changes, or the data is damaged.
template<class Rename> std::string withNames(std::string_view oldData, uint32_t place, bool isList, Rename rename) {
    // Names are taken from the front of `oldData`, and what is left after them is copied
    // unchanged. `isWhole` turns false at the first length that doesn't fit and stays so, which
    // also ends the loop over a list with a damaged count.
    std::string newData;
    bool isWhole = true, isOther = false;
    const auto next = [&] {
        uint32_t count = 0;
        isWhole = isWhole && oldData.size() >= 2 * sizeof count;
        if (!isWhole) return count;
        std::memcpy(&count, oldData.data(), sizeof count);
        oldData.remove_prefix(2 * sizeof count);
        return count;
    };
    // Positions are absolute and point just behind this head of 8 bytes. With place 1000, the name
    // "b.ige" gets length 6 and position 1008; the next head begins at 1014 and points to 1022.
    const auto begin = [&](size_t count) {
        uint32_t head[] = {static_cast<uint32_t>(count), place + static_cast<uint32_t>(newData.size())};
        head[1] += sizeof head;
        newData.append(reinterpret_cast<const char*>(head), sizeof head);
    };
    const auto text = [&] {
        const uint32_t size = next();
        isWhole = isWhole && size <= oldData.size();
        if (!isWhole || size == 0) return begin(0);
        const std::string name(oldData.data(), ::strnlen(oldData.data(), size)), wanted = rename(name);
        oldData.remove_prefix(size);
        isOther = isOther || wanted != name;
        begin(wanted.size() + 1);
        newData.append(wanted.c_str(), wanted.size() + 1);
    };
    text();
    if (isList) {
        uint32_t count = next();
        begin(count);
        for (; isWhole && count > 0; --count) text();
    }
    return isWhole && isOther ? newData.append(oldData) : "";
}

bool isPyramids(const Entry& entry) { return nameOf(entry) == "RRDNamesList"; }
bool isPixelsBeside(const Entry& entry) { return nameOf(entry) == "ExternalRasterDMS"; }

// Splits a name such as "a.rrd(:Layer_1:_ss_2_)".
std::pair<std::string, std::string> fileAndLayer(const std::string& name) {
    const size_t end = std::min(name.find("(:"), name.size());
    return {name.substr(0, end), name.substr(end)};
}

std::string dataOf(std::istream& file, const Entry& entry) {
    constexpr int32_t most = 1 << 20;
    if (entry.dataSize <= 0 || entry.dataSize > most) return "";
    std::string data(static_cast<size_t>(entry.dataSize), 0);
    return file.seekg(entry.data).read(data.data(), static_cast<std::streamsize>(data.size())) ? data : "";
}

// Opens a file for internal changes: its times are kept, and it may be read-only for its owner.
class QuietFile {
public:
    explicit QuietFile(const std::string& path) : path_(path) {
        if (::stat(path.c_str(), &facts_) != 0 || !S_ISREG(facts_.st_mode)) return;
        const bool isLocked = ::access(path.c_str(), W_OK) != 0 && ::chmod(path.c_str(), facts_.st_mode | S_IWUSR) == 0;
        file.open(path, std::ios::binary | std::ios::in | std::ios::out);
        // Permissions count only when a file is opened, so the old mode can return at once while
        // the stream stays writable.
        if (isLocked) ::chmod(path.c_str(), facts_.st_mode);
    }
    ~QuietFile() {
        if (!file.is_open()) return;
        // Closing comes first, since it may still write and so change the time that is restored
        // next. Its errors are lost here, so callers use finish() before.
        file.close();
        const timespec times[] = {facts_.st_atim, facts_.st_mtim};
        ::utimensat(AT_FDCWD, path_.c_str(), times, 0);
    }
    QuietFile(const QuietFile&) = delete;
    void finish() {
        if (!file.flush()) failWithErrno(path_, "can't be written");
    }
    std::fstream file;

private:
    const std::string path_;
    struct stat facts_ = {};
};

}  // namespace

ImagineNames::ImagineNames(const std::string& path, const std::string& next) {
    const std::string name = splitPath(next).name;
    const auto rename = [&](const std::string& old) {
        const auto [file, layer] = fileAndLayer(old);
        const std::string extension = extensionOf(file);
        if (extension.empty()) return old;  // this list also contains the method by which pyramids were built
        if (!layer.empty() && !equalNoCase(extension, ".rrd")) return name + layer;
        return fileExists(withExtension(path, extension)) ? withExtension(name, extension) + layer : old;
    };
    std::ifstream file(path, std::ios::binary);
    std::error_code none;
    const uint64_t end = std::filesystem::file_size(path, none);
    std::string addedData;
    forEachEntry(file, [&](const Entry& entry, uint32_t position) {
        if (!isPyramids(entry) && !isPixelsBeside(entry)) return;
        const auto place = static_cast<uint32_t>(end + addedData.size());
        const std::string made = withNames(dataOf(file, entry), place, isPyramids(entry), rename);
        // Positions have 32 bits, so names that would end beyond 4 GiB are left out, and their
        // entries keep the old ones.
        if (made.empty() || end + addedData.size() + made.size() > UINT32_MAX) return;
        words_.push_back({position, place, static_cast<uint32_t>(made.size())});
        addedData += made;
    });
    if (words_.empty()) return;
    QuietFile out(path);
    if (!out.file.is_open()) {  // then GDAL can't change it, either
        words_.clear();
        return;
    }
    out.file.seekp(static_cast<std::streamoff>(end))
        .write(addedData.data(), static_cast<std::streamsize>(addedData.size()));
    out.finish();
}

// The file may have been moved since the constructor ran, as positions count from its beginning.
// One write of 8 bytes sets an entry's data position and size, which are side by side in both
// structs. Unlike the constructor, this fails if the file can't be opened.
void ImagineNames::take(const std::string& path) const {
    if (words_.empty()) return;
    QuietFile out(path);
    for (const Words& words : words_)
        out.file.seekp(words.entry + offsetof(Entry, data))
            .write(reinterpret_cast<const char*>(&words.data), sizeof words.data + sizeof words.size);
    out.finish();
}

std::string ownImagineFiles(const std::string& link) {
    std::ifstream file(link, std::ios::binary);
    if (linkToRoot(file) == 0) return link;
    std::error_code error;
    const std::string path = std::filesystem::canonical(link, error).string();
    namespace fs = std::filesystem;
    // Names are looked up in the real file's folder. So a link is kept only if it is in that
    // folder and the file doesn't name itself, which takeCopy finds out.
    bool findsAll = fs::equivalent(splitPath(absolutePath(link)).folder, splitPath(path).folder, error);
    const auto takeCopy = [&](const std::string& name) {
        const std::string file = fileAndLayer(name).first, sharedFile = joinPath(splitPath(path).folder, file),
                          ownFile = withExtension(path, extensionOf(file));
        findsAll = findsAll && file != splitPath(path).name;
        // If b.img names a.ige, this is copied to b.ige only while a.img exists as well, so that
        // two rasters would share it. Names with folders are left alone, and so is an existing
        // b.ige.
        if (file.find('/') == std::string::npos && !extensionOf(file).empty() && !fileExists(ownFile) &&
            fileExists(sharedFile) && fileExists(withExtension(sharedFile, extensionOf(path)))) {
            const Draft copy = Draft::fileFor(ownFile);
            copyFile(sharedFile, copy.path());
            renameFile(copy.path(), ownFile);
            ownImagineFiles(ownFile);  // large pyramids are in further files
        }
        return name;
    };
    forEachEntry(file, [&](const Entry& entry, uint32_t) {
        // Here, withNames only serves to find the names. takeCopy returns them unchanged, so the
        // result is empty and the place 0 doesn't matter.
        if (isPyramids(entry) || isPixelsBeside(entry)) withNames(dataOf(file, entry), 0, isPyramids(entry), takeCopy);
    });
    // Must follow the copying, as ImagineNames changes a companion's name only if the new file
    // exists.
    ImagineNames(path, path).take(path);
    return fs::is_symlink(link, error) && !findsAll ? path : link;
}

std::string imagineReference(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    std::string text;
    forEachEntry(file, [&](const Entry& entry, uint32_t) {
        if (!text.empty() || nameOf(entry) != "ProjectionX") return;
        constexpr std::string_view type = "PE_COORDSYS,.";
        constexpr size_t places = 4 * sizeof(uint32_t);  // the size and position of the object and of its text
        const std::string data = dataOf(file, entry);
        // If the mark is at 30, the text begins at 30 + 13 + 1 + 16 = 60. If it is missing, the
        // sum exceeds the data's size and nothing is taken. The text ends at its first zero.
        const size_t end = std::min(data.find(type), data.size()) + type.size() + 1 + places;
        if (end < data.size()) text = data.c_str() + end;
    });
    return text;
}

bool dropImagineStatistics(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    std::vector<std::pair<uint32_t, uint32_t>> changes;  // positions in the file, and the new numbers there
    // Lets a link, which leads to `position`, skip derived entries. `previousPlace` is the entry before.
    const auto skipDerived = [&](uint32_t link, uint32_t position, uint32_t previousPlace) {
        const uint32_t oldPosition = position;
        std::set<uint32_t> seen;
        for (Entry entry; position != 0; position = entry.nextEntry) {
            // A damaged tree may lead back into itself or out of the file.
            if (!seen.insert(position).second || !readAt(file, position, entry)) return;
            if (!isDerived(entry)) break;
        }
        if (position == oldPosition) return;
        changes.emplace_back(link, position);
        if (position != 0) changes.emplace_back(position + offsetof(Entry, previousEntry), previousPlace);
    };
    forEachEntry(file, [&](const Entry& entry, uint32_t position) {
        // Links of derived entries needn't change, as these are cut off themselves. The walk still
        // visits their siblings.
        if (isDerived(entry)) return;
        skipDerived(position + offsetof(Entry, nextEntry), entry.nextEntry, position);
        skipDerived(position + offsetof(Entry, child), entry.child, 0);
    });
    if (changes.empty()) return false;

    std::fstream out(path, std::ios::binary | std::ios::in | std::ios::out);
    // Only links are overwritten. The skipped entries keep their bytes, so the file doesn't get
    // smaller.
    for (const auto& [place, number] : changes)
        out.seekp(place).write(reinterpret_cast<const char*>(&number), sizeof number);
    if (!out.flush()) failWithErrno(path, "can't be written");
    return true;
}

}  // namespace vexa
