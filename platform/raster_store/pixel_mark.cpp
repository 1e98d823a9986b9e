/*
 * Lays a grid of sample windows over a raster, hashes the pixels in each part of a window, and
 * compares two such sets of hashes. The constructor derives the grid from the raster and block
 * sizes alone, so equal sizes give equal places. A hash of 0 means unknown throughout:
 * readHashes() fills in just those, forget() sets them back to 0, and isSameRaster() leaves them
 * out of the comparison. text() and the constructor that parses it carry a mark from one session
 * to another.
 */
#include "platform/raster_store/pixel_mark.h"

#include "platform/com/numbers.h"
#include "platform/core/stable_hash.h"
#include "platform/raster_core/owned_plane.h"

#include <vexa/packings.h>

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>
#include <optional>

namespace vexa {
namespace {

constexpr size_t digits = 8;  // hexadecimal digits of a hash

// A variant of FNV-1a over 64-bit words. The result is the same in every version and process. A uniform area has the
// same hash at any size.
uint32_t hashOf(std::string_view bytes, size_t bytesPerPixel) {
    // Bytes that equal themselves shifted by one pixel are all the same pixel, so one pixel stands
    // for the whole part. isSameRaster() relies on this to notice uniform rasters although parts
    // differ in size.
    if (bytes.substr(bytesPerPixel) == bytes.substr(0, bytes.size() - bytesPerPixel))
        bytes = bytes.substr(0, bytesPerPixel);
    uint64_t hash = stableHashStart;
    for (; bytes.size() >= sizeof hash; bytes.remove_prefix(sizeof hash)) {
        uint64_t word;
        std::memcpy(&word, bytes.data(), sizeof word);
        hash = std::rotl(hash ^ word, 27) * stableHashPrime;
    }
    hash = stableHash(bytes, hash);
    // 0 is reserved for unknown parts.
    return std::max(static_cast<uint32_t>(hash ^ (hash >> 32)), 1u);
}

}  // namespace

int32_t PixelMark::Axis::begin(int32_t window) const {
    if (width == 0) return static_cast<int32_t>(int64_t{cells} * window / windows);
    // The middle of the window's share of the axis, rounded down to a multiple of the width. With
    // 40000 cells and 10 windows of 512, window 0 has its middle at 2000 and begins at 1536;
    // window 1 begins at 5632.
    return static_cast<int32_t>(int64_t{cells} * (2 * window + 1) / (2 * windows) / width * width);
}
int32_t PixelMark::Axis::end(int32_t window) const {
    return width == 0 ? begin(window + 1) : std::min(begin(window) + width, cells);
}
// Parts are numbered along the whole axis. A window of 125 cells in 4 parts has them begin at 0,
// 31, 62 and 93.
int32_t PixelMark::Axis::partBegin(int32_t part) const {
    const int32_t first = begin(part / parts), last = end(part / parts);
    return first + (last - first) * (part % parts) / parts;
}
int32_t PixelMark::Axis::partEnd(int32_t part) const {
    // The last part ends with its window, since the next part begins beyond the gap between
    // windows.
    return (part + 1) % parts == 0 ? end(part / parts) : partBegin(part + 1);
}

PixelMark::Axis PixelMark::axisOf(int32_t cells, int32_t block, int32_t windows) {
    for (;; ++windows) {
        // The greatest distance between the starts of neighbouring windows, in blocks. For 40000
        // cells in blocks of 512, 8 windows give 10 and a gap of 9 * 512 = 4608, more than a tenth
        // of the axis. The loop goes on to 10 windows, where the gap is 7 * 512 = 3584.
        const int64_t blocksApart = cells / (int64_t{block} * windows) + 1;
        if (blocksApart == 1)  // all blocks are sampled
            return cells < 32 ? Axis{cells, block, 1, cells, 0} : Axis{cells, block, 8, 4, 0};
        if (windows == 32) return {cells, block, 32, 1, std::min(block, 64)};
        if (windows == 16) return {cells, block, 16, 2, block};
        if ((blocksApart - 1) * block < cells / 10) return {cells, block, windows, 4, block};
    }
}

PixelMark::PixelMark(int32_t columns, int32_t rows, int32_t blockWidth, int32_t blockHeight) {
    constexpr int64_t seenWhole = 2048 * 2048, mostCells = 4096 * 4096;
    // The block size may come from the row of a catalog, and be invalid.
    if (blockWidth < 1 || blockHeight < 1) blockWidth = blockHeight = 512;
    const auto cellsIn = [&](int64_t windows) {
        return std::min<int64_t>(columns, windows * blockWidth) * std::min<int64_t>(rows, windows * blockHeight);
    };
    // Halved until the sampled blocks hold at most mostCells. Blocks of 512 x 512 in a large
    // raster end at 8 windows, as 8 * 512 = 4096 along each axis.
    int32_t windows = 32;
    while (windows > 8 && cellsIn(windows) > mostCells) windows /= 2;
    // Taking the whole raster as one block makes axisOf() cover both axes without gaps.
    const bool isSmall = int64_t{columns} * rows <= seenWhole;
    across_ = axisOf(columns, isSmall ? columns : blockWidth, windows);
    down_ = axisOf(rows, isSmall ? rows : blockHeight, windows);
    hashes_.resize(static_cast<size_t>(across_.count() * down_.count()));
}

PixelMark::PixelMark(std::string_view text) {
    int32_t sizes[4];
    for (int32_t& size : sizes) {
        const size_t end = std::min(text.find(' '), text.size());
        int64_t number = 0;
        // Each early return leaves the mark empty, as the members are set only by the move at the
        // end.
        if (!readInteger(text.substr(0, end), number) || number < 1 || number > INT32_MAX) return;
        size = static_cast<int32_t>(number);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    PixelMark mark(sizes[0], sizes[1], sizes[2], sizes[3]);
    if (text.size() != mark.hashes_.size() * digits) return;
    for (uint32_t& hash : mark.hashes_) {
        const char* const end = text.data() + digits;
        if (std::from_chars(text.data(), end, hash, 16).ptr != end) return;
        text.remove_prefix(digits);
    }
    *this = std::move(mark);
}

std::string PixelMark::text() const {
    std::string text;
    if (isEmpty()) return text;
    // The sizes suffice to lay out the same grid again. For a small raster the block size written
    // is that of the raster: 1000 x 800 gives "1000 800 1000 800 ".
    for (const int32_t size : {across_.cells, down_.cells, across_.block, down_.block})
        text += std::to_string(size) + " ";
    for (const uint32_t hash : hashes_) {
        char one[digits + 1];
        std::snprintf(one, sizeof one, "%08x", hash);
        text += one;
    }
    return text;
}

PixelMark PixelMark::unknown() const {
    PixelMark same = *this;
    std::ranges::fill(same.hashes_, 0);
    return same;
}

void PixelMark::readHashes(const PixelSource& source, int32_t band) {
    for (int32_t y = 0; y < down_.windows; ++y)
        for (int32_t x = 0; x < across_.windows; ++x) readWindow(source, band, x, y);
}

void PixelMark::readWindow(const PixelSource& source, int32_t band, int32_t windowAcross, int32_t windowDown) {
    const int32_t left = across_.begin(windowAcross), top = down_.begin(windowDown);
    const int32_t width = across_.end(windowAcross) - left, height = down_.end(windowDown) - top;
    const rstPixelType type = source.shape()->bands.at(static_cast<size_t>(band - 1)).type;
    const auto each = static_cast<size_t>(bytesPerPixel(type));
    std::optional<OwnedPlane> window;
    for (int32_t y = windowDown * down_.parts; y < (windowDown + 1) * down_.parts; ++y)
        for (int32_t x = windowAcross * across_.parts; x < (windowAcross + 1) * across_.parts; ++x) {
            const int32_t column = across_.partBegin(x), columns = across_.partEnd(x) - column;
            const int32_t row = down_.partBegin(y), rows = down_.partEnd(y) - row;
            // Known hashes are kept, so after forget() just the changed parts are read anew. A
            // window one row high in two parts has an empty first part, whose hash stays 0.
            if (hashAt(x, y) != 0 || columns == 0 || rows == 0) continue;
            // Read once for all parts of the window, and not at all if none of them is needed.
            if (!window)
                source.read(band, {double(left), double(top), double(width), double(height)},
                            window.emplace(width, height, type).plane());
            const OwnedPlane part(columns, rows, type);
            copyPart(window->plane(), column - left, row - top, part.plane(), 0, 0, columns, rows);
            hashAt(x, y) = hashOf({static_cast<const char*>(part.plane().pixels), part.plane().size() * each}, each);
        }
}

CellWindow changedCells(const CellWindow& area, std::string_view packing, int32_t blockWidth, int32_t blockHeight) {
    if (packing.empty() || isLossless(packing)) return area;
    if (blockWidth < 1 || blockHeight < 1) return {0, 0, INT32_MAX, INT32_MAX};
    // With blocks of 256, columns 500 to 599 grow to 256 to 767.
    const int64_t column = area.column / blockWidth * blockWidth, row = area.row / blockHeight * blockHeight;
    const auto upTo = [](int64_t end, int64_t block) { return (end + block - 1) / block * block; };
    return {column, row, upTo(area.column + area.columns, blockWidth) - column,
            upTo(area.row + area.rows, blockHeight) - row};
}
void PixelMark::forget(const CellWindow& area) {
    for (int32_t y = 0; y < down_.count(); ++y)
        for (int32_t x = 0; x < across_.count(); ++x) {
            const int32_t column = across_.partBegin(x), row = down_.partBegin(y);
            const CellWindow part{column, row, across_.partEnd(x) - column, down_.partEnd(y) - row};
            if (!part.common(area).isEmpty()) hashAt(x, y) = 0;
        }
}

bool PixelMark::isSameRaster(const PixelMark& before, const PixelMark& now, bool isSameFile) {
    if (before.isEmpty() || !before.samplesSamePlaces(now)) return false;
    const auto at = [&](const std::vector<uint32_t>& hashes, int32_t x, int32_t y) {
        // One row length serves both marks, because they sample the same places.
        return hashes[static_cast<size_t>(y * now.across_.count() + x)];
    };
    const auto isOther = [&](int32_t x, int32_t y) {
        const uint32_t old = at(before.hashes_, x, y), own = at(now.hashes_, x, y);
        return old != 0 && own != 0 && old != own;
    };
    size_t seen = 0, known = 0;
    uint32_t last = 0;
    bool isEven = true, isCorrected = false;
    for (int32_t y = 0; y < now.down_.count(); ++y)
        for (int32_t x = 0; x < now.across_.count(); ++x) {
            const uint32_t own = at(now.hashes_, x, y);
            if (own == 0) continue;
            isEven = isEven && (seen == 0 || own == last);
            last = own;
            ++seen;
            known += at(before.hashes_, x, y) != 0;
            if (!isOther(x, y)) continue;
            isCorrected = true;
            // Four differing parts in a square mean another raster, even in the same file. Smaller
            // patterns count as corrections.
            if (x > 0 && y > 0 && isOther(x - 1, y) && isOther(x, y - 1) && isOther(x - 1, y - 1)) return false;
        }
    // The same file needs more than a sixteenth of the parts known before; another file needs more
    // than half, no difference and pixels that vary. If nothing is known, both tests fail.
    return isSameFile ? known * 16 > seen : !isCorrected && !isEven && known * 2 > seen;
}

}  // namespace vexa
