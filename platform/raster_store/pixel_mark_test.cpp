/*
 * Checks with an artificial raster that the sample touches few blocks yet notices changes
 * anywhere, and that comparisons tell corrections from other rasters. Map computes its pixels from
 * their position, so two maps of the same size differ only in the area given as `other` or by
 * being even. Its mark() reads the hashes through readInside(), which also records the blocks
 * touched; the tests then pass marks to forget() and isSameRaster().
 */
#include "platform/raster_store/pixel_mark.h"

#include <gtest/gtest.h>

#include <set>

namespace vexa {
namespace {

// A raster in which one area may differ. It records the blocks that are read.
class Map final : public PixelSource {
public:
    Map(int32_t columns, int32_t rows, int32_t blockWidth, int32_t blockHeight, CellWindow other = {},
        bool isEven = false)
        : other_(other), isEven_(isEven) {
        shape_->grid.columns = columns, shape_->grid.rows = rows, shape_->bands = {{PT_U8, {}}};
        shape_->blockWidth = blockWidth, shape_->blockHeight = blockHeight;
    }
    // The mark goes through its text and back, so the tests also cover parsing: a text that failed
    // to parse would give an empty mark, which matches nothing.
    PixelMark mark() const {
        PixelMark mark(shape_->grid.columns, shape_->grid.rows, shape_->blockWidth, shape_->blockHeight);
        mark.readHashes(*this, 1);
        return PixelMark(mark.text());
    }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t) const override { return {}; }
    size_t blocksRead() const { return blocks_.size(); }

private:
    void readInside(int32_t, const CellArea& area, std::span<const Plane> planes, Resampling) const override {
        auto* pixel = static_cast<uint8_t*>(planes[0].pixels);
        const auto left = static_cast<int64_t>(area.column), top = static_cast<int64_t>(area.row);
        for (int64_t y = top; y < top + planes[0].height; ++y)
            for (int64_t x = left; x < left + planes[0].width; ++x) {
                // A window may begin inside a block, so the first column counts as well as each
                // block border.
                if (x == left || x % shape_->blockWidth == 0)
                    blocks_.insert({x / shape_->blockWidth, y / shape_->blockHeight});
                // With the default empty area, no pixel is changed.
                const bool isOther = !other_.common({x, y, 1, 1}).isEmpty();
                *pixel++ = static_cast<uint8_t>((isEven_ ? 0 : x / 3 + y / 2) + isOther);
            }
        planes[0].valid.setAll();
    }

    const std::shared_ptr<SourceShape> shape_ = std::make_shared<SourceShape>();
    const CellWindow other_;
    const bool isEven_;
    // Mutable because reading is const. As a set, it counts a block once however often it is read.
    mutable std::set<std::pair<int64_t, int64_t>> blocks_;
};

// The blocks are as in elevation models, photos and scans: tiles of several sizes, or rows.
TEST(PixelMark, SeesAHundredthOfAnyRasterInFewBlocks) {
    struct Kind {
        int32_t columns, rows, blockWidth, blockHeight;
        // The product of the windows along both axes where blocks are skipped: 8 * 8 for 12000 x
        // 12000, 10 * 10 for 40000 x 20000, and 32 single rows for the last kind.
        size_t mostBlocks;
    };
    for (const auto& [columns, rows, blockWidth, blockHeight, mostBlocks] : {Kind{64, 48, 64, 48, 1},
                                                                             {2048, 2048, 512, 512, 16},
                                                                             {12000, 12000, 512, 512, 64},
                                                                             {9000, 7000, 256, 256, 256},
                                                                             {40000, 20000, 512, 512, 100},
                                                                             {12000, 9000, 12000, 1, 32}}) {
        SCOPED_TRACE(std::to_string(columns) + ", " + std::to_string(blockWidth));
        const Map map(columns, rows, blockWidth, blockHeight);
        const PixelMark before = map.mark();
        EXPECT_LE(map.blocksRead(), mostBlocks);
        EXPECT_TRUE(PixelMark::isSameRaster(before, map.mark(), false));
        // A little over a tenth of each side, thus at least a hundredth of the area.
        const int32_t width = columns / 10 + 1, height = rows / 10 + 1;
        for (int32_t i = 0; i < 50; ++i) {
            // Columns move evenly from edge to edge. As 7 and 50 have no common factor, i * 7 % 50
            // takes each row step once, in scattered order, so the places don't just follow the
            // diagonal.
            const CellWindow place{int64_t{columns - width} * i / 49, int64_t{rows - height} * (i * 7 % 50) / 49, width,
                                   height};
            PixelMark changed = before;
            changed.forget(place);
            // The text changes only if a known hash was set to 0, that is, if the place overlaps a
            // sampled part.
            EXPECT_NE(changed.text(), before.text()) << place.column << " " << place.row;
        }
    }
}

TEST(PixelMark, TellsCorrectionsFromAnotherRaster) {
    const PixelMark before = Map(1000, 800, 256, 256).mark();
    const auto with = [](const CellWindow& place) { return Map(1000, 800, 256, 256, place).mark(); };
    // This raster is hashed whole, in 32 x 32 parts of about 31 x 25 pixels. One pixel changes one
    // part; 100 x 80 pixels change 4 x 4 parts, which contain the square that means another
    // raster.
    const PixelMark corrected = with({500, 400, 1, 1}), next = with({500, 400, 100, 80});
    EXPECT_TRUE(PixelMark::isSameRaster(before, corrected, true));
    EXPECT_FALSE(PixelMark::isSameRaster(before, corrected, false));
    EXPECT_FALSE(PixelMark::isSameRaster(before, next, true));

    PixelMark written = before;  // areas that were changed knowingly aren't compared
    // This leaves 1008 of 1024 parts known, all equal, which is enough even for another file.
    written.forget({500, 400, 100, 80});
    EXPECT_TRUE(PixelMark::isSameRaster(written, next, false));
    written.forget({0, 0, 1000, 800});
    EXPECT_FALSE(PixelMark::isSameRaster(written, next, true)) << "nothing is left to know it by";

    const PixelMark empty = Map(1000, 800, 256, 256, {}, true).mark();
    EXPECT_TRUE(PixelMark::isSameRaster(empty, empty, true));
    EXPECT_FALSE(PixelMark::isSameRaster(empty, empty, false)) << "all empty rasters are alike";
    // Sizes of 1 x 2 call for two hashes, or 16 digits, but one character follows.
    EXPECT_TRUE(PixelMark("1 2 3 4 x").isEmpty());

    // The block size from a catalog may be damaged.
    PixelMark unknownBlocks(3000, 3000, 0, 0);
    // Unknown block sizes make the change cover all cells. The hashes become unknown but stay in
    // place, so the mark isn't empty.
    unknownBlocks.forget(changedCells({1, 1, 1, 1}, "JPEG", 0, 0));
    EXPECT_FALSE(unknownBlocks.isEmpty());
}

}  // namespace
}  // namespace vexa
