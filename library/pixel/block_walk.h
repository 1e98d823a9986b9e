// Walks over an area block by block. Blocks at the right and lower edge are cut; every pixel is in exactly one block.
#pragma once

#include "platform/raster_core/grid_geometry.h"

#include <algorithm>

namespace vexa {

class BlockWalk {
public:
    BlockWalk() = default;
    BlockWalk(const CellWindow& area, int32_t blockWidth, int32_t blockHeight)
        : area_(area), width_(blockWidth), height_(blockHeight) {}

    // False at the end, and in every later call.
    bool nextBlock(CellWindow& block) {
        if (line_ >= lines()) return false;
        if (nextPosition_ == 0) depth_ = byColumns_ ? width_ : height_;
        const int64_t length = std::min<int64_t>(byColumns_ ? height_ : width_, lineLength() - nextPosition_),
                      depth = std::min(depth_, lines() - line_);
        if (byColumns_) block = {area_.column + line_, area_.row + nextPosition_, depth, length};
        else block = {area_.column + nextPosition_, area_.row + line_, length, depth};
        nextPosition_ += length;
        if (nextPosition_ >= lineLength()) {
            nextPosition_ = 0;
            line_ += depth;
        }
        return true;
    }
    void restart() { nextPosition_ = line_ = 0; }
    bool hasStarted() const { return nextPosition_ > 0 || line_ > 0; }

    // Changes the size of the following blocks. The present line of blocks keeps its height (or its width, in a walk by
    // columns).
    void resize(int32_t blockWidth, int32_t blockHeight) { width_ = blockWidth, height_ = blockHeight; }
    // Another direction restarts the walk, as the part that was covered so far can't be continued in it.
    void setByColumns(bool byColumns) {
        if (byColumns_ != byColumns) restart();
        byColumns_ = byColumns;
    }
    int32_t blockWidth() const { return width_; }
    int32_t blockHeight() const { return height_; }

private:
    int64_t lineLength() const { return byColumns_ ? area_.rows : area_.columns; }
    int64_t lines() const { return area_.isEmpty() ? 0 : byColumns_ ? area_.columns : area_.rows; }

    CellWindow area_;
    int32_t width_ = 0, height_ = 0;
    bool byColumns_ = false;
    int64_t nextPosition_ = 0, line_ = 0,
            depth_ = 0;  // where the next block begins, and how deep its line of blocks is
};

}  // namespace vexa
