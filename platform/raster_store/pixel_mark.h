// Knows a raster again by its pixels, whatever other programs have done to its file: edits that wait for their commit belong to
// this raster, and not to the next edition of a map that comes by its name.
//
//     PixelMark mark(columns, rows, blockWidth, blockHeight);   // nothing is known yet
//     mark.look(source, band);
//     mark.forget({column, row, width, height});                // these pixels change: the next look reads them anew
//
// Packed blocks take long to read. So a look takes some of them, no more than 64 to 100 where they are large; no square of a
// hundredth of the raster fits in between. Rasters up to 2048 x 2048 are seen whole.
#pragma once

#include "platform/raster_core/pixel_source.h"

#include <string>
#include <string_view>
#include <vector>

namespace vexa {

class PixelMark {
public:
    PixelMark() = default;  // of no raster
    PixelMark(int32_t columns, int32_t rows, int32_t blockWidth, int32_t blockHeight);
    explicit PixelMark(std::string_view text);  // as `text` gives it; of no raster where it is something else
    std::string text() const;
    bool isEmpty() const { return hashes_.empty(); }
    PixelMark unknown() const;  // which looks at the same places
    bool looksLike(const PixelMark& other) const { return across_ == other.across_ && down_ == other.down_; }

    void look(const PixelSource& source, int32_t band);
    void forget(const CellWindow& area);

    // Whether it is still the raster that it was. In the same file single pixels may have been corrected since. Where all pixels are
    // alike any empty raster has them, and the file alone tells. Where nearly all pixels have been written since, nothing does.
    static bool isSameRaster(const PixelMark& before, const PixelMark& now, bool isSameFile);

private:
    // Windows along one side, each in so many parts.
    struct Axis {
        int32_t cells = 0, block = 0;
        int32_t windows = 0, parts = 0;
        int32_t width = 0;  // of a window; 0: they touch each other

        bool operator==(const Axis&) const = default;
        int32_t count() const { return windows * parts; }
        int32_t begin(int32_t window) const;
        int32_t end(int32_t window) const;
        int32_t partBegin(int32_t part) const;
        int32_t partEnd(int32_t part) const;
    };
    static Axis axisOf(int32_t cells, int32_t block, int32_t windows);
    uint32_t& hashAt(int32_t x, int32_t y) { return hashes_[static_cast<size_t>(y * across_.count() + x)]; }
    void lookInto(const PixelSource& source, int32_t band, int32_t windowAcross, int32_t windowDown);

    Axis across_, down_;
    std::vector<uint32_t> hashes_;  // of all parts; 0: not known
};

// Which cells a write to this area may change: JPEG and its like pack whole blocks anew. All cells where nobody knows the blocks.
CellWindow changedCells(const CellWindow& area, std::string_view packing, int32_t blockWidth, int32_t blockHeight);

}  // namespace vexa
