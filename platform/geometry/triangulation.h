// A Delaunay triangulation of scattered points, with linear and natural neighbour interpolation.
//
// Interpolation gives weights for the points around a place. The same weights serve for any number of values, such as
// heights or the two components of a shift. Any number of threads can read a finished triangulation.
#pragma once

#include "platform/geometry/triangulation_sweep.h"

namespace vexa {

class Triangulation {
public:
    // Points with infinite or not-a-number coordinates are ignored, and so are all but the first of several points at
    // one place. Points that all lie on a line give no triangles.
    explicit Triangulation(std::span<const Coord> points);

    struct Share {
        int32_t point;
        double weight;  // the weights of a place add up to 1
    };
    using Shares = std::vector<Share>;
    // Linear interpolation: the weights of the corners of the triangle around a place. None outside the convex hull.
    void linear(Coord place, Shares& shares) const;
    // Natural neighbour interpolation (Sibson 1981): a point's weight is the share of its Voronoi cell that the place
    // would take over if it were inserted. The result is smooth except at the points.
    void natural(Coord place, Shares& shares) const;

    // Indices of points: three for each triangle, counterclockwise.
    std::span<const int32_t> corners() const { return net_.corners; }
    std::span<const int32_t> twins() const { return net_.twins; }  // of each side, as in TriangleNet
    int32_t triangleAt(Coord place) const;                         // -1 outside the triangulation

private:
    void indexTriangles();

    TriangleNet net_;
    // A grid over the triangulation, which gives a triangle near a place to start the search from.
    Box2 box_;
    int32_t columns_ = 0, rows_ = 0;
    std::vector<int32_t> cellTriangles_;
    size_t cellOf(Coord place) const;
};

// The weighted sum of the values; not-a-number without weights.
double valueOf(std::span<const Triangulation::Share> shares, std::span<const double> values);

}  // namespace vexa
