// Finds a piece of one image in another that shows the same ground, by correlation. If the ground's height is wrong,
// the place is displaced in a known direction, so only a narrow strip is searched. Without a known direction the search
// goes all around.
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

// `shift`: displacement in pixels, to the right and down, that another height causes. Returns nothing if no place is
// similar enough.
std::optional<Spot> findAgain(const GrayImage& chip, const GrayImage& image, Coord expectedPlace, Coord shift,
                              int32_t reach);

// The search radius for places that are `spacing` pixels apart.
int32_t reachOf(double spacing);

}  // namespace vexa
