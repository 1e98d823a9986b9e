#include "platform/geometry/moved_shape.h"

#include "platform/geometry/longitudes.h"

#include <algorithm>

namespace vexa {
namespace {

struct Node {
    Coord source, target;
    double z = 0, targetZ = 0;
    bool corner = true;  // a vertex of the original shape
    bool isOpen = true;  // the edge to the next node still has to be tested
};

void transform(std::span<Node*> nodes, const PointMove& move, bool hasZ) {
    std::vector<Coord> points;
    std::vector<double> z;
    for (const Node* node : nodes) {
        points.push_back(node->source);
        if (hasZ) z.push_back(node->z);
    }
    if (!points.empty()) move(points, hasZ ? z.data() : nullptr);
    for (size_t i = 0; i < nodes.size(); ++i) {
        nodes[i]->target = points[i];
        if (hasZ) nodes[i]->targetZ = z[i];
    }
}

Node nodeBetween(const Node& a, const Node& b, double t) {
    return {.source = {std::lerp(a.source.x, b.source.x, t), std::lerp(a.source.y, b.source.y, t)},
            .z = std::isnan(a.z) ? a.z : std::lerp(a.z, b.z, t),  // std::lerp would give b.z
            .corner = false};
}

// Halves each edge of the ring until its transformed midpoint lies within the tolerance of a straight line.
void follow(std::vector<Node>& ring, const PointMove& move, bool hasZ, bool toLongitudes, double tolerance) {
    constexpr size_t most = 100000;
    for (int pass = 0; pass < 16 && ring.size() < most; ++pass) {
        std::vector<Node> middles;
        for (size_t i = 0; i + 1 < ring.size(); ++i)
            if (ring[i].isOpen) middles.push_back(nodeBetween(ring[i], ring[i + 1], 0.5));
        if (middles.empty()) return;
        std::vector<Node*> pointers;
        for (Node& middle : middles) pointers.push_back(&middle);
        transform(pointers, move, hasZ);
        std::vector<Node> finerRing;
        for (size_t i = 0, next = 0; i < ring.size(); ++i) {
            finerRing.push_back(ring[i]);
            if (i + 1 == ring.size() || !ring[i].isOpen) continue;
            Node middle = middles[next++];
            const Coord a = ring[i].target, b = ring[i + 1].target;
            const double beside = std::isnan(a.x) ? b.x : std::isnan(b.x) ? a.x : (a.x + b.x) / 2;
            if (toLongitudes && !std::isnan(beside)) middle.target.x = longitudeNear(middle.target.x, beside);
            finerRing.back().isOpen = false;
            if (std::isnan(a.x + b.x + middle.target.x) ? std::isnan(a.x) == std::isnan(b.x) && std::isnan(a.x)
                                                        : distanceToSegment(middle.target, a, b) <= tolerance)
                continue;
            finerRing.back().isOpen = true;
            finerRing.push_back(middle);
        }
        ring = std::move(finerRing);
    }
}

// The nodes of a ring. Its edges are divided into pieces of the same length, as a curved edge may happen to have its
// midpoint on the straight line.
std::vector<Node> dividedRing(std::span<const Coord> corners, const double* z, double step) {
    std::vector<Node> ring;
    for (size_t k = 0; k < corners.size(); ++k) {
        const Node corner{.source = corners[k], .z = z ? z[k] : 0};
        const double pieces =
            k > 0 && step > 0
                ? std::ceil(std::hypot(corners[k].x - corners[k - 1].x, corners[k].y - corners[k - 1].y) / step)
                : 1;
        for (double piece = 1; piece < pieces; ++piece) {
            const Node last = {.source = corners[k - 1], .z = z ? z[k - 1] : 0};
            ring.push_back(nodeBetween(last, corner, piece / pieces));
        }
        ring.push_back(corner);
    }
    return ring;
}

// Adds a ring with its corners, and those points between them that its curves need.
void addRing(Shape& shape, const std::vector<Node>& ring, bool hasZ, bool toLongitudes, double tolerance) {
    std::vector<Coord> ringPoints;
    std::vector<double> heights;
    const auto keep = [&](Coord p, double z) {
        if (std::isnan(p.x)) return;
        ringPoints.push_back(p);
        if (hasZ) heights.push_back(z);
    };
    for (size_t from = 0, to = 0; from < ring.size(); from = to) {
        keep(ring[from].target, ring[from].targetZ);
        std::vector<Coord> edge{ring[from].target};
        for (++to; to < ring.size(); ++to) {
            edge.push_back(ring[to].target);
            if (ring[to].corner) break;
        }
        const std::vector<char> needed = neededPoints(edge, tolerance);
        for (size_t k = 1; k + 1 < edge.size(); ++k)
            if (needed[k]) keep(edge[k], ring[from + k].targetZ);
    }
    if (ringPoints.size() < 4) return;
    // The longitudes of a ring around a pole end 360 degrees from where they began. The ring is closed along the pole's
    // edge of the map.
    if (toLongitudes && std::fabs(ringPoints.back().x - ringPoints.front().x) > 180) {
        const double pole = centroidOf({.kind = ShapeKind::multipoint, .points = ringPoints}).y > 0 ? 90 : -90;
        const Coord edge[] = {{ringPoints.back().x, pole}, {ringPoints.front().x, pole}, ringPoints.front()};
        for (const Coord p : edge) keep(p, heights.empty() ? 0 : heights[0]);
    } else if (!(ringPoints.front() == ringPoints.back())) {
        keep(ringPoints.front(), heights.empty() ? 0 : heights[0]);
    }
    shape.addPart(ringPoints);
    shape.z.insert(shape.z.end(), heights.begin(), heights.end());
}

}  // namespace

Shape moved(const Shape& shape, const PointMove& move, bool toLongitudes) {
    Shape result = shape;
    const bool hasZ = shape.hasZ();
    if (shape.kind != ShapeKind::polygon) {
        if (!shape.isEmpty()) move(result.points, hasZ ? result.z.data() : nullptr);
        return result;
    }
    const Box2 sourceExtent = extentOf(shape);
    const double step = std::max(sourceExtent.width(), sourceExtent.height()) / 16;
    std::vector<std::vector<Node>> rings(shape.partCount());
    std::vector<Node*> nodes;
    for (size_t i = 0; i < rings.size(); ++i) {
        rings[i] = dividedRing(shape.part(i), hasZ ? shape.z.data() + shape.parts[i] : nullptr, step);
        for (Node& node : rings[i]) nodes.push_back(&node);
    }
    transform(nodes, move, hasZ);
    Box2 targetExtent;
    double lastLongitude = std::numeric_limits<double>::quiet_NaN();
    for (Node* node : nodes) {
        if (toLongitudes && !std::isnan(lastLongitude) && !std::isnan(node->target.x))
            node->target.x = longitudeNear(node->target.x, lastLongitude);
        if (!std::isnan(node->target.x)) lastLongitude = node->target.x;
        targetExtent.add(node->target);
    }
    const double tolerance = std::max(targetExtent.width(), targetExtent.height()) * 1e-5;

    result = {.kind = ShapeKind::polygon};
    for (std::vector<Node>& ring : rings) {
        follow(ring, move, hasZ, toLongitudes, tolerance);
        // The last points before and after a part that can't be transformed count as corners, so that they are kept.
        for (size_t i = 1; i < ring.size(); ++i)
            if (std::isnan(ring[i].target.x) != std::isnan(ring[i - 1].target.x))
                ring[i].corner = ring[i - 1].corner = true;
        addRing(result, ring, hasZ, toLongitudes, tolerance);
    }
    return result;
}

}  // namespace vexa
