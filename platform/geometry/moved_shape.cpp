#include "platform/geometry/moved_shape.h"

#include "platform/geometry/longitudes.h"

#include <algorithm>

namespace vexa {
namespace {

struct Node {
    Coord from, to;
    double z = 0, zTo = 0;
    bool corner = true;  // a vertex of the original shape
    bool open = true;    // the edge to the next node still has to be tested
};

void transform(std::span<Node*> nodes, const PointMove& move, bool hasZ) {
    std::vector<Coord> points;
    std::vector<double> z;
    for (const Node* node : nodes) {
        points.push_back(node->from);
        if (hasZ) z.push_back(node->z);
    }
    if (!points.empty()) move(points, hasZ ? z.data() : nullptr);
    for (size_t i = 0; i < nodes.size(); ++i) {
        nodes[i]->to = points[i];
        if (hasZ) nodes[i]->zTo = z[i];
    }
}

Node between(const Node& a, const Node& b, double t) {
    return {.from = {std::lerp(a.from.x, b.from.x, t), std::lerp(a.from.y, b.from.y, t)},
            .z = std::isnan(a.z) ? a.z : std::lerp(a.z, b.z, t),  // std::lerp would give b.z
            .corner = false};
}

// Halves each edge of the ring until its transformed midpoint lies within the tolerance of a straight line.
void follow(std::vector<Node>& ring, const PointMove& move, bool hasZ, bool toLongitudes, double tolerance) {
    constexpr size_t most = 100000;
    for (int pass = 0; pass < 16 && ring.size() < most; ++pass) {
        std::vector<Node> middles;
        for (size_t i = 0; i + 1 < ring.size(); ++i)
            if (ring[i].open) middles.push_back(between(ring[i], ring[i + 1], 0.5));
        if (middles.empty()) return;
        std::vector<Node*> pointers;
        for (Node& middle : middles) pointers.push_back(&middle);
        transform(pointers, move, hasZ);
        std::vector<Node> finer;
        for (size_t i = 0, next = 0; i < ring.size(); ++i) {
            finer.push_back(ring[i]);
            if (i + 1 == ring.size() || !ring[i].open) continue;
            Node middle = middles[next++];
            const Coord a = ring[i].to, b = ring[i + 1].to;
            const double beside = std::isnan(a.x) ? b.x : std::isnan(b.x) ? a.x : (a.x + b.x) / 2;
            if (toLongitudes && !std::isnan(beside)) middle.to.x = longitudeNear(middle.to.x, beside);
            finer.back().open = false;
            if (std::isnan(a.x + b.x + middle.to.x) ? std::isnan(a.x) == std::isnan(b.x) && std::isnan(a.x)
                                                    : distanceToSegment(middle.to, a, b) <= tolerance)
                continue;
            finer.back().open = true;
            finer.push_back(middle);
        }
        ring = std::move(finer);
    }
}

// The nodes of a ring. Its edges are divided into pieces of the same length, as a curved edge may happen to have its
// midpoint on the straight line.
std::vector<Node> dividedRing(std::span<const Coord> corners, const double* z, double step) {
    std::vector<Node> ring;
    for (size_t k = 0; k < corners.size(); ++k) {
        const Node corner{.from = corners[k], .z = z ? z[k] : 0};
        const double pieces =
            k > 0 && step > 0
                ? std::ceil(std::hypot(corners[k].x - corners[k - 1].x, corners[k].y - corners[k - 1].y) / step)
                : 1;
        for (double piece = 1; piece < pieces; ++piece) {
            const Node last = {.from = corners[k - 1], .z = z ? z[k - 1] : 0};
            ring.push_back(between(last, corner, piece / pieces));
        }
        ring.push_back(corner);
    }
    return ring;
}

// Adds a ring with its corners, and those points between them that its curves need.
void addRing(Shape& shape, const std::vector<Node>& ring, bool hasZ, bool toLongitudes, double tolerance) {
    std::vector<Coord> kept;
    std::vector<double> heights;
    const auto keep = [&](Coord p, double z) {
        if (std::isnan(p.x)) return;
        kept.push_back(p);
        if (hasZ) heights.push_back(z);
    };
    for (size_t from = 0, to = 0; from < ring.size(); from = to) {
        keep(ring[from].to, ring[from].zTo);
        std::vector<Coord> edge{ring[from].to};
        for (++to; to < ring.size(); ++to) {
            edge.push_back(ring[to].to);
            if (ring[to].corner) break;
        }
        const std::vector<char> needed = neededPoints(edge, tolerance);
        for (size_t k = 1; k + 1 < edge.size(); ++k)
            if (needed[k]) keep(edge[k], ring[from + k].zTo);
    }
    if (kept.size() < 4) return;
    // The longitudes of a ring around a pole end 360 degrees from where they began. The ring is closed along the pole's
    // edge of the map.
    if (toLongitudes && std::fabs(kept.back().x - kept.front().x) > 180) {
        const double pole = centroidOf({.kind = ShapeKind::multipoint, .points = kept}).y > 0 ? 90 : -90;
        const Coord edge[] = {{kept.back().x, pole}, {kept.front().x, pole}, kept.front()};
        for (const Coord p : edge) keep(p, heights.empty() ? 0 : heights[0]);
    } else if (!(kept.front() == kept.back())) {
        keep(kept.front(), heights.empty() ? 0 : heights[0]);
    }
    shape.addPart(kept);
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
    const Box2 before = extentOf(shape);
    const double step = std::max(before.width(), before.height()) / 16;
    std::vector<std::vector<Node>> rings(shape.partCount());
    std::vector<Node*> all;
    for (size_t i = 0; i < rings.size(); ++i) {
        rings[i] = dividedRing(shape.part(i), hasZ ? shape.z.data() + shape.parts[i] : nullptr, step);
        for (Node& node : rings[i]) all.push_back(&node);
    }
    transform(all, move, hasZ);
    Box2 after;
    double last = std::numeric_limits<double>::quiet_NaN();
    for (Node* node : all) {
        if (toLongitudes && !std::isnan(last) && !std::isnan(node->to.x)) node->to.x = longitudeNear(node->to.x, last);
        if (!std::isnan(node->to.x)) last = node->to.x;
        after.add(node->to);
    }
    const double tolerance = std::max(after.width(), after.height()) * 1e-5;

    result = {.kind = ShapeKind::polygon};
    for (std::vector<Node>& ring : rings) {
        follow(ring, move, hasZ, toLongitudes, tolerance);
        // The last points before and after a part that can't be transformed count as corners, so that they are kept.
        for (size_t i = 1; i < ring.size(); ++i)
            if (std::isnan(ring[i].to.x) != std::isnan(ring[i - 1].to.x)) ring[i].corner = ring[i - 1].corner = true;
        addRing(result, ring, hasZ, toLongitudes, tolerance);
    }
    return result;
}

}  // namespace vexa
