// The projection matrix of a pinhole camera: 3 x 4 numbers, row-major, that lead from a place (x, y, z, 1) in
// homogeneous coordinates to its image point. The last number is 1.
#pragma once

#include <vexa/geometry.h>

#include "platform/geometry/planar.h"

namespace vexa {

struct FrameMatrix {
    std::array<double, 12> values{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};

    Coord operator()(const WKSPointZ& place) const;
    FrameMatrix followedBy(const Affine& plane) const;  // raises E_FAIL where the last number would be 0
};

struct FittedMatrix {
    FrameMatrix matrix;
    double rms;  // root mean square error in units of the image
};
// Fits the matrix to pairs of points by the direct linear transformation (Abdel-Aziz and Karara 1971). Pairs with
// not-a-number are ignored. Raises E_TOO_FEW_POINTS below 6 pairs, and E_INVALIDARG when they don't determine the
// matrix, as on flat ground.
FittedMatrix fitFrameMatrix(std::span<const WKSPointZ> ground, std::span<const Coord> image);

}  // namespace vexa
