// A pair of polynomials in x and y, up to the third order, as a transformation of the plane.
//
// The terms are 1, x, y, x², xy, y², x³, x²y, xy², y³. The third power of map coordinates in the millions would lose
// most digits, so a fitted polynomial is relative to an origin among its points. `fromZero` converts it to plain x and
// y.
#pragma once

#include "platform/geometry/planar.h"

#include <array>

namespace vexa {

struct Poly2 {
    // Orders below the first: a translation, and a similarity (translation, rotation and one scale).
    static constexpr int shift = 0, similarity = -4;

    int order = 1;
    Coord origin;
    std::array<double, 10> x{0, 1, 0}, y{0, 0, 1};

    static constexpr bool isOrder(int order) { return order == similarity || (order >= 0 && order <= 3); }
    static constexpr size_t terms(int order) {
        return order < 1 ? 3 : static_cast<size_t>((order + 1) * (order + 2) / 2);
    }
    static constexpr size_t leastPoints(int order) { return order == shift ? 1 : terms(order); }

    // Fits by least squares. Raises E_FAIL if the points don't determine the polynomial.
    static Poly2 fit(int order, std::span<const Coord> from, std::span<const Coord> to);
    // How many times larger than the errors of the points those of a fitted polynomial can be halfway between
    // neighbouring points, in the worse direction. It is about 1 for points that are well spread, and infinite if they
    // don't determine the polynomial, as when all lie along two lines. For orders from the first on.
    static double errorGrowth(int order, std::span<const Coord> from, std::span<const Coord> to);
    // Where errors grow by more than this, the order is too high for the points. The limit leaves room for the fewest
    // points that an order needs, as with these errors grow even if they are well spread.
    static constexpr double mostErrorGrowth = 50;
    static Poly2 of(const Affine& affine);

    void apply(std::span<Coord> points) const;
    Coord operator()(Coord point) const {
        apply({&point, 1});
        return point;
    }
    bool isFinite() const;
    Affine affine() const;   // for orders up to the first
    Poly2 inverse() const;   // for orders up to the first; raises E_FAIL when there is no inverse
    Poly2 fromZero() const;  // the same polynomial with its origin at (0, 0)
};

}  // namespace vexa
