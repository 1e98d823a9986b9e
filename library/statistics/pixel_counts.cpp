/*
 * Counts pixel values, either plane by plane through add or for a whole band through addAll, which
 * reads tiles, passes each to add and stops once too many values were found. Narrow integers go
 * through an array of counters, while other numbers are first gathered in a hash table for the
 * block, so that the shared totals are touched just once per distinct value. Integer totals wait
 * in a member until finish moves them to the caller's values, so finish has to follow the last
 * add. The counters and totals have no lock, so calls of add must not overlap.
 */
#include "statistics/pixel_counts.h"

#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/settings.h"
#include "platform/raster_core/read_tiles.h"
#include "platform/raster_store/filled_windows.h"
#include "platform/raster_store/raster_source.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace vexa {
namespace {

// The distinct values of one block in the order of their first occurrence. Counters have 32 bits, which suffices for
// the pixels of a block.
template<class T> class Tally {
public:
    // Searches from the hashed slot onwards until it meets the value or a free slot. A count of 0
    // marks a free slot, not its bits, because 0 is a valid value. Values are compared by their
    // bits, so equal fractions must be given equal bits beforehand.
    void add(T value) {
        const auto bits = std::bit_cast<Bits>(value);
        // The number of slots is a power of two, so this mask does the work of a remainder.
        size_t place = hashOf(bits) & lastSlot_;
        while (slots_[place].bits != bits && slots_[place].count != 0) place = (place + 1) & lastSlot_;
        // The count is raised before insertAt, which may move the slot to a larger table and needs
        // its final count there.
        if (slots_[place].count++ == 0) insertAt(place, bits);
    }
    size_t size() const { return order_.size(); }
    template<class Work> void forEach(Work&& work) const {
        for (const size_t place : order_) work(std::bit_cast<T>(slots_[place].bits), slots_[place].count);
    }

private:
    using Bits = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
    struct Slot {
        Bits bits;
        uint32_t count;
    };

    void insertAt(size_t place, Bits bits) {
        slots_[place].bits = bits;
        order_.push_back(static_cast<uint32_t>(place));
        // At least half of the slots stay free, which keeps searches short and makes sure that
        // they end. With 1024 slots, the 512th value doubles the table.
        if (2 * order_.size() <= lastSlot_) return;
        const std::vector<Slot> old = std::exchange(slots_, std::vector<Slot>(2 * slots_.size()));
        lastSlot_ = slots_.size() - 1;
        // Rewrites each place where it stands, so the order of first occurrence survives. The
        // values are distinct, so only a free slot has to be found.
        for (uint32_t& known : order_) {
            const Slot& slot = old[known];
            size_t free = hashOf(slot.bits) & lastSlot_;
            while (slots_[free].count != 0) free = (free + 1) & lastSlot_;
            slots_[free] = slot;
            known = static_cast<uint32_t>(free);
        }
    }

    std::vector<Slot> slots_ = std::vector<Slot>(1024);
    size_t lastSlot_ = slots_.size() - 1;
    std::vector<uint32_t> order_;
};

// Gives equal numbers equal bits: 0 and -0, and all kinds of not-a-number.
template<class T> T oneOfEquals(T value) { return value == value ? value + T(0) : std::numeric_limits<T>::quiet_NaN(); }

// Whether the pixels are those of a small file, cell by cell. Each thread would open it for itself, which takes longer
// than to count it. Computed pixels may take any time, and so may a small view of a large file.
bool isSmallFile(const SourceBands& band) {
    const GridGeometry grid = band.source->shape()->grid;
    // The limit is 4,194,304 cells, so 2048 by 2048 still counts as small.
    if (grid.cellCount() > 1 << 22) return false;
    Origin origin{band.source, band.firstBand};
    // Follows the band back to where its pixels come from. Every step must keep both the values
    // and the grid; otherwise the pixels are computed or are a view of something else.
    for (Origin next; (next = origin.source->originOf(origin.band)).source; origin = next)
        if (next.keptProperties != Kept::values || next.source->shape()->grid != grid) return false;
    const auto* const file = dynamic_cast<const RasterSource*>(origin.source.get());
    // An uncompressed file doesn't count as small here, so it is read with threads.
    return file && !file->info()->compression.empty();
}

}  // namespace

void PixelCounts::add(const Plane& plane) {
    if (!isReal(plane.type)) fail(E_NOTIMPL, "The pixels aren't real numbers, so their values can't be counted.");
    visitPlane(plane, [&](auto view) {
        if constexpr (sizeof *view.pixels <= 2) countSmall(view);
        else countWide(view);
    });
}

template<class T> void PixelCounts::countSmall(const PlaneView<T>& view) {
    constexpr int32_t least = std::numeric_limits<T>::min();
    // Makes 256 or 65536 counters. On later calls the size stays the same and all counters are 0,
    // since the loop below resets them.
    counters_.resize(size_t{1} << 8 * sizeof(T));
    uint32_t* const counters = counters_.data();
    // Shifts the least value to index 0: with signed 16 bits, -5 is counted at 32763.
    view.forEachValid([=](T value) { ++counters[value - least]; });
    for (int32_t i = 0; i < static_cast<int32_t>(counters_.size()); ++i)
        if (counters[i]) totalCounts_.add(i + least, std::exchange(counters[i], 0));
}

template<class T> void PixelCounts::countWide(const PlaneView<T>& view) {
    if (isFull()) return;
    if constexpr (std::is_integral_v<T>) {
        tally<T>(view, [](T value) { return value; });
    } else if (interval_ > 0) {
        // Rounds down to the start of the class, also below 0: with an interval of 0.5, 1.3
        // becomes 1 and -0.3 becomes -0.5.
        tally<double>(view, [by = interval_](T value) { return oneOfEquals(std::floor(value / by) * by); });
    } else {
        tally<T>(view, [](T value) { return oneOfEquals(value); });
    }
}

template<class Number, class T, class Convert> void PixelCounts::tally(const PlaneView<T>& view, Convert&& convert) {
    Tally<Number> tally;
    constexpr size_t piece = 1 << 16;  // checks the limit after each piece, not only at the end of the block
    // A piece is finished once begun, so a block can exceed the limit by up to 65536 values.
    for (size_t begin = 0; begin < view.size() && tally.size() <= maxValues_; begin += piece)
        view.mask.forEachRun(true, begin, std::min(begin + piece, view.size()), [&](size_t first, size_t end) {
            for (size_t i = first; i < end; ++i) tally.add(convert(view.pixels[i]));
        });
    // Unsigned 32-bit numbers are integers here, too, and wait for finish, but they are added as
    // double because int32_t can't hold their upper half.
    ValueCounts& found = std::is_integral_v<Number> ? totalCounts_ : values_;
    using Kept = std::conditional_t<std::is_same_v<Number, int32_t>, int32_t, double>;
    tally.forEach([&](Number number, uint32_t count) { found.add(static_cast<Kept>(number), count); });
}

void PixelCounts::finish() { values_.addRising(std::move(totalCounts_)); }

void PixelCounts::addAll(const SourceBands& band, int32_t tileWidth, int32_t tileHeight) {
    const TileReading how{.usesThreads = !isSmallFile(band),
                          .firstBand = band.firstBand,
                          .count = 1,
                          .filledWindows = filledWindowsOf(*band.source)};
    RasterStatusHelper status;
    // Uses the same reading options as readTiles, so that the number of steps agrees with the
    // tiles reported one by one.
    status.FireStart(static_cast<int64_t>(tilesToRead(*band.source, tileWidth, tileHeight, how).size()),
                     messageText(message::calculatingUniqueValues));
    readTiles(
        *band.source, tileWidth, tileHeight,
        [&](const CellWindow&, std::span<const Plane> planes) {
            add(planes[0]);
            status.FireSteps();
            // Returning false ends the reading early. The counts found so far are still passed on
            // by finish.
            return !isFull();
        },
        how);
    finish();
}

size_t mostTableValues() {
    const int32_t most = GetRegInt(RasterRegistry::path, "grid.max_table_range", 65536);
    // Zero or a negative setting means no limit.
    return most > 0 ? static_cast<size_t>(most) : SIZE_MAX;
}

}  // namespace vexa
