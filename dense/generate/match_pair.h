// Finds the ground that two photos show, pixel by pixel.
#pragma once

#include "dense/generate/photo.h"

#include <array>
#include <functional>

namespace vexa {

struct MatchedPoint {
    Vector3 place;
    std::array<uint8_t, 3> color;
};

struct MatchTerms {
    double cell = 0;  // the wanted distance between points
    Box2 area;        // points are only needed there
    size_t pixelsAtOnce = size_t{1} << 22;
};

// Matches in strips, so that memory doesn't grow with the photos. Gives each pixel that was found in both photos.
void matchPair(const Photo& left, const Photo& right, const MatchTerms& terms,
               const std::function<void(const MatchedPoint& point)>& take);

}  // namespace vexa
