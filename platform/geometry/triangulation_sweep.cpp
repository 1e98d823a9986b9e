#include "platform/geometry/triangulation_sweep.h"

#include "platform/geometry/triangle_geometry.h"

#include <algorithm>

namespace vexa {

double TriangulationSweep::turnOf(int32_t a, int32_t b, int32_t c) const {
    return turn(net_.points[a], net_.points[b], net_.points[c]);
}

void TriangulationSweep::join(int32_t side, int32_t twin) {
    net_.twins[side] = twin;
    if (twin >= 0) net_.twins[twin] = side;
    else if (twin == TriangleNet::hull) outline_[net_.corners[side]].side = side;
}

int32_t TriangulationSweep::addTriangle(int32_t a, int32_t b, int32_t c) {
    const auto side = static_cast<int32_t>(net_.corners.size());
    net_.corners.insert(net_.corners.end(), {a, b, c});
    net_.twins.insert(net_.twins.end(), 3, TriangleNet::hull);
    return side;
}

void TriangulationSweep::follow(int32_t a, int32_t b) {
    outline_[a].next = b;
    outline_[b].previous = a;
}

void TriangulationSweep::add(int32_t point) {
    if (outline_.size() < net_.points.size()) outline_.resize(net_.points.size());
    if (!net_.corners.empty()) connect(point);
    else if (line_.size() > 1 && turnOf(line_[0], line_[1], point) != 0) begin(point);
    else line_.push_back(point);
    last_ = point;
}

void TriangulationSweep::begin(int32_t top) {
    if (turnOf(line_[0], line_[1], top) < 0) std::ranges::reverse(line_);
    int32_t before = TriangleNet::hull;
    for (size_t i = 0; i + 1 < line_.size(); ++i) {
        const int32_t side = addTriangle(line_[i], line_[i + 1], top);
        join(side, TriangleNet::hull);
        join(side + 2, before);
        join(side + 1, TriangleNet::hull);
        before = side + 1;
        follow(line_[i], line_[i + 1]);
    }
    follow(line_.back(), top);
    follow(top, line_.front());
}

// Connects the visible hull edges, first counterclockwise from the last point, then clockwise. Each triangle shares an
// edge with the one before.
void TriangulationSweep::connect(int32_t point) {
    int32_t right = last_, left = last_, open = TriangleNet::hull;
    for (int32_t a = last_, b; turnOf(a, b = outline_[a].next, point) < 0; a = left = b) {
        const int32_t side = addTriangle(b, a, point);
        join(side, outline_[a].side);
        join(side + 1, open);
        join(side + 2, TriangleNet::hull);
        open = side + 2;
        unsettled_.push_back(side);
    }
    open = left == last_ ? TriangleNet::hull : outline_[last_].side;
    for (int32_t b = last_, a; turnOf(a = outline_[b].previous, b, point) < 0; b = right = a) {
        const int32_t side = addTriangle(b, a, point);
        join(side, outline_[a].side);
        join(side + 2, open);
        join(side + 1, TriangleNet::hull);
        open = side + 1;
        unsettled_.push_back(side);
    }
    follow(right, point);
    follow(point, left);
    flipEdges();
}

void TriangulationSweep::flipEdges() {
    auto& [points, corners, twins] = net_;
    while (!unsettled_.empty()) {
        const int32_t side = unsettled_.back(), twin = twins[side];  // the new point is opposite this edge
        unsettled_.pop_back();
        if (twin < 0) continue;
        const int32_t before = TriangleNet::previous(side), beyond = TriangleNet::previous(twin);
        const int32_t point = corners[before], other = corners[beyond];
        if (!inCircle(points[corners[side]], points[corners[twin]], points[point], points[other])) continue;
        const int32_t outer = twins[beyond], inner = twins[before];
        corners[side] = other;
        corners[twin] = point;
        join(side, outer);
        join(twin, inner);
        join(before, beyond);
        unsettled_.push_back(side);
        unsettled_.push_back(TriangleNet::next(twin));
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
    return centre.x + std::hypot(centre.x - a.x, centre.y - a.y) * (1 + 1e-6) < x;
}

std::vector<int32_t> TriangulationSweep::release(double x,
                                                 const std::function<void(std::span<const int32_t, 3> corners)>& use) {
    auto& [points, corners, twins] = net_;
    std::vector<int32_t> remaining;  // triangles
    std::vector<int32_t> newTriangle(corners.size() / 3, TriangleNet::released), newPoint(points.size(), -1), former;
    for (int32_t triangle = 0; triangle < static_cast<int32_t>(newTriangle.size()); ++triangle) {
        const std::span<const int32_t, 3> own(corners.data() + 3 * triangle, 3);
        if (isSettled(triangle, x)) {
            use(own);
            continue;
        }
        newTriangle[triangle] = static_cast<int32_t>(remaining.size());
        remaining.push_back(triangle);
        for (const int32_t corner : own) newPoint[corner] = 0;
    }
    for (size_t point = 0; point < points.size(); ++point)
        if (newPoint[point] == 0) {
            newPoint[point] = static_cast<int32_t>(former.size());
            former.push_back(static_cast<int32_t>(point));
        }

    const auto newSide = [&](int32_t side) {
        const int32_t triangle = side < 0 ? side : newTriangle[side / 3];
        return triangle < 0 ? triangle : 3 * triangle + side % 3;
    };
    std::vector<Hull> outline(former.size());
    int32_t a = last_;
    do {
        const Hull& own = outline_[a];
        outline[newPoint[a]] = {newPoint[own.next], newPoint[own.previous], newSide(own.side)};
        a = own.next;
    } while (a != last_);
    outline_ = std::move(outline);
    last_ = newPoint[last_];

    int32_t side = 0;
    for (const int32_t triangle : remaining)
        for (int32_t i = 3 * triangle; i < 3 * triangle + 3; ++i, ++side) {
            corners[side] = newPoint[corners[i]];
            twins[side] = newSide(twins[i]);
        }
    corners.resize(side);
    twins.resize(side);
    for (size_t point = 0; point < former.size(); ++point) points[point] = points[former[point]];
    points.resize(former.size());
    return former;
}

}  // namespace vexa
