#pragma once
// What a way costs at the very least. Most ways that open cannot win, because another way into the same cell is better
// already. A bound in closed form tells that for a small part of what the search for the best crossing takes.
//
// Along the segment the value of the front changes evenly, by q for a unit of length, and the target lies at a distance
// h from the line of the segment. With an even cost r the best crossing lies where the way meets the line at the angle
// whose cosine is q / r, and the target gets the value at the foot of h plus h times the root of r^2 - q^2.

#include "distance_engine/fastmarch/geometry.h"
#include "distance_engine/fastmarch/ways.h"

#include <array>

namespace vexa::fmm {

class LeastPrice {
public:
    explicit LeastPrice(const Tiles& tiles);

    // A value that no crossing of the way's segment undercuts. It need not be the best such value once it is `enough`.
    // On the spheroid all that is known is that a way leads upwards.
    double operator()(const Way& way, double enough) const;

private:
    static constexpr int farthest = 4;

    // The triangle of a target and a segment: all lengths in map units.
    struct Shape {
        double a, b, side;           // from the target to both ends, and between those
        double perA, perB, perSide;  // one through them
        double height, foot;         // of the target above the line of the segment; from a to its foot
    };

    static int placeOf(const Offset& toA, Direction along) {
        constexpr int width = 2 * farthest + 1;
        return ((toA.rows + farthest) * width + toA.columns + farthest) * directions + along;
    }
    Shape shapeOf(const Offset& toA, const Offset& along) const;
    static double leastPace(double slopeA, double slopeB);

    const Tiles& tiles_;
    double width_, height_;        // of a cell
    double leastFactor_ = 1;       // that the laws of the run know
    const VfHikingTime* walking_;  // of which more can be told: it depends on the slope alone
    std::array<Shape, (2 * farthest + 1) * (2 * farthest + 1) * directions> shapes_;
};

}  // namespace vexa::fmm
