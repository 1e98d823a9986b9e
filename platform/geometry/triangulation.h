// A net of triangles through scattered points (Delaunay), and what a value that is known at the points is between them.
//
// A place gets shares of the points around it, which serve for as many values as there are: heights, or the two
// components of a shift. Once made, a net is only read, by as many threads as like.
#pragma once

#include "platform/geometry/shape.h"

namespace vexa {

class Triangulation {
public:
    // Of several points at one place only the first counts; those that aren't finite don't. Points that all lie on a
    // line have no triangles.
    explicit Triangulation(std::span<const Coord> points);

    struct Share {
        int32_t point;
        double weight;  // all weights together are 1
    };
    using Shares = std::vector<Share>;
    // Those of the corners of the triangle around a place. None outside the net.
    void linear(Coord place, Shares& shares) const;
    // Sibson's natural neighbours: how much of each point's surroundings the place would take over if it were a point
    // itself. Smooth but at the points.
    void natural(Coord place, Shares& shares) const;

    // Corners, three a triangle, against the clock.
    std::span<const int32_t> corners() const { return corners_; }
    int32_t triangleAt(Coord place) const;  // -1 outside

private:
    friend class TriangulationSweep;
    void indexTriangles();

    // Side s of all triangles leads from corners_[s] to the next corner of its triangle; twins_[s] is the same side seen
    // from the triangle beyond, or -1.
    std::vector<Coord> points_;
    std::vector<int32_t> corners_, twins_;
    // A raster over the net which tells where to begin to look for a place.
    Box2 box_;
    int32_t columns_ = 0, rows_ = 0;
    std::vector<int32_t> near_;
    size_t cellOf(Coord place) const;
};

// Not-a-number when there are no shares.
double valueOf(std::span<const Triangulation::Share> shares, std::span<const double> values);

}  // namespace vexa
