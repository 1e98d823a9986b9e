// Common functions of line scanner models: interpolation over time, rotation, and the search for the image point that
// shows a place.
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

// Linear interpolation. Before the first and after the last time, the first or last value is returned.
double valueAt(std::span<const double> times, std::span<const double> values, double time);

// Rotates a vector about z by kappa, then about y by phi, then about x by omega, in radians.
Geocentric turned(const Geocentric& vector, double omega, double phi, double kappa);

struct ScannerSearch {
    int32_t columns = 0, rows = 0, rounds = 5;
    double threshold = 0.02;  // in pixels
};

// Finds the image point that shows `place` by Newton's method. `toGround` returns the ground of an image point, or
// nothing.
template<class ToGround>
std::optional<Coord> imageOf(Coord place, Coord guess, const ScannerSearch& search, ToGround&& toGround) {
    // Differences in longitude are scaled by the cosine of the latitude and wrapped at 180 degrees.
    const double shrink = std::cos(place.y * std::numbers::pi / 180);
    const auto off = [&](Coord at) -> std::optional<Coord> {
        const std::optional<Coord> ground = toGround(at);
        if (!ground) return std::nullopt;
        return Coord{std::remainder(ground->x - place.x, 360.0) * shrink, ground->y - place.y};
    };
    Coord pixel{std::clamp(guess.x, 0.0, double(search.columns)), std::clamp(guess.y, -double(search.rows), 0.0)};
    double stepLength = std::numeric_limits<double>::infinity();
    for (int32_t round = 0; round < search.rounds; ++round) {
        const auto here = off(pixel), right = off({pixel.x + 1, pixel.y}), up = off({pixel.x, pixel.y + 1});
        if (!here || !right || !up) return std::nullopt;
        const double a = right->x - here->x, b = up->x - here->x, c = right->y - here->y, d = up->y - here->y,
                     size = a * d - b * c;
        const double x = (b * here->y - d * here->x) / size, y = (c * here->x - a * here->y) / size;
        stepLength = std::fabs(x) + std::fabs(y);
        if (!(stepLength < 1e9)) return std::nullopt;
        if (stepLength > search.threshold) {
            pixel.x += x;
            pixel.y += y;
        }
        if (stepLength <= 0.01) break;
    }
    return search.rounds == 0 || stepLength <= 1 ? std::optional(pixel) : std::nullopt;
}

}  // namespace vexa
