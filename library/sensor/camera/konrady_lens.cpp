#include "sensor/camera/konrady_lens.h"

#include "platform/core/least_squares.h"

#include <cmath>

namespace vexa {
namespace {

struct Shift {
    Coord offset;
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
    Box2 trueArea;
    for (int i = 0; i <= steps; ++i) {
        const double x = film.xMin + film.width() * i / steps, y = film.yMin + film.height() * i / steps;
        for (const Coord edge : {Coord{x, film.yMin}, {x, film.yMax}, {film.xMin, y}, {film.xMax, y}})
            if (const Coord place = undistorted(edge); std::isfinite(place.x) && std::isfinite(place.y))
                trueArea.add(place);
    }
    film_ = film;
    trueArea_ = trueArea;
}

Coord KonradyLens::shifted(Coord place) const {
    const Coord by = shiftAt(terms_, place).offset;
    return adds_ ? Coord{place.x + by.x, place.y + by.y} : Coord{place.x - by.x, place.y - by.y};
}

Coord KonradyLens::unshifted(Coord place) const {
    // Newton's method, to a thousandth of a pixel. A point for which it doesn't converge stays where it is.
    const double sign = adds_ ? 1 : -1;
    Coord position = place;
    for (int i = 0; i < 20; ++i) {
        const Shift shift = shiftAt(terms_, position);
        const double offX = position.x + sign * shift.offset.x - place.x,
                     offY = position.y + sign * shift.offset.y - place.y;
        const double a = 1 + sign * shift.xx, b = sign * shift.xy, d = 1 + sign * shift.yy, size = a * d - b * b;
        const double x = (offX * d - offY * b) / size, y = (offY * a - offX * b) / size;
        if (!(size > 0) || !std::isfinite(x + y)) return place;
        position.x -= x;
        position.y -= y;
        if (std::fabs(x) + std::fabs(y) < 1e-3 * pixel_) return position;
    }
    return place;
}

Coord KonradyLens::distorted(Coord place) const {
    // Outside the frame both directions leave points as they are. Otherwise a point that the lens moves out of the
    // frame could come back at another place.
    if (!holds(trueArea_, place) && !holds(film_, place)) return place;
    return adds_ ? shifted(place) : unshifted(place);
}
Coord KonradyLens::undistorted(Coord place) const {
    if (!holds(film_, place)) return place;
    return adds_ ? unshifted(place) : shifted(place);
}

KonradyLens::Terms KonradyLens::inverse() const {
    const Box2& validArea = adds_ ? trueArea_ : film_;
    if (validArea.isEmpty()) return terms_;
    constexpr int steps = 40;
    const bool constant = terms_[0] != 0;
    const int unknowns = constant ? 6 : 5;
    // Coordinates are scaled to a frame of size 1: the polynomial has seventh powers, which would spoil the equations.
    const double unit = std::max(validArea.width(), validArea.height()) / 2;
    Eigen::MatrixXd rows(2 * (steps + 1) * (steps + 1), unknowns), values(rows.rows(), 1);
    Eigen::Index row = 0;
    for (int j = 0; j <= steps; ++j)
        for (int i = 0; i <= steps; ++i) {
            const Coord filmPlace{validArea.xMin + validArea.width() * i / steps,
                                  validArea.yMin + validArea.height() * j / steps};
            const Coord truePlace = shifted(filmPlace);
            const double x = truePlace.x / unit, y = truePlace.y / unit, r2 = x * x + y * y;
            const double sign = adds_ ? 1 : -1;
            const auto put = [&](double along, double first, double second, double value) {
                Eigen::Index column = 0;
                if (constant) rows(row, column++) = along;
                for (double power = r2; column < unknowns - 2; power *= r2) rows(row, column++) = along * power;
                rows(row, column++) = first;
                rows(row, column) = second;
                values(row++, 0) = value / unit;
            };
            put(x, r2 + 2 * x * x, 2 * x * y, sign * (filmPlace.x - truePlace.x));
            put(y, 2 * x * y, r2 + 2 * y * y, sign * (filmPlace.y - truePlace.y));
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
