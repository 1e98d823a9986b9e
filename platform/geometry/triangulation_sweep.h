// Builds a Delaunay triangulation by inserting points from left to right. Each new point lies outside the hull, and is
// connected to all hull edges that it can see. Then edges are flipped until no triangle's circumcircle contains another
// point (Lawson 1977).
#pragma once

#include "platform/geometry/shape.h"

#include <functional>
#include <vector>

namespace vexa {

// Triangles with the indices of their points. Side s leads from corners[s] to the next corner of its triangle, with
// three sides for each triangle, counterclockwise. twins[s] is the same edge in the adjacent triangle.
struct TriangleNet {
    std::vector<Coord> points;
    std::vector<int32_t> corners, twins;

    static constexpr int32_t hull = -1, released = -2;  // twins of edges that have no triangle on their other side
    static int32_t nextSide(int32_t side) { return side % 3 == 2 ? side - 2 : side + 1; }
    static int32_t previousSide(int32_t side) { return side % 3 == 0 ? side + 2 : side - 1; }
};

class TriangulationSweep {
public:
    explicit TriangulationSweep(TriangleNet& net) : net_(net), outline_(net.points.size()) {}

    // Points are added from left to right, and from bottom to top where x is equal. No two may have the same place.
    void add(int32_t point);

    // Removes the triangles that no point to the right of x can change, after calling `use` for each, and the points that
    // no other triangle needs. Remaining points get new indices; returns the former index of each.
    std::vector<int32_t> release(double x, const std::function<void(std::span<const int32_t, 3> corners)>& use);

private:
    struct Hull {  // the convex hull, counterclockwise
        int32_t nextPoint, previousPoint, side;
    };

    double turnOf(int32_t a, int32_t b, int32_t c) const;
    void join(int32_t side, int32_t twin);
    int32_t addTriangle(int32_t a, int32_t b, int32_t c);
    void follow(int32_t a, int32_t b);
    void begin(int32_t top);
    void connect(int32_t point);
    void flipEdges();
    bool isSettled(int32_t triangle, double x) const;

    TriangleNet& net_;
    std::vector<Hull> outline_;       // by point; only valid for those on the hull
    std::vector<int32_t> line_;       // the first points, as long as all of them are collinear
    std::vector<int32_t> openEdges_;  // edges that may have to be flipped
    int32_t lastPoint_ = -1;
};

}  // namespace vexa
