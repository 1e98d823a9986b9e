// What the models of line scanners share: values known at some times, the place where a ray meets the ground, and the way back
// into the image, which is searched for.
#pragma once

#include "platform/geometry/earth_ray.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>
#include <span>
#include <vector>

namespace vexa {

// On a straight line between two times; beyond the first and last one their values.
double valueAt(std::span<const double> times, std::span<const double> values, double time);

// Turned about z by kappa, then y by phi, then x by omega, in radians.
Geocentric turned(const Geocentric& vector, double omega, double phi, double kappa);

struct ScannerSearch {
    int32_t columns = 0, rows = 0, rounds = 5;
    double threshold = 0.02;  // in pixels
};

// The image point whose ground is `place`. `toGround` gives the ground of an image point, or none.
template<class ToGround>
std::optional<Coord> imageOf(Coord place, Coord guess, const ScannerSearch& search, ToGround&& toGround) {
    // Degrees of longitude shrink towards the poles and begin anew at 180.
    const double shrink = std::cos(place.y * std::numbers::pi / 180);
    const auto off = [&](Coord at) -> std::optional<Coord> {
        const std::optional<Coord> ground = toGround(at);
        if (!ground) return std::nullopt;
        return Coord{std::remainder(ground->x - place.x, 360.0) * shrink, ground->y - place.y};
    };
    Coord at{std::clamp(guess.x, 0.0, double(search.columns)), std::clamp(guess.y, -double(search.rows), 0.0)};
    double moved = std::numeric_limits<double>::infinity();
    for (int32_t round = 0; round < search.rounds; ++round) {
        const auto here = off(at), right = off({at.x + 1, at.y}), up = off({at.x, at.y + 1});
        if (!here || !right || !up) return std::nullopt;
        const double a = right->x - here->x, b = up->x - here->x, c = right->y - here->y, d = up->y - here->y,
                     size = a * d - b * c;
        const double x = (b * here->y - d * here->x) / size, y = (c * here->x - a * here->y) / size;
        moved = std::fabs(x) + std::fabs(y);
        if (!(moved < 1e9)) return std::nullopt;
        if (moved > search.threshold) at.x += x, at.y += y;
        if (moved <= 0.01) break;
    }
    return search.rounds == 0 || moved <= 1 ? std::optional(at) : std::nullopt;
}

}  // namespace vexa
