/*
 * Keeps a raster as a folder of block files that many processes can fill together. Layouts go to
 * raster.json and come back from it, checked in both directions. Both ways of writing pass through
 * change, which visits the blocks under a window one by one: it locks the block, reads it unless
 * everything in it gets replaced, lets the caller alter it in memory and stores it as a new file.
 * Reading takes no lock, as it relies on files being replaced as a whole. Bands count from 1,
 * blocks from 0.
 */
#include "platform/raster_store/block_store.h"

#include "platform/core/file.h"
#include "platform/core/file_rights.h"
#include "platform/core/path.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"

#include <cpl_compressor.h>
#include <cpl_conv.h>
#include <nlohmann/json.hpp>

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>

namespace vexa {
namespace {

using Json = nlohmann::ordered_json;
// Stands in each raster.json; fromJson refuses a file with another mark or version.
constexpr auto mark = "vexa raster blocks";

// The first byte of a block's file. The mask follows, then the pixels.
enum BlockFlags : uint8_t { hasMask = 1, isPacked = 2 };

std::string descriptionOf(const std::string& path) { return path + "/raster.json"; }

Json toJson(const BlockStoreLayout& layout) {
    Json json{{"format", mark},
              {"version", 1},
              {"columns", layout.columns},
              {"rows", layout.rows},
              {"bands", layout.bands},
              {"pixelType", layout.type},
              {"blockWidth", layout.blockWidth},
              {"blockHeight", layout.blockHeight}};
    if (layout.transform) json["transform"] = *layout.transform;
    if (!layout.reference.empty()) json["reference"] = layout.reference;
    // One entry for each band: null for no value, a number, or text such as "inf". JSON has no
    // numbers for infinity and NaN, and the library would write them as null, which means here
    // that the band has no value.
    Json values = Json::array();
    for (const std::optional<double>& value : layout.noData)
        values.push_back(!value ? Json() : std::isfinite(*value) ? Json(*value) : Json(std::to_string(*value)));
    json["noData"] = std::move(values);
    return json;
}

// A missing key makes at() throw, which open turns into its own message. Only "transform" and
// "reference" may be absent.
BlockStoreLayout fromJson(const Json& json) {
    BlockStoreLayout layout;
    if (json.at("format") != mark || json.at("version") != 1) fail(E_FAIL);
    layout.columns = json.at("columns");
    layout.rows = json.at("rows");
    layout.bands = json.at("bands");
    layout.type = json.at("pixelType");
    layout.blockWidth = json.at("blockWidth");
    layout.blockHeight = json.at("blockHeight");
    if (json.contains("transform")) layout.transform = json["transform"].get<std::array<double, 6>>();
    layout.reference = json.value("reference", "");
    for (const Json& value : json.at("noData"))
        layout.noData.push_back(value.is_null()     ? std::nullopt
                                : value.is_string() ? std::optional(CPLAtof(value.get<std::string>().c_str()))
                                                    : std::optional(value.get<double>()));
    return layout;
}

// Guards new layouts as well as those read from a file, so the divisions by the block size in
// blockColumns and blockRows never meet a 0.
void checkLayout(const BlockStoreLayout& layout) {
    const auto isSize = [](int32_t size) { return size >= 1; };
    if (!isSize(layout.columns) || !isSize(layout.rows) || !isSize(layout.bands) || layout.bands > 65536 ||
        layout.type < PT_U1 || layout.type > PT_CS32 || !isSize(layout.blockWidth) || !isSize(layout.blockHeight) ||
        layout.blockWidth > 16384 || layout.blockHeight > 16384)
        fail(E_INVALIDARG, "A raster can't have this size or pixel type.");
}

// Locks a block: other writers of it, in any process, wait until this object is destroyed.
class BlockLock {
public:
    BlockLock(const std::string& store, int64_t block)
        : file_(::open(BlockStore::lockOf(store).c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0666)) {
        if (!file_) failWithErrno(store, "can't be written");
        // The block's number is the offset of its byte, so writers of different blocks don't wait
        // for each other. Where the file system knows no locks, writing goes on without one.
        if (!file_.lockByte(block, F_WRLCK, true) && !knowsNoLocks(errno)) failWithErrno(store, "can't be locked");
    }
    BlockLock(const BlockLock&) = delete;

private:
    HeldFile file_;
};

// For memory that GDAL's compressor allocates with its own functions; delete or free needn't fit
// it.
struct FreeMemory {
    void operator()(void* memory) const { VSIFree(memory); }
};

}  // namespace

bool BlockStore::isOne(const std::string& path) { return fileExists(descriptionOf(path)); }

// Joins the folder's identity with the size and time of raster.json. The identity has to be the
// folder's, because changeLayout replaces raster.json and the new file may have another number.
FileStamp BlockStore::stampOf(const std::string& path) {
    const FileStamp own = vexa::stampOf(path), told = vexa::stampOf(descriptionOf(path));
    return told == FileStamp{} ? own : FileStamp{own.device, own.number, told.size, told.seconds, told.nanoseconds};
}
void BlockStore::announceWrites() const {
    // No times given means now. The content of raster.json stays as it is; only the stamp that
    // stampOf makes from it changes.
    if (::utimensat(AT_FDCWD, descriptionOf(path_).c_str(), nullptr, 0) != 0) failWithErrno(path_, "can't be written");
}

BlockStore BlockStore::create(const std::string& path, const BlockStoreLayout& layout) {
    checkLayout(layout);
    // mkdir also fails if the folder exists, so of two processes that create the same raster only
    // one succeeds.
    if (::mkdir(path.c_str(), 0777) != 0) failWithErrno(path, "can't be made");
    BlockStore store(path, layout);
    // read and write look up the value of a band without checking the list's length, so it needs
    // an entry for each band, if only an empty one.
    store.layout_.noData.resize(static_cast<size_t>(layout.bands));
    store.changeLayout(store.layout_);
    return store;
}

BlockStore BlockStore::open(const std::string& path) {
    BlockStoreLayout layout;
    // Broken JSON, missing keys and values of the wrong kind all end in the same message with the
    // path.
    try {
        layout = fromJson(Json::parse(readFile(descriptionOf(path))));
        checkLayout(layout);
        layout.noData.resize(static_cast<size_t>(layout.bands));
    } catch (const std::exception&) {
        fail(E_FAIL, path + " doesn't hold a raster that can be read.");
    }
    return {path, layout};
}

void BlockStore::changeLayout(const BlockStoreLayout& layout) {
    // The file goes first: if that throws, layout_ still matches what is on the disk.
    replaceFile(descriptionOf(path_), toJson(layout).dump(1));
    layout_ = layout;
}

std::string BlockStore::pathOf(int32_t band, int32_t blockColumn, int32_t blockRow) const {
    return path_ + "/" + std::to_string(band) + "/" + std::to_string(blockRow) + "/" + std::to_string(blockColumn);
}

// Checks the file's length before it touches the parts: one byte of flags, the mask if there is
// one, then the pixels, packed or plain. A plain block of 512 x 512 pixels with 4 bytes each and
// no mask has 1 + 1048576 bytes.
bool BlockStore::read(int32_t band, int32_t blockColumn, int32_t blockRow, const Plane& target) const {
    const std::optional<double> noData = layout_.noData[static_cast<size_t>(band - 1)];
    const std::string path = pathOf(band, blockColumn, blockRow);
    const size_t size = layout_.pixelsPerBlock() * static_cast<size_t>(bytesPerPixel(layout_.type));

    std::string content;
    if (!readFileIfThere(path, content)) {
        if (!noData || !fillPlane(target, *noData)) std::memset(target.pixels, 0, size);
        target.mask.clearAll();
        return false;
    }
    const auto failDamaged = [&] { fail(STG_E_READFAULT, path + " is damaged."); };
    if (content.empty()) failDamaged();
    const auto flags = static_cast<uint8_t>(content[0]);
    const size_t maskSize = flags & hasMask ? BitMask::bytesFor(target.size()) : 0;
    // Without this, the subtraction for storedSize could go below 0 and wrap around to a huge
    // number.
    if (content.size() < 1 + maskSize) failDamaged();
    const char* pixels = content.data() + 1 + maskSize;
    const size_t storedSize = content.size() - 1 - maskSize;

    if (flags & isPacked) {
        // As out isn't null, the pixels are unpacked right into the target, and got tells how much
        // room it has. Afterwards got is the size reached, which must be that of a whole block.
        void* out = target.pixels;
        size_t got = size;
        const CPLCompressor* unpack = CPLGetDecompressor("blosc");
        if (!unpack) fail(E_NOTIMPL, "This machine's GDAL can't unpack " + path + ".");
        if (!unpack->pfnFunc(pixels, storedSize, &out, &got, nullptr, unpack->user_data) || got != size) failDamaged();
    } else {
        if (storedSize != size) failDamaged();
        std::memcpy(target.pixels, pixels, size);
    }
    if (maskSize) std::memcpy(target.mask.data(), content.data() + 1, maskSize);
    else target.mask.setAll();
    // Pixels with the band's value are invalid even if the stored mask calls them valid. So a
    // value that is set later also holds for blocks that were written before.
    if (noData) maskNoData(target, *noData);
    return true;
}

// Leaves out the mask if all pixels are valid, and packs the pixels only if that makes them
// smaller. packedSize stays 0 for pixels that are stored plain, also where GDAL has no blosc or
// packing fails.
void BlockStore::replace(const std::string& path, const Plane& block) const {
    const size_t size = layout_.pixelsPerBlock() * static_cast<size_t>(bytesPerPixel(layout_.type));
    const size_t maskSize = block.mask.allValid() ? 0 : BitMask::bytesFor(block.size());
    void* packedPixels = nullptr;
    size_t packedSize = 0;
    if (const CPLCompressor* pack = CPLGetCompressor("blosc")) {
        // Blosc groups the bytes of the numbers by their place, so it needs the size of a single
        // number: a complex pixel of 8 bytes has two of 4.
        const std::string typeSize =
            "TYPESIZE=" + std::to_string(std::max(1, bytesPerPixel(layout_.type) / (isComplex(layout_.type) ? 2 : 1)));
        const char* const options[] = {"CNAME=lz4",     "CLEVEL=3",       "SHUFFLE=BYTE",
                                       "NUM_THREADS=1", typeSize.c_str(), nullptr};
        if (!pack->pfnFunc(block.pixels, size, &packedPixels, &packedSize, options, pack->user_data) ||
            packedSize >= size)
            packedSize = 0;
    }
    // Takes over the memory that the compressor allocated, so that it is freed however this method
    // ends.
    const std::unique_ptr<void, FreeMemory> owner(packedPixels);

    std::string content;
    content.reserve(1 + maskSize + (packedSize ? packedSize : size));
    content += static_cast<char>((maskSize ? hasMask : 0) | (packedSize ? isPacked : 0));
    content.append(reinterpret_cast<const char*>(block.mask.data()), maskSize);
    content.append(static_cast<const char*>(packedSize ? packedPixels : block.pixels), packedSize ? packedSize : size);

    // New folders and files get the access rights of the store, so that several users can fill one raster.
    std::string added = fileExists(path) ? "" : path;
    while (!added.empty() && !fileExists(splitPath(added).folder)) added = splitPath(added).folder;
    makeFolders(splitPath(path).folder);
    writeSmallFile(path, content);
    if (!added.empty()) giveRights(added, path_);
}

// Calls change(block, x, y, width, height, fromX, fromY) for each block that overlaps the window. x to height is the
// overlap in cells of the block; fromX and fromY are its corner in the window. `replaces`: the change writes all pixels
// of the overlap, so a block that is covered completely isn't read first.
template<class Change>
void BlockStore::change(int32_t band, int32_t column, int32_t row, int32_t width, int32_t height, bool replaces,
                        Change change) {
    // Subtracting from the raster's size avoids column + width, which could overflow.
    if (column < 0 || row < 0 || width > layout_.columns - column || height > layout_.rows - row || band < 1 ||
        band > layout_.bands)
        fail(E_INVALIDARG, "The window lies outside of " + path_ + ".");
    const OwnedPlane owned(layout_.blockWidth, layout_.blockHeight, layout_.type);
    const Plane& block = owned.plane();
    // Cells beyond the raster's edge are never copied from a window but still go to the file, so
    // they need defined content.
    clearPlane(block);

    const int32_t bw = layout_.blockWidth, bh = layout_.blockHeight;
    for (int32_t by = row / bh; by * int64_t{bh} < int64_t{row} + height; ++by)
        for (int32_t bx = column / bw; bx * int64_t{bw} < int64_t{column} + width; ++bx) {
            // With blocks 512 wide, a window at column 500 with a width of 100 touches two blocks.
            // The first gets 12 cells at x = 500 from fromX = 0, the second 88 cells at x = 0 from
            // fromX = 12.
            const int32_t left = std::max(column, bx * bw), top = std::max(row, by * bh);
            const int32_t right =
                static_cast<int32_t>(std::min<int64_t>(int64_t{column} + width, int64_t{bx + 1} * bw));
            const int32_t bottom = static_cast<int32_t>(std::min<int64_t>(int64_t{row} + height, int64_t{by + 1} * bh));
            // Held from reading until the new file is in place; otherwise two writers could start
            // from the same old block, and the later one would undo the other's pixels. Blocks are
            // numbered by band, row and column: with 2 x 2 blocks, band 2, row 1, column 0 is (1 *
            // 2 + 1) * 2 + 0 = 6.
            const BlockLock lock(path_, (int64_t{band - 1} * layout_.blockRows() + by) * layout_.blockColumns() + bx);
            // At the edge, the cells inside of the raster are enough: of 1000 columns, the second
            // block of 512 has only 488.
            const bool whole = right - left == std::min(bw, layout_.columns - bx * bw) &&
                               bottom - top == std::min(bh, layout_.rows - by * bh);
            if (!(replaces && whole)) read(band, bx, by, block);
            else block.mask.clearAll();  // cells of the block beyond the raster's edge stay invalid
            change(block, left - bx * bw, top - by * bh, right - left, bottom - top, left - column, top - row);
            replace(pathOf(band, bx, by), block);
        }
}

void BlockStore::write(int32_t band, int32_t column, int32_t row, const Plane& source) {
    if (source.type != layout_.type) fail(E_INVALIDARG, "The pixels are of another type than those of " + path_ + ".");
    const std::optional<double> noData = layout_.noData[static_cast<size_t>(band - 1)];
    change(band, column, row, source.width, source.height, true,
           [&](const Plane& block, int32_t x, int32_t y, int32_t w, int32_t h, int32_t fromX, int32_t fromY) {
               copyPart(source, fromX, fromY, block, x, y, w, h);
               // Goes over the whole block, so cells beyond the raster's edge, which are invalid,
               // get the value too.
               if (noData) fillInvalid(block, *noData);
           });
}

// The height follows from the number of bits, so valid must hold full rows of this width, and the
// width can't be 0. Each block is read first because its pixels have to survive. Pixels that hold
// the band's NoData value are invalid again at the next read, even if they are marked valid here.
void BlockStore::writeMask(int32_t band, int32_t column, int32_t row, int32_t width, const BitMask& valid) {
    const auto height = static_cast<int32_t>(valid.size() / static_cast<size_t>(width));
    change(band, column, row, width, height, false,
           [&](const Plane& block, int32_t x, int32_t y, int32_t w, int32_t h, int32_t fromX, int32_t fromY) {
               // Rows are counted in the block's width on one side and in the window's on the
               // other.
               for (int32_t i = 0; i < h; ++i)
                   block.mask.copy(static_cast<size_t>(y + i) * block.width + x, valid,
                                   static_cast<size_t>(fromY + i) * width + fromX, static_cast<size_t>(w));
           });
}

}  // namespace vexa
