#pragma once
// The laws by which a direction raster or a slope makes a move more expensive, cheaper or impossible.
//
// A horizontal law gets the angle between the move and the direction in the cell (0 to 180 degrees). A vertical law
// gets the rise and the run of the move, both in map units. Both return the factor by which the cost is multiplied;
// +infinity forbids the move. Limits are inclusive, except where a rule says "below".
//
// Laws are plain values, so that loops can be compiled for each of them: visit the variant once per run, and pass the
// law to a template. Every operation is rounded separately (the build forbids contraction), except where std::fma is
// used.

#include "distance_engine/frame/factor_table.h"
#include "distance_engine/frame/vector_math.h"

#include <cmath>
#include <concepts>
#include <limits>
#include <variant>

namespace vexa::fmm {

inline constexpr double impossible = std::numeric_limits<double>::infinity();
inline constexpr double degreesPerRadian = 57.29577951308232;
inline constexpr double radiansPerDegree = 0.017453292519943295;

template<class Law>
concept AngleLaw = requires(const Law law, double angle) {
    { law(angle) } -> std::same_as<double>;
};
template<class Law>
concept SlopeLaw = requires(const Law law, double rise, double run) {
    { law(rise, run) } -> std::same_as<double>;
};

// The angle between a cell's direction, 0 to 360, and the azimuth of a move.
inline double relativeAngle(double direction, double azimuth) {
    const double apart = std::abs(direction - azimuth);
    return apart < 180 ? apart : 360 - apart;
}

// The factor of a cell for a move with the given azimuth. A negative direction means that the cell has none, so the
// factor is 1.
template<AngleLaw Law> double EvaluateHorizontalFactor(const Law& law, double direction, double azimuth) {
    return direction < 0 ? 1.0 : law(relativeAngle(direction, azimuth));
}

// --- horizontal laws -------------------------------------------------------------------------------------------------

struct HfNone {
    double operator()(double) const { return 1.0; }
};

struct HfBinary {
    double zeroFactor, cutAngle;
    double operator()(double angle) const { return angle > cutAngle ? impossible : zeroFactor; }
};

struct HfForward {
    double zeroFactor, sideFactor;
    double operator()(double angle) const { return angle < 45 ? zeroFactor : angle < 90 ? sideFactor : impossible; }
};

struct HfLinear {
    double zeroFactor, cutAngle, coefficient;
    double operator()(double angle) const {
        const double factor = angle * coefficient + zeroFactor;
        return !(angle > cutAngle) & (factor > 0) ? factor : impossible;
    }
};

struct HfInverseLinear {
    double zeroFactor, cutAngle, coefficient;
    double operator()(double angle) const {
        const double divisor = std::fma(angle, coefficient, zeroFactor);
        return !(angle > cutAngle) & (divisor > 0) ? 1.0 / divisor : impossible;
    }
};

struct HfTable {
    TableFactorFunctionUniform table;  // by angle in degrees, 0 to 180
    double operator()(double angle) const { return table.ValueAt(angle); }
};

using HorizontalFactor = std::variant<HfNone, HfBinary, HfForward, HfLinear, HfInverseLinear, HfTable>;

// --- vertical laws ---------------------------------------------------------------------------------------------------

struct VfNone {
    double operator()(double, double) const { return 1.0; }
};

// The allowed slopes as tangents, which avoids computing the arc tangent of each move.
struct SlopeCut {
    double tanLowAngle, tanHighAngle;
    bool forbids(double slope) const { return (slope < tanLowAngle) | (slope > tanHighAngle); }
};

struct VfBinary {
    SlopeCut slopeCut;
    double zeroFactor;
    double operator()(double rise, double run) const { return slopeCut.forbids(rise / run) ? impossible : zeroFactor; }
};

// The four laws that are linear in the slope angle (radians). The cut always applies to the signed angle, even if the
// factor is the same uphill and downhill.
template<bool symmetric, bool inverse> struct VfLinearLaw {
    double lowAngle, highAngle, zeroFactor, coefficient;
    double operator()(double rise, double run) const {
        const double angle = arcTangent(rise, run);
        const double factor = (symmetric ? std::abs(angle) : angle) * coefficient + zeroFactor;
        const bool possible = (angle >= lowAngle) & (angle <= highAngle) & (factor > 0);
        return possible ? (inverse ? 1.0 / factor : factor) : impossible;
    }
};
using VfLinear = VfLinearLaw<false, false>;
using VfInverseLinear = VfLinearLaw<false, true>;
using VfSymLinear = VfLinearLaw<true, false>;
using VfSymInverseLinear = VfLinearLaw<true, true>;

struct VfTable {
    TableFactorFunctionUniform table;  // by sine of the slope angle, -1 to 1
    double operator()(double rise, double run) const {
        return table.ValueAt(rise / std::sqrt(run * run + rise * rise));
    }
};

// A power of the cosine for downhill moves and of the secant for uphill ones, in a single table from 0 to 2, with level
// ground at 1.
struct VfCosSec {
    TableFactorFunctionUniform table;
    double operator()(double rise, double run) const {
        const double cosine = run / std::sqrt(rise * rise + run * run);
        const double factor = table.ValueAt(rise < 0 ? cosine : 2 - cosine);
        return factor > 0 ? factor : impossible;
    }
};

// Tobler's hiking function (1993): the walking time, with the fastest pace on a descent of 5 %.
struct VfHikingTime {
    SlopeCut slopeCut;
    double timeScale;
    double operator()(double rise, double run) const {
        const double slope = rise / run, factor = exponential(3.5 * std::abs(slope + 0.05)) * timeScale;
        return slopeCut.forbids(slope) ? impossible : factor;
    }
};

// The mean of the walking times in both directions.
struct VfBidirHikingTime {
    SlopeCut slopeCut;
    double timeScale;
    double operator()(double rise, double run) const {
        const double slope = rise / run;
        const double factor =
            (exponential(3.5 * std::abs(0.05 - slope)) + exponential(3.5 * std::abs(slope + 0.05))) * timeScale;
        return slopeCut.forbids(slope) ? impossible : factor;
    }
};

using VerticalFactor = std::variant<VfNone, VfBinary, VfLinear, VfInverseLinear, VfTable, VfSymLinear,
                                    VfSymInverseLinear, VfCosSec, VfHikingTime, VfBidirHikingTime>;

}  // namespace vexa::fmm
