// How one band of a multispectral camera lies over another. What is bright in one band may be dark in the other, so
// their edges are compared, not their brightness.
#pragma once

#include "matching/gray_image.h"
#include "platform/geometry/planar.h"

#include <optional>

namespace vexa {

struct BandShift {
    Affine transform;  // from pixels of the first band to those of the second
    double correlation = 0;
};
// Finds shifts of up to a twentieth of the image, and small rotations. No result when the bands have too little in
// common.
std::optional<BandShift> findBandShift(const GrayImage& reference, const GrayImage& band);

}  // namespace vexa
