// Where one band of a camera lies over another. They show the same things in other colours, bright ones dark perhaps: what counts are
// their edges.
#pragma once

#include "matching/gray_image.h"
#include "platform/geometry/planar.h"

#include <optional>

namespace vexa {

struct BandShift {
    Affine way;  // from pixels of the first band to those of the second
    double correlation = 0;
};
// Up to a twentieth of the image away, and turned a little. Nothing when they have too little in common to tell.
std::optional<BandShift> findBandShift(const GrayImage& reference, const GrayImage& band);

}  // namespace vexa
