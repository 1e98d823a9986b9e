#pragma once
// A lower bound for the value that a way can bring to its target. Most ways can't win, because the target already has a
// better value. The bound, in closed form, shows that in a small fraction of the time that the search for the best
// crossing takes.
//
// Along the segment the value of the front changes linearly, by q per unit of length, and the target lies at the
// distance h from the segment's line. With a constant cost r, the way to the best crossing meets the line at an angle
// whose cosine is q / r. The target then gets the value at the foot of h, plus h * sqrt(r^2 - q^2).

#include "distance_engine/fastmarch/geometry.h"
#include "distance_engine/fastmarch/ways.h"

#include <array>

namespace vexa::fmm {

class LeastPrice {
public:
    explicit LeastPrice(const Tiles& tiles);

    // A value that no crossing of the segment can undercut. The function may stop at any such value above `sufficientValue`. On
    // the spheroid only a weak bound is known: values rise along a way.
    double operator()(const Way& way, double sufficientValue) const;

private:
    static constexpr int maxOffset = 4;

    // The triangle of a target and a segment, with lengths in map units.
    struct Shape {
        double a, b, side;           // from the target to both ends; between the ends
        double perA, perB, perSide;  // reciprocals of the three lengths
        // Distance of the target from the segment's line; from a to the foot of that perpendicular.
        double height, foot;
    };

    static int placeOf(const Offset& toA, Direction along) {
        constexpr int width = 2 * maxOffset + 1;
        return ((toA.rows + maxOffset) * width + toA.columns + maxOffset) * directions + along;
    }
    Shape shapeOf(const Offset& toA, const Offset& along) const;
    static double leastPace(double slopeA, double slopeB);

    const Tiles& tiles_;
    double width_, height_;   // of a cell
    double leastFactor_ = 1;  // smallest factor that the laws of this run can return
    // Set for hiking time, for which a better bound is known, as it depends on the slope only.
    const VfHikingTime* walking_;
    std::array<Shape, (2 * maxOffset + 1) * (2 * maxOffset + 1) * directions> shapes_;
};

}  // namespace vexa::fmm
