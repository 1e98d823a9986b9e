// Polynomials of x and y: a pair of them, up to the third order, moves the points of a plane.
//
// The terms are 1, x, y, x², xy, y², x³, x²y, xy², y³. Map coordinates in the millions would cost most digits in their
// third power, so a polynomial that was fitted counts from an origin amid its points; `coefficients` tells what it has
// in plain x and y.
#pragma once

#include "platform/geometry/planar.h"

#include <array>

namespace vexa {

struct Poly2 {
    // What the orders below the first stand for: a shift, and a shift with a turn and one scale.
    static constexpr int shift = 0, similarity = -4;

    int order = 1;
    Coord origin;
    std::array<double, 10> x{0, 1, 0}, y{0, 0, 1};

    static constexpr bool isOrder(int order) { return order == similarity || (order >= 0 && order <= 3); }
    static constexpr size_t terms(int order) {
        return order < 1 ? 3 : static_cast<size_t>((order + 1) * (order + 2) / 2);
    }
    static constexpr size_t leastPoints(int order) { return order == shift ? 1 : terms(order); }

    // Least squares. Raises E_FAIL for points that don't settle it.
    static Poly2 fit(int order, std::span<const Coord> from, std::span<const Coord> to);
    static Poly2 of(const Affine& affine);

    void apply(std::span<Coord> points) const;
    Coord operator()(Coord point) const {
        apply({&point, 1});
        return point;
    }
    bool isFinite() const;
    Affine affine() const;   // up to the first order
    Poly2 inverse() const;   // likewise; raises E_FAIL when the plane falls together
    Poly2 fromZero() const;  // the same with its origin at (0, 0)
};

}  // namespace vexa
