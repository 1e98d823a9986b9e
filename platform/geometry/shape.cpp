/*
 * Builds, measures, densifies and thins out plain shapes, and tests which points and rings lie
 * inside a polygon. Whether a ring is a hole isn't stored: ringsAround derives it from how the
 * rings are nested, using an index of edges, and areaOf and centroidOf subtract the rings with an
 * odd number of others around them. neededPoints picks the points of one line, and generalized
 * applies it part by part, carrying the heights along. Functions that change a shape return a new
 * one, apart from the add methods, so that `points`, `z` and `parts` must be kept in step within
 * each function.
 */
#include "platform/geometry/shape.h"

#include "platform/com/error.h"

#include <algorithm>
#include <numeric>

namespace vexa {
namespace {

double distance(Coord a, Coord b) { return std::hypot(b.x - a.x, b.y - a.y); }

// Whether a ray from p towards larger x crosses the edge. For p = (0, 0), a = (1, -1) and b = (3,
// 1), the edge is met at x = 2, so it does. Comparing with > at both ends counts a vertex at the
// ray's height once where the ring passes through it, and zero or two times where the ring turns
// back there. Horizontal edges fail the first test, which also prevents a division by zero.
bool passesRightOf(Coord p, Coord a, Coord b) {
    return (b.y > p.y) != (a.y > p.y) && p.x < (a.x - b.x) * (p.y - b.y) / (a.y - b.y) + b.x;
}

}  // namespace

void Box2::add(Coord p) {
    // Emptiness is marked by NaN in xMin, so a first point with NaN in y alone would make a box
    // that counts as filled but has no range of y.
    if (std::isnan(p.x) || std::isnan(p.y)) return;
    if (isEmpty()) *this = {p.x, p.y, p.x, p.y};
    else *this = {std::min(xMin, p.x), std::min(yMin, p.y), std::max(xMax, p.x), std::max(yMax, p.y)};
}
void Box2::add(const Box2& other) {
    if (other.isEmpty()) return;
    add(Coord{other.xMin, other.yMin});
    add(Coord{other.xMax, other.yMax});
}
Box2 Box2::intersection(const Box2& o) const {
    // Boxes that merely share an edge do overlap here: 0 to 1 and 1 to 2 give a box of width 0 at
    // 1, which isn't empty.
    if (isEmpty() || o.isEmpty() || !touches(o)) return {};
    return {std::max(xMin, o.xMin), std::max(yMin, o.yMin), std::min(xMax, o.xMax), std::min(yMax, o.yMax)};
}
Box2 Box2::grown(double dx, double dy) const {
    const Box2 box{xMin - dx, yMin - dy, xMax + dx, yMax + dy};
    // Negative distances shrink the box. A range of 0 to 10 shrunk by 5 is left as 5 to 5, but by
    // 6 it would run from 6 to 4, so the result is empty.
    return isEmpty() || box.xMin > box.xMax || box.yMin > box.yMax ? Box2{} : box;
}

void Shape::addPart(std::span<const Coord> coords) {
    if (coords.empty()) return;
    // `coords` must not be a view of this shape's own points, because the insertion may move them.
    // Heights aren't added here: a caller with heights has to append as many to `z`, including one
    // for a closing point.
    parts.push_back(static_cast<int32_t>(points.size()));
    points.insert(points.end(), coords.begin(), coords.end());
    if (kind == ShapeKind::polygon && !(coords.front() == coords.back())) points.push_back(coords.front());
}

Shape closed(Shape polygon) {
    for (size_t i = polygon.partCount(); i-- > 0;) {
        const auto ring = polygon.part(i);
        if (ring.empty() || ring.front() == ring.back()) continue;
        const auto first = polygon.parts[i], end = first + static_cast<int32_t>(ring.size());
        // Copied before the insertion, which may move the points that `ring` looks at.
        const Coord begin = ring.front();
        polygon.points.insert(polygon.points.begin() + end, begin);
        if (polygon.hasZ()) {
            const double z = polygon.z[static_cast<size_t>(first)];
            polygon.z.insert(polygon.z.begin() + end, z);
        }
        // Later rings now start one point further on. Two open triangles with parts {0, 3} end up
        // as {0, 4}, with 8 points.
        for (size_t k = i + 1; k < polygon.partCount(); ++k) ++polygon.parts[k];
    }
    return polygon;
}

Shape pointShape(Coord p) { return {.kind = ShapeKind::point, .points = {p}}; }

Shape polygonOf(const Box2& box) {
    Shape shape{.kind = ShapeKind::polygon};
    if (!box.isEmpty()) {
        // The corners run clockwise, the orientation for which signedArea is negative and which
        // isSimple expects of outer rings.
        const Coord ring[] = {{box.xMin, box.yMin},
                              {box.xMin, box.yMax},
                              {box.xMax, box.yMax},
                              {box.xMax, box.yMin},
                              {box.xMin, box.yMin}};
        shape.addPart(ring);
    }
    return shape;
}

// Skips infinite coordinates as well, which Box2::add would accept and which would stretch the box
// without limit.
Box2 extentOf(const Shape& shape) {
    Box2 box;
    for (const Coord p : shape.points)
        if (std::isfinite(p.x) && std::isfinite(p.y)) box.add(p);
    return box;
}

double signedArea(std::span<const Coord> ring) {
    // Sums the cross products of a fan of triangles from the first point. The closing point adds a
    // triangle of no area, so open and closed rings give the same result.
    if (ring.size() < 3) return 0;
    const Coord o = ring[0];  // coordinates relative to a point of the ring, which keeps precision
    double twice = 0;
    for (size_t i = 1; i + 1 < ring.size(); ++i)
        twice += (ring[i].x - o.x) * (ring[i + 1].y - o.y) - (ring[i + 1].x - o.x) * (ring[i].y - o.y);
    return twice / 2;
}

double distanceToSegment(Coord p, Coord a, Coord b) {
    const double dx = b.x - a.x, dy = b.y - a.y, square = dx * dx + dy * dy;
    // Position of the nearest point along the segment, from 0 at a to 1 at b. For p = (5, 4) and a
    // segment from (0, 0) to (2, 0), it is 2.5, clamped to 1, and the distance to (2, 0) is 5. A
    // segment whose ends coincide is treated as the point a.
    const double t = square > 0 ? std::clamp(((p.x - a.x) * dx + (p.y - a.y) * dy) / square, 0.0, 1.0) : 0;
    return distance(p, {a.x + t * dx, a.y + t * dy});
}

std::pair<double, double> heightsOf(const Shape& shape) {
    // Using a height as both x and y lets Box2 find the range and skip heights that are NaN.
    Box2 range;
    for (const double z : shape.z) range.add(Coord{z, z});
    return {range.xMin, range.xMax};
}

namespace {

std::vector<Box2> boxesOf(const Shape& polygon) {
    std::vector<Box2> boxes(polygon.partCount());
    for (size_t i = 0; i < boxes.size(); ++i)
        for (const Coord p : polygon.part(i)) boxes[i].add(p);
    return boxes;
}

// A point well inside a ring. Whether a ring lies inside another is tested there, not at its vertices: where rings
// touch, rounding and projection may move vertices to the wrong side of the edge.
Coord placeWithin(std::span<const Coord> ring, const Box2& box) {
    // Cuts the ring at three heights, takes the middle of the widest stretch inside at each, and
    // returns the one farthest from the edges.
    Coord place;
    double deepest = -1;
    std::vector<double> crossings;
    // Starts with the edge from the last point to the first. For an empty ring, k wraps around,
    // but the loop body doesn't run.
    const auto eachEdge = [&](auto&& use) {
        for (size_t i = 0, k = ring.size() - 1; i < ring.size(); k = i++) use(ring[k], ring[i]);
    };
    for (const double share : {0.5, 0.25, 0.75}) {
        const double y = std::lerp(box.yMin, box.yMax, share);
        crossings.clear();
        eachEdge([&](Coord a, Coord b) {
            if ((a.y > y) != (b.y > y)) crossings.push_back(a.x + (b.x - a.x) * (y - a.y) / (b.y - a.y));
        });
        // Sorted crossings form pairs that enclose the inside. With 0, 2, 5 and 11, the stretches
        // are 0 to 2 and 5 to 11; the second has half 3 and its middle at 8.
        std::ranges::sort(crossings);
        Coord middle = box.centre();  // for rings without an area
        double depth = 0;
        for (size_t i = 1; i < crossings.size(); i += 2)
            if (const double half = (crossings[i] - crossings[i - 1]) / 2; half > depth) {
                depth = half;
                middle = {crossings[i] - half, y};
            }
        eachEdge([&](Coord a, Coord b) {
            // Once the depth is no better than the best so far, this candidate has lost and the
            // remaining distances needn't be measured.
            if (depth > deepest) depth = std::min(depth, distanceToSegment(middle, a, b));
        });
        // `deepest` starts below 0, so that a ring without an area still gets a place, with depth
        // 0.
        if (depth > deepest) {
            deepest = depth;
            place = middle;
        }
    }
    return place;
}

// Finds the rings that contain a given ring. Land cover polygons can have thousands of holes, so edges are indexed by
// layers of y, and each ring only tests the edges in its layer.
class RingsAround {
public:
    explicit RingsAround(const Shape& polygon) : polygon_(polygon), boxes_(boxesOf(polygon)) {
        Box2 extent;
        for (size_t ring = 0; ring < boxes_.size(); ++ring) {
            extent.add(boxes_[ring]);
            places_.push_back(placeWithin(polygon.part(ring), boxes_[ring]));
            areas_.push_back(std::fabs(signedArea(polygon.part(ring))));
        }
        double heights = 0;
        // Includes the jumps between rings, which is good enough for an average. With finite
        // coordinates, this path spans the whole extent, so there can't be more layers than
        // points.
        for (size_t i = 1; i < polygon.points.size(); ++i)
            heights += std::fabs(polygon.points[i].y - polygon.points[i - 1].y);
        // Layers are as high as the average edge, so that an edge is in two layers on average.
        const double layers = extent.height() / heights * static_cast<double>(polygon.points.size());
        // An extent 100 high with 1000 points and a sum of 2000 has an average edge of 2, hence 50
        // layers. A flat polygon gives 0 / 0 and falls back to a single layer.
        const size_t count = layers >= 1 && std::isfinite(layers) ? static_cast<size_t>(layers) : 1;
        bottom_ = extent.yMin;
        perHeight_ = count > 1 ? static_cast<double>(count) / extent.height() : 0;
        firstEdges_.resize(count + 1);
        // A counting sort. Counts go one slot too far, so that the running sum turns them into
        // start indices: 2, 0 and 3 edges become 0, 2, 2, 5.
        eachEdge([&](const Edge&, size_t layer) { ++firstEdges_[layer + 1]; });
        for (size_t i = 1; i <= count; ++i) firstEdges_[i] += firstEdges_[i - 1];
        edges_.resize(firstEdges_.back());
        // Write positions are a copy, since firstEdges_ has to keep the starts. As eachEdge goes
        // ring by ring, the edges within a layer stay sorted by ring, which operator() relies on.
        std::vector<size_t> next = firstEdges_;
        eachEdge([&](const Edge& edge, size_t layer) { edges_[next[layer]++] = edge; });
    }

    std::vector<size_t> operator()(size_t ring) const {
        std::vector<size_t> result;
        const Box2& box = boxes_[ring];
        // The middle half of the box, 2 to 6 for 0 to 8. Requiring the whole box to be held would
        // reject an outer ring when a touching vertex has moved slightly past it.
        const Box2 heart = box.grown(-box.width() / 4, -box.height() / 4);
        const size_t layer = layerOf(places_[ring].y);
        // One layer is enough, because an edge crossing the ray at this height is listed in the
        // layer of that height. The inner loop advances `e` over all edges of one ring, even when
        // that ring isn't asked.
        for (size_t e = firstEdges_[layer]; e < firstEdges_[layer + 1];) {
            const int32_t other = edges_[e].ring;
            const auto outerRing = static_cast<size_t>(other);
            const bool isAsked = outerRing != ring && boxes_[outerRing].holds(heart);
            bool isInside = false;
            for (; e < firstEdges_[layer + 1] && edges_[e].ring == other; ++e)
                isInside ^= isAsked && passesRightOf(places_[ring], polygon_.points[edges_[e].fromPoint],
                                                     polygon_.points[edges_[e].toPoint]);
            if (isInside && !isAround(ring, outerRing)) result.push_back(outerRing);
        }
        return result;
    }

private:
    struct Edge {
        int32_t ring;
        uint32_t fromPoint, toPoint;  // indices of its end points
    };
    // When two rings contain each other's inner point, the larger one is the outer one.
    bool isAround(size_t ring, size_t other) const {
        // The cheap comparison of areas comes first, as ringContains walks through the whole ring.
        return areas_[ring] >= areas_[other] && ringContains(polygon_.part(ring), places_[other]);
    }
    size_t layerOf(double y) const {
        const double layer = (y - bottom_) * perHeight_;
        // The top of the extent would fall into a layer past the last: with 50 layers over 0 to
        // 100, y = 100 gives 50 and is put into 49. Heights below the extent and NaN go to layer
        // 0.
        return layer > 0 ? static_cast<size_t>(std::min(layer, static_cast<double>(firstEdges_.size() - 2))) : 0;
    }
    template<class Function> void eachEdge(Function function) const {
        for (size_t ring = 0; ring < boxes_.size(); ++ring) {
            const auto begin = static_cast<uint32_t>(polygon_.parts[ring]),
                       end = begin + static_cast<uint32_t>(polygon_.part(ring).size());
            for (uint32_t from = begin; from < end; ++from) {
                // For a closed ring, `begin` has the same coordinates as the last point.
                const uint32_t to = from + 1 < end ? from + 1 : begin;
                const double a = polygon_.points[from].y, b = polygon_.points[to].y;
                // An edge is listed in all layers between its ends, so a lookup needn't search the
                // neighbouring ones.
                for (size_t layer = layerOf(std::min(a, b)); layer <= layerOf(std::max(a, b)); ++layer)
                    function(Edge{static_cast<int32_t>(ring), from, to}, layer);
            }
        }
    }

    // Held by reference: the polygon must outlive this object and stay unchanged, as edges refer
    // to its points by index.
    const Shape& polygon_;
    const std::vector<Box2> boxes_;
    std::vector<Coord> places_;  // a point inside each ring
    std::vector<double> areas_;
    double bottom_ = 0, perHeight_ = 0;
    std::vector<size_t> firstEdges_;  // index of each layer's first edge; a layer's edges are sorted by ring
    std::vector<Edge> edges_;
};

}  // namespace

std::vector<std::vector<size_t>> ringsAround(const Shape& polygon) {
    std::vector<std::vector<size_t>> all(polygon.partCount());
    // A single ring can't lie inside another, so the index isn't built.
    if (all.size() < 2) return all;
    const RingsAround around(polygon);
    for (size_t i = 0; i < all.size(); ++i) all[i] = around(i);
    return all;
}

double areaOf(const Shape& shape) {
    if (shape.kind != ShapeKind::polygon) return 0;
    // Nesting decides the sign, not orientation: a square of 100 with a hole of 16 and an island
    // of 1 in the hole gives 100 - 16 + 1 = 85.
    const auto around = ringsAround(shape);
    double area = 0;
    for (size_t i = 0; i < shape.partCount(); ++i)
        area += (around[i].size() % 2 ? -1 : 1) * std::fabs(signedArea(shape.part(i)));
    return area;
}

double lengthOf(const Shape& shape) {
    double length = 0;
    for (size_t i = 0; i < shape.partCount(); ++i) {
        const auto line = shape.part(i);
        for (size_t k = 1; k < line.size(); ++k) length += distance(line[k - 1], line[k]);
    }
    return length;
}

Coord centroidOf(const Shape& shape) {
    if (shape.isEmpty()) return {std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::quiet_NaN()};
    // Coordinates relative to the first point keep precision when they are large compared with the
    // shape.
    const Coord o = shape.points[0];
    double weight = 0, x = 0, y = 0;
    const auto add = [&](double w, double cx, double cy) { weight += w, x += w * cx, y += w * cy; };
    if (shape.kind == ShapeKind::polygon) {
        const auto around = ringsAround(shape);
        for (size_t i = 0; i < shape.partCount(); ++i) {
            const auto ring = shape.part(i);
            // The second factor cancels the ring's own orientation, so that the triangles of an
            // outer ring add up to a positive weight and those of a hole to a negative one.
            const double sign = (around[i].size() % 2 ? -1 : 1) * (signedArea(ring) < 0 ? -1 : 1);
            for (size_t k = 1; k < ring.size(); ++k) {
                const Coord a{ring[k - 1].x - o.x, ring[k - 1].y - o.y}, b{ring[k].x - o.x, ring[k].y - o.y};
                // The weight is twice the area of the triangle between the origin o, a and b; the
                // factor 2 cancels in the final division. Its centre is the mean of three corners,
                // of which o is zero.
                add(sign * (a.x * b.y - b.x * a.y), (a.x + b.x) / 3, (a.y + b.y) / 3);
            }
        }
    }
    if (weight == 0)
        for (size_t i = 0; i < shape.partCount(); ++i) {
            const auto line = shape.part(i);
            for (size_t k = 1; k < line.size(); ++k)
                add(distance(line[k - 1], line[k]), (line[k - 1].x + line[k].x) / 2 - o.x,
                    (line[k - 1].y + line[k].y) / 2 - o.y);
        }
    // Points have no parts, and a line of coinciding points has length 0, so both end up here with
    // equal weights.
    if (weight == 0)
        for (const Coord p : shape.points) add(1, p.x - o.x, p.y - o.y);
    return {o.x + x / weight, o.y + y / weight};
}

bool ringContains(std::span<const Coord> ring, Coord p) {
    bool inside = false;
    // Includes the edge from the last point to the first, so the ring needn't be closed. An empty
    // ring contains nothing.
    for (size_t i = 0, k = ring.size() - 1; i < ring.size(); k = i++) inside ^= passesRightOf(p, ring[k], ring[i]);
    return inside;
}

bool containsPoint(const Shape& polygon, Coord p) {
    bool inside = false;
    // A point in a hole is inside two rings, which cancel out, so the nesting needn't be known.
    for (size_t i = 0; i < polygon.partCount(); ++i) inside ^= ringContains(polygon.part(i), p);
    return inside;
}

Shape densified(const Shape& shape, double maxLength) {
    // Written as a negation so that NaN is refused, too.
    if (!(maxLength > 0)) fail(E_INVALIDARG, "The greatest length of a segment must be above 0.");
    Shape dense{.kind = shape.kind};
    if (shape.partCount() == 0) return shape;
    for (size_t i = 0; i < shape.partCount(); ++i) {
        const auto line = shape.part(i);
        const size_t firstPoint = static_cast<size_t>(shape.parts[i]);
        dense.parts.push_back(static_cast<int32_t>(dense.points.size()));
        for (size_t k = 0; k < line.size(); ++k) {
            const double length = k > 0 ? distance(line[k - 1], line[k]) : 0;
            // A length of 10 with at most 4 per segment gives 3 pieces, and so new points at 1/3
            // and 2/3. Coinciding points give 0 pieces and nothing is inserted.
            const double pieces = std::ceil(length / maxLength);
            // Checked before any point of this segment is added; an infinite length fails here as
            // well.
            if (pieces > 1e8) fail(E_INVALIDARG, "The shape would get too many points.");
            for (double step = 1; step < pieces; ++step) {
                const double t = step / pieces;
                dense.points.push_back(
                    {line[k - 1].x + t * (line[k].x - line[k - 1].x), line[k - 1].y + t * (line[k].y - line[k - 1].y)});
                if (!shape.hasZ()) continue;
                const double z =
                    shape.z[firstPoint + k - 1];  // std::lerp would give the next height instead of not-a-number
                dense.z.push_back(std::isnan(z) ? z : std::lerp(z, shape.z[firstPoint + k], t));
            }
            // Old points are copied rather than interpolated, so they keep their exact
            // coordinates.
            dense.points.push_back(line[k]);
            if (shape.hasZ()) dense.z.push_back(shape.z[firstPoint + k]);
        }
    }
    return dense;
}

// The method of Douglas and Peucker (1973), without recursion, as lines may be long.
std::vector<char> neededPoints(std::span<const Coord> line, double tolerance) {
    std::vector<char> keep(line.size(), 0);
    if (line.empty()) return keep;
    if (std::isnan(line.front().x) || std::isnan(line.back().x))
        return std::vector<char>(line.size(), 1);  // without end points there is no line to measure from
    keep.front() = keep.back() = 1;
    // Ranges still to be examined, given by the indices of two kept points.
    std::vector<std::pair<size_t, size_t>> openRanges{{0, line.size() - 1}};
    while (!openRanges.empty()) {
        const auto [first, last] = openRanges.back();
        openRanges.pop_back();
        size_t farthestPoint = first;
        // Starting at the tolerance means that a point has to exceed it to be chosen; if none
        // does, farthestPoint stays at `first` and the range is done.
        double most = tolerance;
        for (size_t i = first + 1; i < last; ++i)
            if (const double d = distanceToSegment(line[i], line[first], line[last]); d > most) {
                most = d;
                farthestPoint = i;
            }
        if (farthestPoint == first) continue;
        keep[farthestPoint] = 1;
        // Both halves are measured against their own new base line. For (0, 0), (1, 1.4), (2, 3),
        // (3, 0) and a tolerance of 0.5, the third point is kept first; the second is then about
        // 0.06 from the line to it and is dropped.
        openRanges.push_back({first, farthestPoint});
        openRanges.push_back({farthestPoint, last});
    }
    return keep;
}

Shape generalized(const Shape& shape, double tolerance) {
    if (shape.partCount() == 0) return shape;
    Shape result{.kind = shape.kind};
    for (size_t i = 0; i < shape.partCount(); ++i) {
        const auto line = shape.part(i);
        const size_t firstPoint = static_cast<size_t>(shape.parts[i]);
        std::vector<char> keep = neededPoints(line, tolerance);
        // A ring is split into two lines between points far apart, since it has no distance between its end points.
        if (shape.kind == ShapeKind::polygon) {
            const auto far = std::max_element(line.begin(), line.end(), [&](Coord a, Coord b) {
                return distance(a, line[0]) < distance(b, line[0]);
            });
            const size_t middle = static_cast<size_t>(far - line.begin());
            const auto before = neededPoints(line.subspan(0, middle + 1), tolerance),
                       after = neededPoints(line.subspan(middle), tolerance);
            // Together the two halves overwrite all of `keep`. They share the point `middle`,
            // which both keep as an end point.
            std::copy(before.begin(), before.end(), keep.begin());
            std::copy(after.begin(), after.end(), keep.begin() + static_cast<ptrdiff_t>(middle));
            // A closed ring needs three corners and the repeated first point. Skipping it before
            // its start is recorded leaves no empty part behind.
            if (std::accumulate(keep.begin(), keep.end(), 0) < 4) continue;  // the ring is smaller than the tolerance
        }
        result.parts.push_back(static_cast<int32_t>(result.points.size()));
        for (size_t k = 0; k < line.size(); ++k) {
            if (!keep[k]) continue;
            result.points.push_back(line[k]);
            if (shape.hasZ()) result.z.push_back(shape.z[firstPoint + k]);
        }
    }
    return result;
}

}  // namespace vexa
