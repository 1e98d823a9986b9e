// Gives NoData pixels the values of their neighbours, so that windows may overlap them. The validity mask doesn't
// change.
//
// Values spread only a limited distance, so that the result doesn't depend on the block in which a pixel is read. The
// distance suffices for a window that begins at the pixel and for one around it.
#pragma once

#include "platform/raster_core/plane_view.h"
#include "platform/raster_core/vectorized.h"

#include <algorithm>
#include <bit>
#include <utility>
#include <vector>

namespace vexa {

inline int32_t fillPasses(int32_t longerSide) { return longerSide / 2; }
// The greatest distance from which other pixels influence a filled value.
inline int32_t fillReach(int32_t longerSide) { return 2 * fillPasses(longerSide); }

// A bit mask of pixels; the first of 64 pixels is the highest bit. Rows begin with a new word and are surrounded by
// zeros.
class BitRows {
public:
    BitRows(int32_t width, int32_t height)
        : words_((static_cast<size_t>(width) + 63) / 64), bits_((words_ + 1) * (static_cast<size_t>(height) + 2) + 1) {}
    size_t words() const { return words_; }
    uint64_t* operator[](int32_t y) { return bits_.data() + (words_ + 1) * static_cast<size_t>(y + 1) + 1; }

private:
    size_t words_;
    std::vector<uint64_t> bits_;
};

// Each NoData pixel takes the value of the first neighbour that has one, in the order of forEachNeighbour.
template<class T> class NeighbourFill {
public:
    explicit NeighbourFill(const PlaneView<T>& view)
        : view_(view),
          lastWordMask_(~uint64_t{0} << (63 - (view.width - 1) % 64)),
          knownPixels_(view.width, view.height),
          reachedPixels_(knownPixels_),
          foundBits_(knownPixels_.words()) {
        for (int32_t y = 0; y < view.height; ++y) {
            uint64_t* const row = knownPixels_[y];
            for (size_t i = 0, first = view.index(0, y); i < knownPixels_.words(); ++i, first += 64)
                row[i] = view.mask.wordFrom(first);
            row[knownPixels_.words() - 1] &= lastWordMask_;
        }
    }

    // First half of a pass: NoData pixels next to a pixel with a value take it.
    void takeFromBeside() {
        for (int32_t y = 0; y < view_.height; ++y) {
            find(y, knownPixels_);
            uint64_t *const found = foundBits_.data(), *const known = knownPixels_[y], *const near = reachedPixels_[y];
            for (size_t i = 0, words = foundBits_.size(); i < words; ++i) {
                near[i] = known[i] | found[i];
                if (found[i]) take(y, i, knownPixels_);
            }
        }
    }
    // Second half of a pass: values from above and from the left spread one pixel further. It goes backwards, because a
    // pixel's old value is needed by the pixels behind it.
    void spreadFurther() {
        for (int32_t y = view_.height - 1; y >= 0; --y) {
            find(y, reachedPixels_);
            uint64_t *const found = foundBits_.data(), *const known = knownPixels_[y], *const near = reachedPixels_[y];
            for (size_t i = foundBits_.size(); i-- > 0;) {
                found[i] &= ~bitsAt(known + i, -1);  // these pixels already have the value of the left neighbour
                if (found[i]) take(y, i, reachedPixels_);
            }
            for (size_t i = 0, words = foundBits_.size(); i < words; ++i) near[i] |= found[i];
        }
        std::swap(knownPixels_, reachedPixels_);
    }

private:
    // Shifts a row of bits so that each pixel's bit is that of its neighbour.
    static uint64_t bitsAt(const uint64_t* row, int dx) {
        return dx < 0 ? row[0] >> 1 | row[-1] << 63 : dx > 0 ? row[0] << 1 | row[1] >> 63 : row[0];
    }
    // Calls work(bits, dx, dy) for the neighbours until it returns true. `before` is the mask for the pixels to the
    // left.
    template<class Work>
    static void forEachNeighbour(const uint64_t* above, const uint64_t* before, const uint64_t* after,
                                 const uint64_t* below, Work&& work) {
        work(bitsAt(before, -1), -1, 0) || work(bitsAt(above, 0), 0, -1) || work(bitsAt(after, 1), 1, 0) ||
            work(bitsAt(below, 0), 0, 1) || work(bitsAt(above, -1), -1, -1) || work(bitsAt(above, 1), 1, -1) ||
            work(bitsAt(below, -1), -1, 1) || work(bitsAt(below, 1), 1, 1);
    }

    // Finds the pixels of a row that have no value but a neighbour with one.
    void find(int32_t y, BitRows& before) {
        vectorized([=, known = knownPixels_[y], above = before[y - 1], left = before[y], below = knownPixels_[y + 1],
                    found = foundBits_.data(), words = foundBits_.size()] {
#pragma GCC ivdep
            for (size_t i = 0; i < words; ++i) {
                uint64_t any = 0;
                forEachNeighbour(above + i, left + i, known + i, below + i, [&](uint64_t bits, int, int) {
                    any |= bits;
                    return false;
                });
                found[i] = any & ~known[i];
            }
        });
        foundBits_.back() &= lastWordMask_;
    }

    void take(int32_t y, size_t word, BitRows& before) {
        T* const pixels = view_.row(y) + word * 64;
        uint64_t left = foundBits_[word];
        forEachNeighbour(before[y - 1] + word, before[y] + word, knownPixels_[y] + word, knownPixels_[y + 1] + word,
                         [&](uint64_t bits, int dx, int dy) {
                             copyRuns(left & bits, pixels + dy * view_.width + dx, pixels);
                             return (left &= ~bits) == 0;
                         });
    }

    static void copyRuns(uint64_t bits, const T* from, T* to) {
        while (bits) {
            const int first = std::countl_zero(bits), end = first + std::countl_one(bits << first);
            std::copy_backward(from + first, from + end, to + end);
            bits = end < 64 ? bits & ~uint64_t{0} >> end : 0;
        }
    }

    const PlaneView<T>& view_;
    const uint64_t lastWordMask_;          // mask of the pixels in the last word of a row
    BitRows knownPixels_, reachedPixels_;  // near_: pixels with a value after this pass
    std::vector<uint64_t> foundBits_;
};

// `longerSide` is that of the window. In each pass, values spread by two pixels to the right and down, and by one to
// the left and up. With `singleRing` there is one pass of one pixel.
template<class T> void fillNoData(const PlaneView<T>& view, int32_t longerSide, bool singleRing) {
    int32_t passes = fillPasses(longerSide);
    if (passes < 1 || view.mask.allValid()) return;
    NeighbourFill<T> fill(view);
    for (; passes > 0; --passes) {
        fill.takeFromBeside();
        if (singleRing) return;
        fill.spreadFurther();
    }
}

}  // namespace vexa
