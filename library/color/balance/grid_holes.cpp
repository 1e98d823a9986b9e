#include "color/balance/grid_holes.h"

#include <algorithm>
#include <utility>

namespace vexa {

void fillHoles(LocalSurface& surface, int32_t band, std::vector<bool> known, double otherwise) {
    const int32_t columns = surface.grid.columns, rows = surface.grid.rows;
    const auto count = static_cast<size_t>(surface.grid.cellCount());
    double* means = surface.means.data() + static_cast<size_t>(band) * count;
    double* deviations = surface.deviations.data() + static_cast<size_t>(band) * count;
    if (std::ranges::find(known, true) == known.end()) {
        std::fill_n(means, count, otherwise);
        std::fill_n(deviations, count, otherwise / 3);
        return;
    }
    const auto visitNear = [&](size_t i, auto&& visit) {
        const auto x = static_cast<int32_t>(i) % columns, y = static_cast<int32_t>(i) / columns;
        for (int32_t row = std::max(y - 1, 0); row <= std::min(y + 1, rows - 1); ++row)
            for (int32_t column = std::max(x - 1, 0); column <= std::min(x + 1, columns - 1); ++column)
                visit(static_cast<size_t>(row * columns + column));
    };
    // Fills by breadth-first search from the known cells, so that the time doesn't depend on how wide the holes are.
    std::vector<size_t> next;
    std::vector<bool> isMet = known;
    const auto meetNear = [&](size_t i) {
        visitNear(i, [&](size_t hole) {
            if (!isMet[hole]) {
                isMet[hole] = true;
                next.push_back(hole);
            }
        });
    };
    for (size_t i = 0; i < count; ++i)
        if (known[i]) meetNear(i);
    while (!next.empty()) {
        const std::vector<size_t> ring = std::exchange(next, {});
        for (const size_t hole : ring) {
            double mean = 0, deviation = 0, near = 0;
            visitNear(hole, [&](size_t i) {
                if (known[i]) {
                    mean += means[i];
                    deviation += deviations[i];
                    ++near;
                }
            });
            means[hole] = mean / near;
            deviations[hole] = deviation / near;
        }
        for (const size_t hole : ring) known[hole] = true;
        for (const size_t hole : ring) meetNear(hole);
    }
}

}  // namespace vexa
