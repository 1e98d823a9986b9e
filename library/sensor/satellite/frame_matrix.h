// A picture of the ground as a pinhole camera takes it, in one matrix: three rows of four numbers that lead from a place
// (x, y, z, 1) to its image point, row by row, the last of them 1.
#pragma once

#include <vexa/geometry.h>

#include "platform/geometry/planar.h"

namespace vexa {

struct FrameMatrix {
    std::array<double, 12> values{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};

    Coord operator()(const WKSPointZ& place) const;
    FrameMatrix then(const Affine& plane) const;  // raises E_FAIL where the last number can't be 1
};

struct FittedMatrix {
    FrameMatrix matrix;
    double rms;  // in the units of the image
};
// Pairs that aren't numbers don't count. Raises E_TOO_FEW_POINTS below 6 pairs, E_INVALIDARG when they don't settle the matrix,
// as those of flat ground.
FittedMatrix fitFrameMatrix(std::span<const WKSPointZ> ground, std::span<const Coord> image);

}  // namespace vexa
