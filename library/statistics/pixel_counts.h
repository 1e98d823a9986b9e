// Counts how often each value occurs, block by block. Integers of up to 16 bits have one counter for each possible
// value; all others are kept in a hash table.
#pragma once

#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/plane_view.h"
#include "statistics/value_counts.h"

namespace vexa {

class PixelCounts {
public:
    // With an `interval`, fractions are counted in classes of this width, beginning at 0. Counting stops soon after
    // more than `most` values were found.
    explicit PixelCounts(ValueCounts& values, double interval = 0, size_t most = SIZE_MAX)
        : values_(values), interval_(interval), maxValues_(most) {}

    // All planes must have the same type and one real number for each pixel; otherwise E_NOTIMPL is raised. Fractions
    // are added to the values immediately, integers in ascending order by `finish`. Unsigned 32-bit integers are stored
    // as floats.
    void add(const Plane& plane);
    void finish();
    // Adds a whole band, in tiles of this size, and finishes. Shows its progress.
    void addAll(const SourceBands& band, int32_t tileWidth, int32_t tileHeight);
    bool isFull() const { return totalCounts_.size() > maxValues_ || values_.size() > maxValues_; }

private:
    template<class T> void countSmall(const PlaneView<T>& view);
    template<class T> void countWide(const PlaneView<T>& view);
    template<class Number, class T, class Convert> void tally(const PlaneView<T>& view, Convert&& convert);

    ValueCounts& values_;
    double interval_;
    size_t maxValues_;
    ValueCounts totalCounts_;
    std::vector<uint32_t> counters_;
};

// The greatest number of values in a raster's value table, by the setting "grid.max_table_range".
size_t mostTableValues();

}  // namespace vexa
