#include "color/balance/grid_holes.h"

#include <algorithm>

namespace vexa {

void fillHoles(LocalSurface& surface, int32_t band, std::vector<bool> known, double otherwise) {
    const int32_t columns = surface.grid.columns, rows = surface.grid.rows;
    const auto count = static_cast<size_t>(surface.grid.cellCount());
    double* means = surface.means.data() + static_cast<size_t>(band) * count;
    double* deviations = surface.deviations.data() + static_cast<size_t>(band) * count;
    if (std::ranges::find(known, true) == known.end()) {
        std::fill_n(means, count, otherwise), std::fill_n(deviations, count, otherwise / 3);
        return;
    }
    std::vector<size_t> holes;
    for (size_t i = 0; i < count; ++i)
        if (!known[i]) holes.push_back(i);
    while (!holes.empty()) {
        std::vector<size_t> filled;
        std::erase_if(holes, [&](size_t hole) {
            const auto x = static_cast<int32_t>(hole) % columns, y = static_cast<int32_t>(hole) / columns;
            double mean = 0, deviation = 0, near = 0;
            for (int32_t row = std::max(y - 1, 0); row <= std::min(y + 1, rows - 1); ++row)
                for (int32_t column = std::max(x - 1, 0); column <= std::min(x + 1, columns - 1); ++column)
                    if (const auto i = static_cast<size_t>(row * columns + column); known[i])
                        mean += means[i], deviation += deviations[i], ++near;
            if (near == 0) return false;
            means[hole] = mean / near, deviations[hole] = deviation / near;
            filled.push_back(hole);
            return true;
        });
        for (const size_t i : filled) known[i] = true;
    }
}

}  // namespace vexa
