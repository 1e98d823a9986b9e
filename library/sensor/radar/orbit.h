// A satellite's way over the ground: places and velocities that are known at some times, and smooth in between. Between
// them the nine vectors nearest in time speak, which keeps the rounding of published orbits small. Beyond the first and
// last vector the way isn't known, and what comes out there is worth little.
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
        Geocentric acceleration;  // roughly: enough to see where a search leads
    };

    Orbit() = default;
    // Raises E_FAIL unless there are at least two of each, at times that grow.
    Orbit(std::span<const double> times, std::span<const Geocentric> positions, std::span<const Geocentric> velocities);

    State at(double time) const;
    double first() const { return times_.front(); }
    double last() const { return times_.back(); }

private:
    static constexpr size_t most = 9;
    // Newton's polynomials through the vectors around one of them, used while that is the nearest.
    struct Piece {
        double centre, scale;
        double nodes[most];
        double factors[most][6];
        Geocentric acceleration;
    };

    size_t terms_ = 0;
    std::vector<double> times_;
    std::vector<Piece> pieces_;
};

}  // namespace vexa
