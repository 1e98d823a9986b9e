// Medians of a small window that moves down a plane.
#pragma once

#include "filter/basic_filter.h"
#include "filter/window_median.h"
#include "platform/raster_core/mask_bytes.h"

namespace vexa {

// Keeps the last rows of the plane as sortable keys in a ring, so each new row costs one
// conversion and overwrites the oldest. A median doesn't depend on the order of rows, so the ring
// is passed on without being rotated. With holes, a parallel ring of masks and a record for each
// 64 columns tell which stretches need the slower search. find reads these copies and not the
// plane, so rows that have been entered may be overwritten.
template<class T> class Medians {
    using Key = OrderKey<T>;

public:
    // The stride leaves padding behind each row, so that whole vectors can be read past the last
    // pixel.
    Medians(const PlaneView<T>& plane, const FilterWindow& window, bool holes)
        : plane_(plane),
          width_(static_cast<size_t>(plane.width)),
          rows_(static_cast<size_t>(window.rows)),
          columns_(static_cast<size_t>(window.columns)),
          stride_(wholeVectors(width_) + wholeVectors(columns_)),
          holes_(holes),
          keys_(stride_ * rows_),
          medians_(stride_),
          median_(rows_, columns_) {
        if (!holes_) return;
        validKeys_.resize(keys_.size());
        bytes_.resize(width_);
        // Bits behind the plane's width stay 1, so the padding doesn't count as NoData. With a
        // width of 100, the second word has a hole only if one of the pixels 64 to 99 is invalid.
        bits_.resize(stride_ / 8, 0xFF);
        // Rows count from 0, so -1 is older than any window.
        lastHole_.resize(stride_ / 64, -1);
        lastPixel_ = lastHole_;
    }

    void enter(int32_t y) {
        // With three rows, row 3 takes the place of row 0.
        const size_t row = static_cast<size_t>(y) % rows_ * stride_;
        vectorized([keys = keys_.data() + row, values = plane_.row(y), width = width_] {
            for (size_t x = 0; x < width; ++x) keys[x] = keyOf(values[x]);
        });
        if (!holes_) return;
        maskToBytes(plane_.mask, plane_.index(0, y), width_, bytes_.data());
        vectorized([valid = validKeys_.data() + row, bytes = bytes_.data(), width = width_] {
            // The cast to int8_t extends the sign: 0xFF becomes -1, which has all bits set in an
            // integer key of any width, and 0 stays 0.
            for (size_t x = 0; x < width; ++x) valid[x] = static_cast<Key>(static_cast<int8_t>(bytes[x]));
        });
        const BitMask bits(bits_.data(), stride_);
        bits.copy(0, plane_.mask, plane_.index(0, y), width_);
        for (size_t x = 0; x < width_; x += 64) {
            const uint64_t word = bits.word(x);
            if (~word) lastHole_[x / 64] = y;
            if (word) lastPixel_[x / 64] = y;
        }
    }

    // Expects that the rows from y to the window's last have been entered. Where no pixel is
    // valid, the buffer keeps old values, so the caller needs the mask of results.
    const T* find(T*, size_t positions, int32_t y) {
        for (size_t x = 0, end; x < positions; x = end) {
            end = positions;
            Under pixelsUnder = whole;
            if (holes_) {
                pixelsUnder = underWindows(x, y);
                // Joins neighbouring blocks of the same kind into one call. The end may pass the
                // last position, hence the minimum below: for 100 positions it can reach 128.
                for (end = x + 64; end < positions && underWindows(end, y) == pixelsUnder;) end += 64;
            }
            if (pixelsUnder != nothing)
                median_.find({keys_.data() + x, pixelsUnder == whole ? nullptr : validKeys_.data() + x, stride_},
                             medians_.data() + x, std::min(end, positions) - x);
        }
        return medians_.data();
    }

private:
    // Whether 64 neighbouring windows have only valid pixels, some or none. Without NoData they take half the time,
    // without valid pixels none.
    enum Under { nothing, some, whole };
    Under underWindows(size_t x, int32_t y) const {
        bool hole = false, pixel = false;
        // The last of the 64 windows begins at x + 63 and ends at x + 62 + columns_. For x = 64
        // and three columns that is 129, so words 1 and 2 are looked at.
        for (size_t i = x / 64; i <= (x + 62 + columns_) / 64; ++i) {
            hole |= lastHole_[i] >= y;
            pixel |= lastPixel_[i] >= y;
        }
        return !hole ? whole : pixel ? some : nothing;
    }

    const PlaneView<T>& plane_;
    // The order of declaration matters: stride_ is computed from width_ and columns_, and the
    // buffers from stride_.
    const size_t width_, rows_, columns_, stride_;
    const bool holes_;
    AlignedVector<Key> keys_, validKeys_;
    AlignedVector<T> medians_;
    std::vector<uint8_t> bytes_, bits_;
    // For each 64 columns, the last row with a NoData pixel and the last with a valid one.
    std::vector<int32_t> lastHole_, lastPixel_;
    WindowMedian<T> median_;
};

}  // namespace vexa
