#include "mosaic/seams.h"

#include <cmath>

namespace vexa {

std::vector<double> seamWeights(const Plane& image, const Plane& whole, int32_t x, int32_t y, double zoneX,
                                double zoneY) {
    const int32_t width = image.width, height = image.height;
    const auto in = [&](int32_t column, int32_t row) {
        return column >= 0 && row >= 0 && column < width && row < height &&
               image.valid.isValid(static_cast<size_t>(row) * static_cast<size_t>(width) + static_cast<size_t>(column));
    };
    const auto othersGoOn = [&](int32_t column, int32_t row) {
        if (in(column, row)) return false;
        const int32_t there = x + column, line = y + row;
        return there >= 0 && line >= 0 && there < whole.width && line < whole.height &&
               whole.valid.isValid(static_cast<size_t>(line) * static_cast<size_t>(whole.width) +
                                   static_cast<size_t>(there));
    };

    // Along each row first, then across the rows: the nearest of all seams, at a few steps a pixel. Squares all the way.
    const size_t columns = static_cast<size_t>(width);
    std::vector<double> along(image.size(), 1), nearest;
    bool any = false;
    for (int32_t row = 0; row < height; ++row) {
        double* const line = along.data() + static_cast<size_t>(row) * columns;
        for (int32_t column = 0; column < width; ++column) {
            if (!in(column, row) || !(othersGoOn(column - 1, row) || othersGoOn(column + 1, row) ||
                                      othersGoOn(column, row - 1) || othersGoOn(column, row + 1)))
                continue;
            any = true;
            const int32_t reach = static_cast<int32_t>(std::ceil(std::min<double>(zoneX, width)));
            for (int32_t near = std::max(column - reach, 0); near < std::min(column + reach + 1, width); ++near) {
                const double away = (near - column) / zoneX;
                line[near] = std::min(line[near], away * away);
            }
        }
    }
    if (!any) return {};
    nearest = along;
    const int32_t reach = static_cast<int32_t>(std::ceil(std::min<double>(zoneY, height)));
    for (int32_t row = 0; row < height; ++row) {
        double* const line = nearest.data() + static_cast<size_t>(row) * columns;
        for (int32_t other = std::max(row - reach, 0); other < std::min(row + reach + 1, height); ++other) {
            const double away = (other - row) / zoneY, square = away * away;
            const double* const there = along.data() + static_cast<size_t>(other) * columns;
            for (size_t i = 0; i < columns; ++i) line[i] = std::min(line[i], there[i] + square);
        }
    }
    for (double& weight : nearest) weight = std::sqrt(weight);
    return nearest;
}

}  // namespace vexa
