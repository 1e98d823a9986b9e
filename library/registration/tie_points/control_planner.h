// Chooses where images of a catalog are compared with a reference whose place on the ground is known: in blocks of the
// windows that both share. A window is the area of an image, or of one of the reference's images when it has several.
#pragma once

#include "registration/base/overlaps.h"
#include "registration/base/sample_grid.h"

#include <optional>
#include <random>

namespace vexa {

struct ControlOptions {
    int32_t blockSize = 512, blockCount = 9;  // pixels along a side; blocks in a window
    bool startsInOrder = false;               // with the middle, the corners and places between them; false: at random
    int32_t enoughMatched = 0;                // ends a window after so many blocks have matched; 0: all are tried
};

class ControlPointPlan {
public:
    // All shapes are in one reference. Raises E_FAIL when the images don't meet the reference, or when no image tells
    // its cell size.
    ControlPointPlan(std::vector<Shape> footprints, const std::vector<double>& cellSizes, std::vector<Shape> reference,
                     bool isCatalog, const ControlOptions& options);

    struct Block {
        int32_t window = 0;    // counts from 1
        size_t reference = 0;  // index of the reference's image
        Box2 extent;
        int32_t columns = 0, rows = 0;
        std::vector<size_t> images;  // indices of those that see the block
    };
    bool nextBlock(Block& block);
    void addMatched(int32_t window) { matchedCount_ += window == window_; }
    size_t size() const { return windows_.size(); }

private:
    using Cell = SampleGrid::Cell;
    void startWindow();
    bool chooseCell(Cell& cell);
    bool take(const Cell& cell, Block& block);

    const ControlOptions options_;
    const Overlaps images_;
    const std::vector<Shape> reference_;
    const bool isCatalog_;
    std::optional<SampleGrid> grid_;
    std::vector<size_t> windows_;
    std::mt19937 random_{4};

    size_t nextWindow_ = 0;
    int32_t window_ = 0, blocksLeft_ = 0, matchedCount_ = 0;
    const Shape* shape_ = nullptr;
    CellWindow cells_;
    size_t fixedSampleCount_ = 0;
    std::vector<Cell> untriedCells_;
};

}  // namespace vexa
