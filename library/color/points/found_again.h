// A piece of one image found in another that shows the same ground. What lies higher or lower than it was taken for stands off
// in a known direction, so that only a narrow strip has to be searched; where nobody knows it, all around.
#pragma once

#include "matching/correlation.h"
#include "platform/raster_core/plane_view.h"

#include <optional>

namespace vexa {

constexpr int32_t chipHalf = 5;  // pixels on each side of the middle one

GrayImage grayOf(const Plane& plane);
inline GrayImage chipAt(const GrayImage& image, int32_t column, int32_t row) {
    return image.part({column - chipHalf, row - chipHalf, 2 * chipHalf + 1, 2 * chipHalf + 1});
}

// `shift`: how many pixels, to the right and down, another height moves it. Nothing where no place looks like it.
std::optional<Spot> findAgain(const GrayImage& chip, const GrayImage& image, Coord expected, Coord shift,
                              int32_t reach);

// How far to search where neighbouring places lie so many pixels apart.
int32_t reachOf(double spacing);

}  // namespace vexa
