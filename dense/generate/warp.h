// Draws photos anew, as another camera would have taken them. Where the pixels come from is computed for a coarse grid of
// nodes only, and interpolated between them.
#pragma once

#include "dense/generate/offsets.h"
#include "platform/geometry/shape.h"

#include <functional>

namespace vexa {

// A part of a rectified photo, in pixels of some size.
struct Window {
    double focalLength = 0;  // pixels for each unit of a place
    cv::Rect area;

    Coord placeOf(double column, double row) const {
        return {(area.x + column) / focalLength, (area.y + row) / focalLength};
    }
};
inline constexpr int nodeStep = 8;  // pixels between two nodes

// `pixelAt` tells which pixel of a photo shows a place of the window; not-a-number: none. `size` is that of
// the photo, of which the source may be a smaller copy. The source's mask may be empty, when there is data everywhere.
Picture warped(const Picture& source, cv::Size size, const Window& window,
               const std::function<Coord(Coord place)>& pixelAt);

}  // namespace vexa
