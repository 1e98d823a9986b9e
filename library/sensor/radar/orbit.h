// A satellite's orbit from its state vectors (position and velocity at known times). In between it is interpolated by
// the polynomial through the nine vectors nearest in time, which averages out the rounding of published orbits. Some
// products have vectors for a part of their image only. Before the first and after the last vector, a polynomial
// through five vectors that lie farther apart is right within metres for some ten seconds.
#pragma once

#include "platform/geometry/geodesy.h"
#include "platform/geometry/vector3.h"

#include <span>
#include <vector>

namespace vexa {

class Orbit {
public:
    struct State {
        Geocentric position, velocity;
        Geocentric acceleration;  // approximate; serves the Newton steps of searches
    };

    Orbit() = default;
    // Raises E_FAIL unless there are at least two positions and velocities, at increasing times.
    Orbit(std::span<const double> times, std::span<const Geocentric> positions, std::span<const Geocentric> velocities);

    State stateAt(double time) const;
    double startTime() const { return times_.front(); }
    double endTime() const { return times_.back(); }

private:
    static constexpr size_t maxNodes = 9, maxOuterNodes = 5;
    // The interpolation polynomials in Newton's form around one state vector. They are used at all times to which this
    // vector is the nearest.
    struct Piece {
        size_t nodeCount;
        double centre, scale;
        double nodes[maxNodes];
        double factors[maxNodes][6];
        Geocentric acceleration;
    };

    std::vector<double> times_;
    std::vector<Piece> pieces_;
    Piece before_{}, after_{};  // beyond the vectors
};

}  // namespace vexa
