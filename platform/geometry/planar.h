// Planar transformations fitted to pairs of points: affine with six coefficients (shift, rotation, scale, shear) and
// projective with eight (perspective, too).
#pragma once

#include "platform/geometry/shape.h"

#include <array>

namespace vexa {

// x' = a x + b y + c,  y' = d x + e y + f
struct Affine {
    double a = 1, b = 0, c = 0, d = 0, e = 1, f = 0;
    Coord operator()(Coord p) const { return {a * p.x + b * p.y + c, d * p.x + e * p.y + f}; }
    double determinant() const { return a * e - b * d; }
    Affine inverse() const;                            // raises E_FAIL when the matrix is singular
    Affine after(const Affine& first) const;           // the combination: `first`, then this one
    static Affine turn(Coord centre, double degrees);  // counterclockwise
    static Affine between(const Box2& from, const Box2& to);
};

// x' = (p0 x + p1 y + p2) / w,  y' = (p3 x + p4 y + p5) / w,  w = p6 x + p7 y + 1
struct Projective {
    std::array<double, 8> p{1, 0, 0, 0, 1, 0, 0, 0};
    // The sign of w in front of the horizon, where points have determined it; 0 when only the parameters are known.
    double side = 0;
    Coord operator()(Coord point) const;  // not-a-number on the horizon, and behind it when `side` is known
    Projective inverse() const;
    // The same transformation, with `side` set so that these points lie in front of the horizon.
    Projective seeing(std::span<const Coord> points) const;
};

// Least-squares fits. Raise E_INVALIDARG for too few points (less than 3 and 4) and for degenerate ones, such as points
// on a line.
Affine fitAffine(std::span<const Coord> from, std::span<const Coord> to);
Projective fitProjective(std::span<const Coord> from, std::span<const Coord> to);

inline double rootMeanSquare(std::span<const double> values) {
    double sum = 0;
    for (const double value : values) sum += value * value;
    return values.empty() ? 0 : std::sqrt(sum / static_cast<double>(values.size()));
}

// The distance of each transformed point from its target.
template<class Transform>
std::vector<double> residualsOf(const Transform& transform, std::span<const Coord> from, std::span<const Coord> to) {
    std::vector<double> misses;
    for (size_t i = 0; i < from.size(); ++i) {
        const Coord p = transform(from[i]);
        misses.push_back(std::hypot(p.x - to[i].x, p.y - to[i].y));
    }
    return misses;
}

}  // namespace vexa
