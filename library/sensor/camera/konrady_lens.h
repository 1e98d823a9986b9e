// Lens distortion after Brown and Conrady: radial terms K0 to K3 and decentering terms P1 and P2, over film coordinates
// from the principal point. The polynomial gives one direction; the other is solved by Newton's method.
//
// Far outside the frame such a polynomial folds back and would map two places to one point. The lens goes on with the
// scale that it has at this fold. If the frame's size is known, points outside stay as they are.
#pragma once

#include "platform/geometry/shape.h"

#include <array>

namespace vexa {

class KonradyLens {
public:
    using Terms = std::array<double, 6>;  // K0, K1, K2, K3, P1, P2

    KonradyLens() = default;
    // `addsDistortion`: the polynomial takes a true place to its distorted one; otherwise it takes a point of the film
    // to its true place. `frame`: the film around the principal point, empty if its size isn't known. `pixel`: the size
    // of a pixel on the film. `endsAtFrame`: false if the frame is only an estimate, for `inverse`.
    KonradyLens(const Terms& terms, bool addsDistortion, const Box2& frame, double pixel, bool endsAtFrame = true);

    Coord distorted(Coord place) const;    // true place to film
    Coord undistorted(Coord place) const;  // film to true place

    // The polynomial for the opposite direction that fits best over the frame.
    Terms inverse() const;

private:
    Coord shifted(Coord place) const;    // applies the polynomial
    Coord unshifted(Coord place) const;  // inverts the polynomial

    Terms terms_{};
    bool adds_ = false;
    double pixel_ = 1;
    double fold_ = INFINITY;        // the radius from which on the polynomial isn't used
    double nearestEnd_ = INFINITY;  // what lies nearer to the middle was moved there from before the fold
    bool endsAtFrame_ = false;
    Box2 film_, trueArea_;  // the frame before and after its distortion is removed
};

}  // namespace vexa
