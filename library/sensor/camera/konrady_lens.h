// How a lens bends its picture, as makers and adjustments tell it: radial terms K0 to K3 and decentering terms P1 and P2 over
// film coordinates from the principal point. The polynomial leads one way; the other one is solved from it.
//
// Far outside of the frame such polynomials turn back, so that two places would share a point. There a lens leaves points
// as they are.
#pragma once

#include "platform/geometry/shape.h"

#include <array>

namespace vexa {

class KonradyLens {
public:
    using Terms = std::array<double, 6>;  // K0, K1, K2, K3, P1, P2

    KonradyLens() = default;
    // `addsDistortion`: the polynomial says how far the lens moves a point away from its true place; else how far a point
    // on the film has to be moved back. `frame`: the film, from the principal point; empty where its size isn't known.
    // `pixel`: the size of one on the film.
    KonradyLens(const Terms& terms, bool addsDistortion, const Box2& frame, double pixel);

    Coord distorted(Coord place) const;    // true place to film
    Coord undistorted(Coord place) const;  // film to true place

    // The polynomial that comes closest to the other way, over the frame.
    Terms inverse() const;

private:
    Coord moved(Coord place) const;   // by the polynomial, in its own direction
    Coord solved(Coord place) const;  // against it

    Terms terms_{};
    bool adds_ = false;
    double pixel_ = 1;
    Box2 film_, true_;  // where the two ways are good
};

}  // namespace vexa
