/*
 * Brings pixel counts into histograms with one bin per level, where bin i stands for the value
 * limitMin + i. levelsOf makes the empty histogram and comes first; addLevels fills it from a
 * finished histogram, countLevels from the pixels themselves. Both add to what the bins hold, so
 * several images can go into one histogram.
 */
#include "color/level_counts.h"

#include "color/level_map.h"
#include "platform/raster_core/owned_planes.h"

#include <algorithm>
#include <cmath>

namespace vexa {

BandStatistics levelsOf(rstPixelType pixels) {
    const LevelMap levels(pixels, 1);  // only for the range of values that the type has
    BandStatistics all;
    all.defineHistogram(levels.entries, 1, levels.valueOf(levels.firstEntry), levels.valueOf(levels.lastEntry));
    return all;
}

void addLevels(BandStatistics& levels, const BandHistogram& histogram, const ValueRange& reach) {
    const auto most = static_cast<double>(levels.bins.size()) - 1;
    const auto binOf = [&](double level) {
        return static_cast<size_t>(std::clamp(level - levels.limitMin, 0.0, most));
    };
    const double width = (histogram.maximum - histogram.minimum) / static_cast<double>(histogram.counts.size());
    for (size_t bin = 0; bin < histogram.counts.size(); ++bin) {
        if (histogram.counts[bin] == 0) continue;
        // With bins 4 wide from 0, bin 2 covers levels 8 to 11, and a count of 40 adds 10 to each.
        // The 0.001 keeps a rounding error in `low` from moving the first level up by one.
        const double low = histogram.minimum + static_cast<double>(bin) * width;
        // Histogram bins begin at a whole number, or half a level below.
        const double first = std::max(std::ceil(low - 0.001), std::floor(reach.minimum)),
                     last = std::min(std::ceil(low + width - 0.001) - 1, std::ceil(reach.maximum));
        // A bin without a whole level, or outside of `reach`, gives its full count to the level at
        // its centre, so no pixel is lost.
        const size_t from = binOf(first > last ? std::floor(low + width / 2) : first),
                     to = first > last ? from : binOf(last);
        const double each = static_cast<double>(histogram.counts[bin]) / static_cast<double>(to - from + 1);
        for (size_t level = from; level <= to; ++level) levels.bins[level] += each;
    }
}

void countLevels(std::span<BandStatistics> levels, const SourceBands& pixels, const std::function<void()>& goesOn) {
    constexpr int32_t cellsASide = 2000;
    const SourceShape shape = pixels.shape();
    const GridGeometry& grid = shape.grid;
    const int32_t width = std::min(grid.columns, cellsASide), height = std::min(grid.rows, cellsASide);
    const double columnsEach = static_cast<double>(grid.columns) / width,
                 rowsEach = static_cast<double>(grid.rows) / height;
    // Each step covers about 16 million pixels at most, but at least one row of samples. In an
    // image of 40000 x 40000, such a row stands for 800000 pixels, so 20 are read at once.
    const int32_t together = std::clamp(static_cast<int32_t>((1 << 24) / (grid.columns * rowsEach)), 1, height);
    for (int32_t row = 0; row < height; row += together) {
        goesOn();
        const int32_t rows = std::min(together, height - row);
        const OwnedPlanes planes(width, rows, levels.size(), shape.type());
        pixels.read({0, row * rowsEach, static_cast<double>(grid.columns), rows * rowsEach}, planes);
        for (size_t band = 0; band < levels.size(); ++band)
            visitPlane(planes[band], [&](auto view) {
                const double first = levels[band].limitMin;
                view.forEachValid([&, bins = levels[band].bins.data()](auto value) {
                    // A sample counts for all pixels that it stands for, 400 in that example. The
                    // index isn't checked, so the histogram must come from levelsOf for the same
                    // pixel type.
                    bins[static_cast<size_t>(static_cast<double>(value) - first)] += columnsEach * rowsEach;
                });
            });
    }
}

}  // namespace vexa
