#include "sensor/camera/konrady_lens.h"

#include "platform/core/least_squares.h"

#include <cmath>

namespace vexa {
namespace {

struct Shift {
    Coord by;
    double xx, xy, yy;  // partial derivatives of the moved point; the Jacobian is symmetric
};

Shift shiftAt(const KonradyLens::Terms& k, Coord p) {
    const double x2 = p.x * p.x, y2 = p.y * p.y, r2 = x2 + y2;
    const double factor = k[0] + r2 * (k[1] + r2 * (k[2] + r2 * k[3])), slope = k[1] + r2 * (2 * k[2] + r2 * 3 * k[3]);
    return {{factor * p.x + k[4] * (r2 + 2 * x2) + 2 * k[5] * p.x * p.y,
             factor * p.y + k[5] * (r2 + 2 * y2) + 2 * k[4] * p.x * p.y},
            factor + 2 * slope * x2 + 6 * k[4] * p.x + 2 * k[5] * p.y,
            2 * slope * p.x * p.y + 2 * k[4] * p.y + 2 * k[5] * p.x,
            factor + 2 * slope * y2 + 6 * k[5] * p.y + 2 * k[4] * p.x};
}

bool holds(const Box2& box, Coord p) {
    return box.isEmpty() || (p.x >= box.xMin && p.x <= box.xMax && p.y >= box.yMin && p.y <= box.yMax);
}

}  // namespace

KonradyLens::KonradyLens(const Terms& terms, bool addsDistortion, const Box2& frame, double pixel)
    : terms_(terms), adds_(addsDistortion), pixel_(pixel) {
    if (frame.isEmpty()) return;
    const double margin = 10 * pixel;
    const Box2 film{frame.xMin - margin, frame.yMin - margin, frame.xMax + margin, frame.yMax + margin};
    constexpr int steps = 32;
    Box2 seen;
    for (int i = 0; i <= steps; ++i) {
        const double x = film.xMin + film.width() * i / steps, y = film.yMin + film.height() * i / steps;
        for (const Coord edge : {Coord{x, film.yMin}, {x, film.yMax}, {film.xMin, y}, {film.xMax, y}})
            if (const Coord place = undistorted(edge); std::isfinite(place.x) && std::isfinite(place.y))
                seen.add(place);
    }
    film_ = film;
    true_ = seen;
}

Coord KonradyLens::moved(Coord place) const {
    const Coord by = shiftAt(terms_, place).by;
    return adds_ ? Coord{place.x + by.x, place.y + by.y} : Coord{place.x - by.x, place.y - by.y};
}

Coord KonradyLens::solved(Coord place) const {
    // Newton's method, to a thousandth of a pixel. A point for which it doesn't converge stays where it is.
    const double sign = adds_ ? 1 : -1;
    Coord at = place;
    for (int i = 0; i < 20; ++i) {
        const Shift shift = shiftAt(terms_, at);
        const double offX = at.x + sign * shift.by.x - place.x, offY = at.y + sign * shift.by.y - place.y;
        const double a = 1 + sign * shift.xx, b = sign * shift.xy, d = 1 + sign * shift.yy, size = a * d - b * b;
        const double x = (offX * d - offY * b) / size, y = (offY * a - offX * b) / size;
        if (!(size > 0) || !std::isfinite(x + y)) return place;
        at.x -= x;
        at.y -= y;
        if (std::fabs(x) + std::fabs(y) < 1e-3 * pixel_) return at;
    }
    return place;
}

Coord KonradyLens::distorted(Coord place) const {
    // Outside the frame both directions leave points as they are. Otherwise a point that the lens moves out of the
    // frame could come back at another place.
    if (!holds(true_, place) && !holds(film_, place)) return place;
    return adds_ ? moved(place) : solved(place);
}
Coord KonradyLens::undistorted(Coord place) const {
    if (!holds(film_, place)) return place;
    return adds_ ? solved(place) : moved(place);
}

KonradyLens::Terms KonradyLens::inverse() const {
    const Box2& over = adds_ ? true_ : film_;
    if (over.isEmpty()) return terms_;
    constexpr int steps = 40;
    const bool constant = terms_[0] != 0;
    const int unknowns = constant ? 6 : 5;
    // Coordinates are scaled to a frame of size 1: the polynomial has seventh powers, which would spoil the equations.
    const double unit = std::max(over.width(), over.height()) / 2;
    Eigen::MatrixXd rows(2 * (steps + 1) * (steps + 1), unknowns), values(rows.rows(), 1);
    Eigen::Index row = 0;
    for (int j = 0; j <= steps; ++j)
        for (int i = 0; i <= steps; ++i) {
            const Coord from{over.xMin + over.width() * i / steps, over.yMin + over.height() * j / steps};
            const Coord to = moved(from);
            const double x = to.x / unit, y = to.y / unit, r2 = x * x + y * y;
            const double sign = adds_ ? 1 : -1;
            const auto put = [&](double along, double first, double second, double value) {
                Eigen::Index column = 0;
                if (constant) rows(row, column++) = along;
                for (double power = r2; column < unknowns - 2; power *= r2) rows(row, column++) = along * power;
                rows(row, column++) = first;
                rows(row, column) = second;
                values(row++, 0) = value / unit;
            };
            put(x, r2 + 2 * x * x, 2 * x * y, sign * (from.x - to.x));
            put(y, 2 * x * y, r2 + 2 * y * y, sign * (from.y - to.y));
        }
    const Eigen::MatrixXd solved = leastSquares(rows, values);
    Terms inverse{};
    Eigen::Index next = 0;
    if (constant) inverse[0] = solved(next++, 0);
    for (size_t k = 1; k <= 3; ++k) inverse[k] = solved(next++, 0) / std::pow(unit, 2.0 * static_cast<double>(k));
    for (size_t k = 4; k <= 5; ++k) inverse[k] = solved(next++, 0) / unit;
    return inverse;
}

}  // namespace vexa
