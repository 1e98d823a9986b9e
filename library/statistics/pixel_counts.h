// Counts how often each value occurs among pixels, block after block. Whole numbers of up to 16 bits have a counter
// each; others are looked up by their bits.
#pragma once

#include "platform/raster_core/plane_view.h"
#include "statistics/value_counts.h"

namespace vexa {

class PixelCounts {
public:
    // Fractions are counted by intervals from 0 on, if there is one. Counting stops soon after more than `most` values
    // were found.
    explicit PixelCounts(ValueCounts& values, double interval = 0, size_t most = SIZE_MAX)
        : values_(values), interval_(interval), most_(most) {}

    // All planes are of one type, and a pixel is one real number: E_NOTIMPL otherwise. Fractions reach the values as they
    // come, whole numbers in rising order at the end; unsigned ones of 32 bits as floats, as fractions are.
    void add(const Plane& plane);
    void finish();
    bool isFull() const { return whole_.size() > most_ || values_.size() > most_; }

private:
    template<class T> void countSmall(const PlaneView<T>& view);
    template<class T> void countWide(const PlaneView<T>& view);
    template<class Number, class T, class Convert> void tally(const PlaneView<T>& view, Convert&& convert);

    ValueCounts& values_;
    double interval_;
    size_t most_;
    ValueCounts whole_;
    std::vector<uint32_t> counters_;
};

// That the table of a raster's values may have, by the setting "grid.max_table_range".
size_t mostTableValues();

}  // namespace vexa
