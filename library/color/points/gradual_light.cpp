#include "color/points/gradual_light.h"

#include "platform/core/median.h"

#include <cmath>

namespace vexa {

std::vector<double> gradualLight(std::span<const double> differences, int32_t columns) {
    constexpr int32_t reach = 2;  // bench/colors.py tells which mosaics another one makes worse
    const int32_t rows = static_cast<int32_t>(differences.size()) / columns;
    const auto at = [&](int32_t column, int32_t row) {
        const bool isInside = column >= 0 && row >= 0 && column < columns && row < rows;
        return isInside ? differences[static_cast<size_t>(row * columns + column)] : NAN;
    };
    std::vector<double> light, means;
    light.reserve(differences.size());
    for (int32_t row = 0; row < rows; ++row)
        for (int32_t column = 0; column < columns; ++column) {
            // Means of opposite nodes are right on any slope. The nodes themselves would be wrong at the edges of an image,
            // where light often changes most, but all nodes around lie on one side.
            means.clear();
            for (int32_t y = -reach; y <= reach; ++y)
                for (int32_t x = -reach; x <= reach; ++x)
                    if (const double mean = (at(column + x, row + y) + at(column - x, row - y)) / 2; !std::isnan(mean))
                        means.push_back(mean);
            light.push_back(std::isnan(at(column, row)) ? 0 : upperMedian(means));
        }
    return light;
}

}  // namespace vexa
