/*
 * Keeps a net of triangles and its hull as a ring of points while points arrive in order. Points
 * are collected in line_ until one lies off their line; begin then builds the first triangles, and
 * connect attaches each later point to the hull and has flipEdges restore the Delaunay property.
 * All links between sides go through join, so that the hull's record of its sides stays right when
 * a flip moves them. Between additions, release can shrink the net, after which earlier point and
 * side indices no longer hold.
 */
#include "platform/geometry/triangulation_sweep.h"

#include "platform/geometry/triangle_geometry.h"

#include <algorithm>

namespace vexa {

double TriangulationSweep::turnOf(int32_t a, int32_t b, int32_t c) const {
    return turn(net_.points[a], net_.points[b], net_.points[c]);
}

// Links both directions. A hull edge is recorded at the point where it starts; a released
// neighbour only leaves its mark in twins.
void TriangulationSweep::join(int32_t side, int32_t twin) {
    net_.twins[side] = twin;
    if (twin >= 0) net_.twins[twin] = side;
    else if (twin == TriangleNet::hull) outline_[net_.corners[side]].side = side;
}

// Returns the side from a to b; the next two lead from b to c and from c to a.
int32_t TriangulationSweep::addTriangle(int32_t a, int32_t b, int32_t c) {
    const auto side = static_cast<int32_t>(net_.corners.size());
    net_.corners.insert(net_.corners.end(), {a, b, c});
    net_.twins.insert(net_.twins.end(), 3, TriangleNet::hull);
    return side;
}

void TriangulationSweep::follow(int32_t a, int32_t b) {
    outline_[a].nextPoint = b;
    outline_[b].previousPoint = a;
}

void TriangulationSweep::add(int32_t point) {
    if (outline_.size() < net_.points.size()) outline_.resize(net_.points.size());
    if (!net_.corners.empty()) connect(point);
    else if (line_.size() > 1 && turnOf(line_[0], line_[1], point) != 0) begin(point);
    else line_.push_back(point);
    lastPoint_ = point;
}

// Joins every piece of the line to the top, after reversing the line if needed so that the top is
// on its left. With three points on the line, side 5 of the second triangle meets side 1 of the
// first. No flips are needed: a line cuts a circle at most twice, so no circle here contains
// another point of the line.
void TriangulationSweep::begin(int32_t top) {
    if (turnOf(line_[0], line_[1], top) < 0) std::ranges::reverse(line_);
    int32_t lastSide = TriangleNet::hull;
    for (size_t i = 0; i + 1 < line_.size(); ++i) {
        const int32_t side = addTriangle(line_[i], line_[i + 1], top);
        join(side, TriangleNet::hull);
        join(side + 2, lastSide);
        join(side + 1, TriangleNet::hull);
        lastSide = side + 1;
        follow(line_[i], line_[i + 1]);
    }
    follow(line_.back(), top);
    follow(top, line_.front());
}

// Connects the visible hull edges, first counterclockwise from the last point, then clockwise. Each triangle shares an
// edge with the one before.
void TriangulationSweep::connect(int32_t point) {
    // The last point is the rightmost so far and thus on the hull, where the visible edges meet.
    // An edge in line with the new point doesn't count as visible, which avoids flat triangles.
    int32_t right = lastPoint_, left = lastPoint_, openSide = TriangleNet::hull;
    for (int32_t a = lastPoint_, b; turnOf(a, b = outline_[a].nextPoint, point) < 0; a = left = b) {
        const int32_t side = addTriangle(b, a, point);
        // The old hull side of a must be read first, as the next join can replace it in the
        // outline.
        join(side, outline_[a].side);
        join(side + 1, openSide);
        join(side + 2, TriangleNet::hull);
        openSide = side + 2;
        openEdges_.push_back(side);
    }
    // If the first loop made triangles, the edge from the last point to the new one is already
    // there, and the first triangle of this loop has to share it.
    openSide = left == lastPoint_ ? TriangleNet::hull : outline_[lastPoint_].side;
    for (int32_t b = lastPoint_, a; turnOf(a = outline_[b].previousPoint, b, point) < 0; b = right = a) {
        const int32_t side = addTriangle(b, a, point);
        join(side, outline_[a].side);
        join(side + 2, openSide);
        join(side + 1, TriangleNet::hull);
        openSide = side + 1;
        openEdges_.push_back(side);
    }
    // Points between right and left are now inside; their outline entries are stale and no longer
    // reached.
    follow(right, point);
    follow(point, left);
    flipEdges();
}

void TriangulationSweep::flipEdges() {
    auto& [points, corners, twins] = net_;
    while (!openEdges_.empty()) {
        const int32_t side = openEdges_.back(), twin = twins[side];  // the new point is opposite this edge
        openEdges_.pop_back();
        // Edges of the hull have nothing to flip with, and released neighbours are final.
        if (twin < 0) continue;
        const int32_t sidePrevious = TriangleNet::previousSide(side), twinPrevious = TriangleNet::previousSide(twin);
        const int32_t point = corners[sidePrevious], other = corners[twinPrevious];
        if (!inCircle(points[corners[side]], points[corners[twin]], points[point], points[other])) continue;
        // Both outer links are read before the joins overwrite them. The triangles then become
        // (other, end of the edge, point) and (point, start of the edge, other), with the new
        // diagonal at the two previous sides.
        const int32_t outer = twins[twinPrevious], inner = twins[sidePrevious];
        corners[side] = other;
        corners[twin] = point;
        join(side, outer);
        join(twin, inner);
        join(sidePrevious, twinPrevious);
        // These are the two edges now opposite the new point, whose other neighbours haven't been
        // tested against it.
        openEdges_.push_back(side);
        openEdges_.push_back(TriangleNet::nextSide(twin));
    }
}

// Whether a triangle's circumcircle ends before x, and so contains no later point. Triangles on the hull get new
// neighbours, and therefore stay.
bool TriangulationSweep::isSettled(int32_t triangle, double x) const {
    const auto& [points, corners, twins] = net_;
    const int32_t side = 3 * triangle;
    for (int32_t i = side; i < side + 3; ++i)
        if (twins[i] == TriangleNet::hull) return false;
    const Coord a = points[corners[side]], b = points[corners[side + 1]], c = points[corners[side + 2]];
    // The circle of three points that are nearly collinear is only known roughly.
    const double left = (b.x - a.x) * (c.y - a.y), right = (b.y - a.y) * (c.x - a.x);
    if (!(left - right > 1e-8 * (std::fabs(left) + std::fabs(right)))) return false;
    const Coord centre = centreOfCircle(a, b, c);
    // Compares the circle's rightmost x, with a small margin. The corners (0,0), (2,0), (0,2) have
    // the centre (1,1) and a radius of 1.414, so the triangle is settled for x = 3 but not for x =
    // 2.4.
    return centre.x + std::hypot(centre.x - a.x, centre.y - a.y) * (1 + 1e-6) < x;
}

std::vector<int32_t> TriangulationSweep::release(double x,
                                                 const std::function<void(std::span<const int32_t, 3> corners)>& use) {
    auto& [points, corners, twins] = net_;
    std::vector<int32_t> remainingTriangles;  // triangles
    std::vector<int32_t> newTriangle(corners.size() / 3, TriangleNet::released), newPoint(points.size(), -1),
        oldIndices;
    for (int32_t triangle = 0; triangle < static_cast<int32_t>(newTriangle.size()); ++triangle) {
        const std::span<const int32_t, 3> triangleCorners(corners.data() + 3 * triangle, 3);
        if (isSettled(triangle, x)) {
            // The callback sees the old indices, and the net is still unchanged at this point.
            use(triangleCorners);
            continue;
        }
        newTriangle[triangle] = static_cast<int32_t>(remainingTriangles.size());
        remainingTriangles.push_back(triangle);
        for (const int32_t corner : triangleCorners) newPoint[corner] = 0;
    }
    // Numbering in ascending order keeps each new index at or below the old one, which lets the
    // points be moved within their own array below.
    for (size_t point = 0; point < points.size(); ++point)
        if (newPoint[point] == 0) {
            newPoint[point] = static_cast<int32_t>(oldIndices.size());
            oldIndices.push_back(static_cast<int32_t>(point));
        }

    // If triangle 5 becomes 2, side 16 becomes 7. Negative marks pass through, and sides of
    // removed triangles turn into released.
    const auto newSide = [&](int32_t side) {
        const int32_t triangle = side < 0 ? side : newTriangle[side / 3];
        return triangle < 0 ? triangle : 3 * triangle + side % 3;
    };
    std::vector<Hull> outline(oldIndices.size());
    // Triangles on the hull are never settled, so each point of this ring has a new index.
    int32_t a = lastPoint_;
    do {
        const Hull& own = outline_[a];
        outline[newPoint[a]] = {newPoint[own.nextPoint], newPoint[own.previousPoint], newSide(own.side)};
        a = own.nextPoint;
    } while (a != lastPoint_);
    outline_ = std::move(outline);
    lastPoint_ = newPoint[lastPoint_];

    // The write position never overtakes the triangle being read, so corners and twins can be
    // compacted in place.
    int32_t side = 0;
    for (const int32_t triangle : remainingTriangles)
        for (int32_t i = 3 * triangle; i < 3 * triangle + 3; ++i, ++side) {
            corners[side] = newPoint[corners[i]];
            twins[side] = newSide(twins[i]);
        }
    corners.resize(side);
    twins.resize(side);
    for (size_t point = 0; point < oldIndices.size(); ++point) points[point] = points[oldIndices[point]];
    points.resize(oldIndices.size());
    return oldIndices;
}

}  // namespace vexa
