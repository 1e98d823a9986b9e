#include "sensor/camera/konrady_lens.h"

#include "platform/core/least_squares.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

struct Shift {
    Coord offset;
    double xx, xy, yy;  // partial derivatives of the moved point; the Jacobian is symmetric
};

// Inlined, as a call would take as long as the polynomial itself, and most callers need only a part of the result.
[[gnu::always_inline]] inline Shift shiftAt(const KonradyLens::Terms& k, Coord p) {
    const double x2 = p.x * p.x, y2 = p.y * p.y, r2 = x2 + y2;
    const double factor = k[0] + r2 * (k[1] + r2 * (k[2] + r2 * k[3])), slope = k[1] + r2 * (2 * k[2] + r2 * 3 * k[3]);
    return {{factor * p.x + k[4] * (r2 + 2 * x2) + 2 * k[5] * p.x * p.y,
             factor * p.y + k[5] * (r2 + 2 * y2) + 2 * k[4] * p.x * p.y},
            factor + 2 * slope * x2 + 6 * k[4] * p.x + 2 * k[5] * p.y,
            2 * slope * p.x * p.y + 2 * k[4] * p.y + 2 * k[5] * p.x,
            factor + 2 * slope * y2 + 6 * k[5] * p.y + 2 * k[4] * p.x};
}

// The radius at which the polynomial, added with this sign, folds back; infinite if that isn't within a billion pixels.
// Up to there its Jacobian is positive definite, so that no two places become one.
double foldOf(const KonradyLens::Terms& k, double sign, double pixel) {
    const double decentering = std::hypot(k[4], k[5]);
    const auto isRising = [&](double r) {  // along the radius on the side that folds first, opposite to the decentering
        const double r2 = r * r, slope = k[0] + r2 * (3 * k[1] + r2 * (5 * k[2] + r2 * 7 * k[3]));
        return 1 + sign * slope > 6 * decentering * r;
    };
    double radius = pixel;
    for (double growth = 1.02; growth > 1 + 1e-12;) {
        if (radius >= 1e9 * pixel) return INFINITY;  // also if pixels have no size
        if (isRising(radius * growth)) radius *= growth;
        else growth = std::sqrt(growth);
    }
    return radius;
}

}  // namespace

KonradyLens::KonradyLens(const Terms& terms, bool addsDistortion, const Box2& frame, double pixel, bool endsAtFrame)
    : terms_(terms),
      adds_(addsDistortion),
      pixel_(pixel),
      fold_(foldOf(terms, addsDistortion ? 1 : -1, pixel)),
      endsAtFrame_(endsAtFrame && !frame.isEmpty()) {
    if (std::isfinite(fold_)) {
        const double r2 = fold_ * fold_, radial = terms[0] + r2 * (terms[1] + r2 * (terms[2] + r2 * terms[3]));
        nearestEnd_ = std::max(0.0, fold_ * (1 + (adds_ ? radial : -radial)) - 3 * std::hypot(terms[4], terms[5]) * r2);
    }
    if (frame.isEmpty()) return;
    film_ = frame.grown(10 * pixel, 10 * pixel);
    constexpr int steps = 32;
    for (int i = 0; i <= steps; ++i) {
        const double x = film_.xMin + film_.width() * i / steps, y = film_.yMin + film_.height() * i / steps;
        for (const Coord edge : {Coord{x, film_.yMin}, {x, film_.yMax}, {film_.xMin, y}, {film_.xMax, y}})
            if (const Coord place = adds_ ? unshifted(edge) : shifted(edge); std::isfinite(place.x + place.y))
                trueArea_.add(place);
    }
}

Coord KonradyLens::shifted(Coord place) const {
    const double sign = adds_ ? 1 : -1;
    if (!(place.x * place.x + place.y * place.y > fold_ * fold_)) {
        const Coord by = shiftAt(terms_, place).offset;
        return {place.x + sign * by.x, place.y + sign * by.y};
    }
    // Behind its fold the polynomial would lead back into the image. Instead, the lens keeps the scale it has there.
    const double scale = std::hypot(place.x, place.y) / fold_;
    const Coord inside{place.x / scale, place.y / scale}, by = shiftAt(terms_, inside).offset;
    return {scale * (inside.x + sign * by.x), scale * (inside.y + sign * by.y)};
}

Coord KonradyLens::unshifted(Coord place) const {
    const double sign = adds_ ? 1 : -1;
    if (place.x * place.x + place.y * place.y > nearestEnd_ * nearestEnd_) {
        const double radius = std::hypot(place.x, place.y);
        const Coord end = shifted({place.x * fold_ / radius, place.y * fold_ / radius});
        const double reach = std::hypot(end.x, end.y);
        if (radius >= reach) return {place.x * fold_ / reach, place.y * fold_ / reach};
    }
    // Newton's method, to a thousandth of a pixel. A point for which it doesn't converge stays where it is.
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
    if (endsAtFrame_ && !trueArea_.contains(place) && !film_.contains(place)) return place;
    return adds_ ? shifted(place) : unshifted(place);
}
Coord KonradyLens::undistorted(Coord place) const {
    if (endsAtFrame_ && !film_.contains(place)) return place;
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
