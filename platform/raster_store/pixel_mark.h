// Recognises a raster by its pixels, even if other programs have rewritten its file. Edits that wait for their commit
// are then applied to this raster only, and not to a new edition of the map with the same name.
//
//     PixelMark mark(columns, rows, blockWidth, blockHeight);   // all hashes are unknown
//     mark.look(source, band);
//     mark.forget({column, row, width, height});                // these pixels change: the next call reads them anew
//
// Compressed blocks are slow to read. So only a sample of the blocks is hashed, no more than 64 to 100 if they are
// large. Any square with a hundredth of the raster's area overlaps the sample. Rasters of up to 2048 x 2048 pixels are
// hashed completely.
#pragma once

#include "platform/raster_core/pixel_source.h"

#include <string>
#include <string_view>
#include <vector>

namespace vexa {

class PixelMark {
public:
    PixelMark() = default;  // belongs to no raster
    PixelMark(int32_t columns, int32_t rows, int32_t blockWidth, int32_t blockHeight);
    explicit PixelMark(std::string_view text);  // parses the result of text(); empty if it is damaged
    std::string text() const;
    bool isEmpty() const { return hashes_.empty(); }
    PixelMark unknown() const;  // samples the same places, with all hashes unknown
    bool samplesSamePlaces(const PixelMark& other) const { return across_ == other.across_ && down_ == other.down_; }

    void readHashes(const PixelSource& source, int32_t band);
    void forget(const CellWindow& area);

    // Compares the marks of a raster before and now. In the same file, single pixels may have been corrected since. A
    // raster whose pixels are all equal can't be recognised by them; then only the same file counts. If nearly all
    // pixels have been written since, the raster counts as another one.
    static bool isSameRaster(const PixelMark& before, const PixelMark& now, bool isSameFile);

private:
    // The sampled windows along one axis, each divided into parts with a hash of their own.
    struct Axis {
        int32_t cells = 0, block = 0;
        int32_t windows = 0, parts = 0;
        int32_t width = 0;  // of a window; 0: windows cover the axis without gaps

        bool operator==(const Axis&) const = default;
        int32_t count() const { return windows * parts; }
        int32_t begin(int32_t window) const;
        int32_t end(int32_t window) const;
        int32_t partBegin(int32_t part) const;
        int32_t partEnd(int32_t part) const;
    };
    static Axis axisOf(int32_t cells, int32_t block, int32_t windows);
    uint32_t& hashAt(int32_t x, int32_t y) { return hashes_[static_cast<size_t>(y * across_.count() + x)]; }
    void readWindow(const PixelSource& source, int32_t band, int32_t windowAcross, int32_t windowDown);

    Axis across_, down_;
    std::vector<uint32_t> hashes_;  // of all parts, row by row; 0: unknown
};

// The cells that a write to `area` may change: JPEG and other lossy packings compress whole blocks anew. Without a known
// block size, these are all cells.
CellWindow changedCells(const CellWindow& area, std::string_view packing, int32_t blockWidth, int32_t blockHeight);

}  // namespace vexa
