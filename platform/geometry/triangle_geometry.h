// The orientation and circle tests that triangulations depend on, and the centre of a triangle's circumcircle.
#pragma once

#include "platform/geometry/shape.h"

#include <cmath>

namespace vexa {

#ifdef __SIZEOF_FLOAT128__
using WideNumber = __float128;
#else
using WideNumber = long double;
#endif

// The orientation test: positive when c lies to the left of the line from a to b. Where doubles aren't precise enough
// for the sign, it is computed with more digits, as a wrong sign would produce overlapping triangles.
inline double turn(Coord a, Coord b, Coord c) {
    const double left = (a.x - c.x) * (b.y - c.y), right = (a.y - c.y) * (b.x - c.x), result = left - right;
    if (std::fabs(result) > 4e-16 * (std::fabs(left) + std::fabs(right))) return result;
    return static_cast<double>((WideNumber(a.x) - c.x) * (WideNumber(b.y) - c.y) -
                               (WideNumber(a.y) - c.y) * (WideNumber(b.x) - c.x));
}

template<class Number> struct Determinant { Number value, error; };
template<class Number> Determinant<Number> circleDeterminant(Coord a, Coord b, Coord c, Coord p) {
    const Number ax = Number(a.x) - p.x, ay = Number(a.y) - p.y, bx = Number(b.x) - p.x, by = Number(b.y) - p.y,
                 cx = Number(c.x) - p.x, cy = Number(c.y) - p.y;
    const Number a2 = ax * ax + ay * ay, b2 = bx * bx + by * by, c2 = cx * cx + cy * cy;
    const auto size = [](Number n) { return n < 0 ? -n : n; };
    return {a2 * (bx * cy - cx * by) + b2 * (cx * ay - ax * cy) + c2 * (ax * by - bx * ay),
            a2 * (size(bx * cy) + size(cx * by)) + b2 * (size(cx * ay) + size(ax * cy)) +
                c2 * (size(ax * by) + size(bx * ay))};
}
// Whether p lies inside the circle through a, b and c, which are in counterclockwise order. Points on the circle aren't
// inside, and neither are those too close to decide; otherwise edges could be flipped back and forth for ever.
inline bool inCircle(Coord a, Coord b, Coord c, Coord p) {
    const auto fast = circleDeterminant<double>(a, b, c, p);
    if (std::fabs(fast.value) > 2e-15 * fast.error) return fast.value > 0;
    const auto exact = circleDeterminant<WideNumber>(a, b, c, p);
    return exact.value > WideNumber(1e-30) * exact.error;
}

inline Coord centreOfCircle(Coord a, Coord b, Coord c) {
    const Coord u{b.x - a.x, b.y - a.y}, v{c.x - a.x, c.y - a.y};
    const double u2 = u.x * u.x + u.y * u.y, v2 = v.x * v.x + v.y * v.y, twice = 2 * (u.x * v.y - u.y * v.x);
    return {a.x + (v.y * u2 - u.y * v2) / twice, a.y + (u.x * v2 - v.x * u2) / twice};
}

}  // namespace vexa
