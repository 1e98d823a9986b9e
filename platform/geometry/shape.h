// Shapes as flat lists of coordinates: what every part of the system measures, cuts and projects. Plain values; nothing
// here knows of objects or references. The hard questions (overlaps, relations, buffers) are in shape_algebra.h.
//
// A shape is points, or parts that begin at the places in `parts`: lines, or rings of a polygon. A ring ends where it
// begins (its first point is repeated); inner rings are holes, whatever way round they go.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <span>
#include <vector>

namespace vexa {

struct Coord {
    double x = 0, y = 0;
    bool operator==(const Coord&) const = default;
};

struct Box2 {
    double xMin = std::numeric_limits<double>::quiet_NaN(), yMin = xMin, xMax = xMin, yMax = xMin;  // NaN: empty
    bool operator==(const Box2& other) const {
        return (isEmpty() && other.isEmpty()) ||
               (xMin == other.xMin && yMin == other.yMin && xMax == other.xMax && yMax == other.yMax);
    }

    bool isEmpty() const { return std::isnan(xMin); }
    double width() const { return isEmpty() ? 0 : xMax - xMin; }
    double height() const { return isEmpty() ? 0 : yMax - yMin; }
    Coord centre() const { return {(xMin + xMax) / 2, (yMin + yMax) / 2}; }
    bool contains(Coord p) const { return p.x >= xMin && p.x <= xMax && p.y >= yMin && p.y <= yMax; }
    bool holds(const Box2& o) const { return o.xMin >= xMin && o.xMax <= xMax && o.yMin >= yMin && o.yMax <= yMax; }
    bool touches(const Box2& o) const { return xMin <= o.xMax && o.xMin <= xMax && yMin <= o.yMax && o.yMin <= yMax; }
    void add(Coord p);
    void add(const Box2& other);
    Box2 common(const Box2& other) const;    // empty when they lie apart
    Box2 grown(double dx, double dy) const;  // empty when it shrinks to nothing
};

enum class ShapeKind : int32_t { none = 0, point = 1, multipoint = 2, line = 3, polygon = 4 };

struct Shape {
    ShapeKind kind = ShapeKind::none;
    std::vector<Coord> points;
    std::vector<double> z;       // empty, or a height for each point
    std::vector<int32_t> parts;  // of lines and polygons: where each begins

    bool isEmpty() const { return points.empty(); }
    bool hasZ() const { return !z.empty(); }
    size_t partCount() const { return parts.size(); }
    std::span<const Coord> part(size_t i) const {
        const size_t first = static_cast<size_t>(parts[i]),
                     last = i + 1 < parts.size() ? static_cast<size_t>(parts[i + 1]) : points.size();
        return {points.data() + first, last - first};
    }
    void addPart(std::span<const Coord> coords);  // a ring is closed if it isn't

    bool operator==(const Shape&) const = default;
};

Shape pointShape(Coord p);
Shape closed(Shape polygon);  // every ring ends where it begins
Shape polygonOf(const Box2& box);

Box2 extentOf(const Shape& shape);
std::pair<double, double> heightsOf(
    const Shape& shape);  // the lowest and the highest; not-a-number when there are none
std::vector<std::vector<size_t>> ringsAround(
    const Shape& polygon);                                // each ring: an odd number around it makes it a hole
double areaOf(const Shape& shape);                        // holes taken away; 0 for what has no area
double lengthOf(const Shape& shape);                      // of lines, or of the outline
Coord centroidOf(const Shape& shape);                     // of the area, else of the lines, else of the points
double signedArea(std::span<const Coord> ring);           // above 0 when it goes round against the clock
bool ringContains(std::span<const Coord> ring, Coord p);  // inside, by the even-odd rule
bool containsPoint(const Shape& polygon, Coord p);

double distanceToSegment(Coord p, Coord a, Coord b);
// No segment is longer than `most`.
Shape densified(const Shape& shape, double most);
// Which points of a line are needed so that none of the others lies farther than `tolerance` from it.
std::vector<char> neededPoints(std::span<const Coord> line, double tolerance);
// Fewer points, none of the old ones farther than `tolerance` from the new shape.
Shape generalized(const Shape& shape, double tolerance);

}  // namespace vexa
