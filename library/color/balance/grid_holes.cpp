/*
 * Each hole gets the plain average of its known neighbours, and holes are filled ring by ring,
 * starting beside the known cells. One flag tells which cells may be read, another which holes
 * already wait in a ring. Means and deviations of a single band change in place; known cells keep
 * their values.
 */
#include "color/balance/grid_holes.h"

#include <algorithm>
#include <utility>

namespace vexa {

void fillHoles(LocalSurface& surface, int32_t band, std::vector<bool> isKnown, double defaultMean) {
    const int32_t columns = surface.grid.columns, rows = surface.grid.rows;
    const auto count = static_cast<size_t>(surface.grid.cellCount());
    double* means = surface.means.data() + static_cast<size_t>(band) * count;
    double* deviations = surface.deviations.data() + static_cast<size_t>(band) * count;
    if (std::ranges::find(isKnown, true) == isKnown.end()) {
        std::fill_n(means, count, defaultMean);
        std::fill_n(deviations, count, defaultMean / 3);
        return;
    }
    const auto visitNear = [&](size_t i, auto&& visit) {
        const auto x = static_cast<int32_t>(i) % columns, y = static_cast<int32_t>(i) / columns;
        for (int32_t row = std::max(y - 1, 0); row <= std::min(y + 1, rows - 1); ++row)
            for (int32_t column = std::max(x - 1, 0); column <= std::min(x + 1, columns - 1); ++column)
                visit(static_cast<size_t>(row * columns + column));
    };
    // Fills by breadth-first search from the known cells, so that the time doesn't depend on how wide the holes are.
    std::vector<size_t> nextRing;
    std::vector<bool> isMet = isKnown;
    const auto meetNear = [&](size_t i) {
        visitNear(i, [&](size_t hole) {
            if (!isMet[hole]) {
                isMet[hole] = true;
                nextRing.push_back(hole);
            }
        });
    };
    for (size_t i = 0; i < count; ++i)
        if (isKnown[i]) meetNear(i);
    while (!nextRing.empty()) {
        const std::vector<size_t> ring = std::exchange(nextRing, {});
        for (const size_t hole : ring) {
            double mean = 0, deviation = 0, neighbourCount = 0;
            visitNear(hole, [&](size_t i) {
                if (isKnown[i]) {
                    mean += means[i];
                    deviation += deviations[i];
                    ++neighbourCount;
                }
            });
            // The count can't be zero: a hole enters a ring only as the neighbour of a cell that
            // is known by now.
            means[hole] = mean / neighbourCount;
            deviations[hole] = deviation / neighbourCount;
        }
        // Marked only once the whole ring is filled, or holes would read others of their own ring
        // and depend on their order. Between 10 and 40, two holes in a row become 10 and 40, not
        // 10 and 25.
        for (const size_t hole : ring) isKnown[hole] = true;
        for (const size_t hole : ring) meetNear(hole);
    }
}

}  // namespace vexa
