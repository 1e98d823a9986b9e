// Goes over an area block by block. Blocks at the far edges are cut; every pixel is in exactly one of them.
#pragma once

#include <algorithm>
#include <cstdint>

namespace vexa {

struct PixelArea {
    int32_t x = 0, y = 0, width = 0, height = 0;
    bool operator==(const PixelArea&) const = default;
};

class BlockWalk {
public:
    BlockWalk() = default;
    BlockWalk(const PixelArea& area, int32_t blockWidth, int32_t blockHeight, bool byColumns = false)
        : area_(area), width_(blockWidth), height_(blockHeight), byColumns_(byColumns) {}

    // False at the end, and ever after.
    bool next(PixelArea& block) {
        if (line_ >= lines()) return false;
        if (along_ == 0) depth_ = byColumns_ ? width_ : height_;
        const int32_t length = std::min(byColumns_ ? height_ : width_, lineLength() - along_),
                      depth = std::min(depth_, lines() - line_);
        if (byColumns_) block = {area_.x + line_, area_.y + along_, depth, length};
        else block = {area_.x + along_, area_.y + line_, length, depth};
        along_ += length;
        if (along_ >= lineLength()) along_ = 0, line_ += depth;
        return true;
    }
    void restart() { along_ = line_ = 0; }
    bool started() const { return along_ > 0 || line_ > 0; }

    // Of the blocks that follow; across the walk it holds from the next line of blocks on.
    void resize(int32_t blockWidth, int32_t blockHeight) { width_ = blockWidth, height_ = blockHeight; }
    // Another order begins anew: what was walked so far has no shape that it could go on from.
    void setByColumns(bool byColumns) {
        if (byColumns_ != byColumns) restart();
        byColumns_ = byColumns;
    }
    int32_t blockWidth() const { return width_; }
    int32_t blockHeight() const { return height_; }

private:
    int32_t lineLength() const {
        return area_.width > 0 && area_.height > 0 ? (byColumns_ ? area_.height : area_.width) : 0;
    }
    int32_t lines() const { return lineLength() ? (byColumns_ ? area_.width : area_.height) : 0; }

    PixelArea area_;
    int32_t width_ = 0, height_ = 0;
    bool byColumns_ = false;
    int32_t along_ = 0, line_ = 0, depth_ = 0;  // the next block begins here
};

}  // namespace vexa
