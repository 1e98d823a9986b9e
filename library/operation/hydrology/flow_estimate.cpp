/*
 * Turns the drops from a cell to its eight neighbours into a single steepest direction, an angle
 * between two neighbours, or shares for several. Directions count clockwise from east, so odd ones
 * are diagonal, and the functions keep no state. A drop that is not-a-number fails the comparisons
 * or is skipped, so neighbours without data get no flow.
 */
#include "operation/hydrology/flow_estimate.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace vexa {

// For cells 3 wide and 4 high, direction 0 is 3 long, direction 2 is 4 and direction 1 is 5.
double stepLength(int direction, double cellWidth, double cellHeight) {
    if (direction & 1) return std::hypot(cellWidth, cellHeight);
    return direction % 4 == 0 ? cellWidth : cellHeight;
}

Descent steepest(const Drops& drops, const std::array<double, 8>& lengths) {
    Descent bestDescent;
    double steep = 0;
    for (int k = 0; k < 8; ++k) {
        const double slope = drops[k] / lengths[k];
        // Starting from 0 rules out level and rising steps, and the strict comparison keeps the
        // first of equal slopes.
        if (slope > steep) {
            steep = slope;
            bestDescent = {k, drops[k]};
        }
    }
    return bestDescent;
}

Slope infiniteDirections(const Drops& drops, double cellWidth, double cellHeight) {
    Slope bestSlope;
    const double diagonal = std::hypot(cellWidth, cellHeight);
    for (int corner = 1; corner < 8; corner += 2)
        for (const int side : {corner - 1, (corner + 1) % 8}) {
            // The legs of the triangle: from the cell to its side neighbour, and from there to the corner.
            const double run = side % 4 == 0 ? cellWidth : cellHeight, across = side % 4 == 0 ? cellHeight : cellWidth;
            const double slopeAlong = drops[side] / run, aside = (drops[corner] - drops[side]) / across;
            if (std::isnan(slopeAlong) || std::isnan(aside)) continue;
            double turn = std::atan2(aside, slopeAlong), slope = std::hypot(slopeAlong, aside);
            const double widest = std::atan2(across, run);
            // Water can't leave the triangle: an angle outside it is moved to the nearer edge,
            // with the slope along that edge.
            if (turn < 0) {
                turn = 0;
                slope = slopeAlong;
            } else if (turn > widest) {
                turn = widest;
                slope = drops[corner] / diagonal;
            }
            if (!(slope > bestSlope.slope)) continue;
            // Scales the angle so that the corner neighbour is always at 45 degrees, even if cells aren't square.
            const double degrees = turn / widest * 45;
            // Directions run clockwise but angles counterclockwise, so side 2 is at 270 degrees.
            // With the full 45, corner 1 gives 315 and corner 3 gives 585, which wraps to 225.
            const double sideAngle = side == 0 ? 0 : (8 - side) * 45;
            const bool counterclockwise = (side + 7) % 8 == corner;
            bestSlope = {std::fmod(sideAngle + (counterclockwise ? degrees : 360 - degrees), 360), slope};
        }
    return bestSlope;
}

std::array<uint8_t, 8> partitions(const Drops& drops, double cellWidth, double cellHeight) {
    std::array<double, 8> slopes{}, share{};
    double steepest = 0, sum = 0;
    for (int k = 0; k < 8; ++k)
        if (drops[k] > 0) {
            slopes[k] = drops[k] / stepLength(k, cellWidth, cellHeight);
            steepest = std::max(steepest, slopes[k]);
        }
    std::array<uint8_t, 8> parts{};
    if (steepest == 0) return parts;
    // From 1.1 on nearly level ground to 10 for slopes of 1 or more; a slope of 0.1 gives 1.99.
    const double power = 8.9 * std::min(steepest, 1.0) + 1.1;
    for (int k = 0; k < 8; ++k)  // relative to the steepest, so that tiny slopes don't vanish
        sum += share[k] = std::pow(slopes[k] / steepest, power) * (k & 1 ? std::numbers::sqrt2 / 4 : 0.5);
    // Rounding down leaves a few parts over. Three equal shares of 66.67 become 66 each with 2
    // left, and end as 67, 67 and 66.
    int left = 200;
    for (int k = 0; k < 8; ++k) {
        share[k] *= 200 / sum;
        parts[k] = static_cast<uint8_t>(share[k]);
        left -= parts[k];
    }
    for (; left > 0; --left) {  // to those who lost most by rounding
        int which = 0;
        for (int k = 1; k < 8; ++k)
            if (share[k] - parts[k] > share[which] - parts[which]) which = k;
        ++parts[which];
    }
    return parts;
}

}  // namespace vexa
