/*
 * Fits polynomials to the state vectors once, so that a query only picks one and evaluates it. The
 * constructor checks its input, then builds a piece around each vector and two wider ones for the
 * times outside them. A query finds the nearest vector, takes its piece or an outer one, and gets
 * position and velocity from the same evaluation.
 */
#include "sensor/radar/orbit.h"

#include "platform/com/error.h"

#include <algorithm>
#include <cmath>

namespace vexa {

Orbit::Orbit(std::span<const double> times, std::span<const Geocentric> positions,
             std::span<const Geocentric> velocities)
    : times_(times.begin(), times.end()) {
    const size_t count = times.size();
    if (count < 2 || positions.size() != count || velocities.size() != count)
        fail(E_FAIL, "The orbit has fewer than two times, or lacks a place or a velocity for some.");
    for (size_t i = 0; i < count; ++i) {
        // Squares can't cancel each other, so a single NaN or infinite component makes the sum
        // non-finite.
        const bool known = std::isfinite(dot(positions[i], positions[i]) + dot(velocities[i], velocities[i]));
        if (!known || !std::isfinite(times[i]) || (i > 0 && !(times[i] > times[i - 1])))
            fail(E_FAIL, "The times of an orbit don't follow each other, or one of its vectors is no number.");
    }
    // The polynomial around one vector, through `nodeCount` vectors of which each is `stride` after the one before.
    const auto pieceAround = [&](size_t i, size_t start, size_t nodeCount, size_t stride) {
        Piece piece{};
        // At either end the vector itself stands in for the missing neighbour, which leaves a
        // one-sided difference. With two or more increasing times the span stays above zero.
        const size_t before = i - (i > 0), after = std::min(i + 1, count - 1);
        const double span = times[after] - times[before];
        piece.nodeCount = nodeCount;
        piece.centre = times[i];
        piece.scale = 1 / span;
        for (size_t axis = 0; axis < 3; ++axis)
            piece.acceleration[axis] = (velocities[after][axis] - velocities[before][axis]) / span;
        for (size_t j = 0; j < nodeCount; ++j) {
            const size_t node = start + j * stride;
            piece.nodes[j] = (times[node] - piece.centre) * piece.scale;
            for (size_t axis = 0; axis < 3; ++axis) {
                piece.factors[j][axis] = positions[node][axis];
                piece.factors[j][axis + 3] = velocities[node][axis];
            }
        }
        // Divided differences in place: j runs downwards because factors[j - 1] must still hold
        // the order before. Values 1, 3, 9 at nodes 0, 1, 2 become the factors 1, 2, 2.
        for (size_t order = 1; order < nodeCount; ++order)
            for (size_t j = nodeCount - 1; j >= order; --j)
                for (size_t value = 0; value < 6; ++value)
                    piece.factors[j][value] = (piece.factors[j][value] - piece.factors[j - 1][value]) /
                                              (piece.nodes[j] - piece.nodes[j - order]);
        return piece;
    };
    const size_t nodeCount = std::min(maxNodes, count);
    // The window is centred where possible and shifted inwards at the ends: of 20 vectors, number
    // 10 uses 6 to 14 and number 19 uses 11 to 19.
    for (size_t i = 0; i < count; ++i)
        pieces_.push_back(pieceAround(i, std::min(i - std::min(i, nodeCount / 2), count - nodeCount), nodeCount, 1));

    // Beyond the vectors, the rounding of near ones would grow to kilometres within seconds.
    constexpr double outerStep = 10;  // seconds
    const size_t outerCount = std::min(maxOuterNodes, count), maxStride = (count - 1) / (outerCount - 1);
    const double strideWanted = outerStep * static_cast<double>(count - 1) / (endTime() - startTime());
    // For 101 vectors one second apart the stride is 10, and the outer pieces span 0 to 40 and 60
    // to 100. For 17 it is capped at 4, so that five nodes still fit.
    const auto stride = static_cast<size_t>(std::clamp(std::round(strideWanted), 1.0, static_cast<double>(maxStride)));
    before_ = pieceAround(0, 0, outerCount, stride);
    after_ = pieceAround(count - 1, count - 1 - (outerCount - 1) * stride, outerCount, stride);
}

Orbit::State Orbit::stateAt(double time) const {
    // State vectors usually have equal time steps, so that this first guess is nearly always right.
    const size_t last = times_.size() - 1;
    const double guess = (time - startTime()) / (this->endTime() - startTime()) * static_cast<double>(last);
    size_t nearest = static_cast<size_t>(std::clamp(std::round(guess), 0.0, static_cast<double>(last)));
    while (nearest > 0 && time - times_[nearest - 1] < times_[nearest] - time) --nearest;
    while (nearest < last && times_[nearest + 1] - time < time - times_[nearest]) ++nearest;

    // Each outer piece has the end vector as a node, so the position doesn't jump there beyond
    // rounding.
    const Piece& piece = time < startTime() ? before_ : time > this->endTime() ? after_ : pieces_[nearest];
    const double place = (time - piece.centre) * piece.scale;
    double value[6];
    std::copy_n(piece.factors[piece.nodeCount - 1], 6, value);
    // Horner's scheme from the highest factor down; for three nodes it gives (f2 * (place - n1) +
    // f1) * (place - n0) + f0.
    for (size_t j = piece.nodeCount - 1; j-- > 0;) {
        const double offset = place - piece.nodes[j];
        for (size_t i = 0; i < 6; ++i) value[i] = value[i] * offset + piece.factors[j][i];
    }
    return {{value[0], value[1], value[2]}, {value[3], value[4], value[5]}, piece.acceleration};
}

}  // namespace vexa
