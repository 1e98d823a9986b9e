// Converts between a geotransform and the six lines of a world file: the x and y of a step to the next column, those of
// a step to the next row, and the centre of the upper left cell.
#pragma once

#include "platform/com/numbers.h"

#include <array>

namespace vexa {

inline std::array<double, 6> worldFileLines(const std::array<double, 6>& t) {
    return {t[1], t[4], t[2], t[5], t[0] + t[1] / 2 + t[2] / 2, t[3] + t[4] / 2 + t[5] / 2};
}
inline std::array<double, 6> fromWorldFile(const std::array<double, 6>& lines) {
    const auto& [columnX, columnY, rowX, rowY, x, y] = lines;
    return {x - columnX / 2 - rowX / 2, columnX, rowX, y - columnY / 2 - rowY / 2, columnY, rowY};
}
inline std::string worldFileText(const std::array<double, 6>& t) {
    std::string text;
    for (const double line : worldFileLines(t)) text += numberText(line) + "\n";
    return text;
}

}  // namespace vexa
