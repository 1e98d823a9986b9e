// Shapes as flat lists of coordinates, for measuring, clipping and projecting. They are plain values without objects or
// references. Overlays, spatial relations and buffers are in shape_algebra.h.
//
// A shape has points alone, or parts whose first indices are in `parts`: lines, or rings of a polygon. The first point
// of a ring is repeated at its end. Inner rings are holes, whatever their orientation.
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
    Box2 intersection(const Box2& other) const;  // empty when the boxes don't overlap
    Box2 grown(double dx, double dy) const;      // empty when it shrinks to nothing
};

enum class ShapeKind : int32_t { none = 0, point = 1, multipoint = 2, line = 3, polygon = 4 };

struct Shape {
    ShapeKind kind = ShapeKind::none;
    std::vector<Coord> points;
    std::vector<double> z;       // empty, or one height for each point
    std::vector<int32_t> parts;  // for lines and polygons: the index of each part's first point

    bool isEmpty() const { return points.empty(); }
    bool hasZ() const { return !z.empty(); }
    size_t partCount() const { return parts.size(); }
    std::span<const Coord> part(size_t i) const {
        const size_t first = static_cast<size_t>(parts[i]),
                     last = i + 1 < parts.size() ? static_cast<size_t>(parts[i + 1]) : points.size();
        return {points.data() + first, last - first};
    }
    void addPart(std::span<const Coord> coords);  // closes rings that aren't closed

    bool operator==(const Shape&) const = default;
};

Shape pointShape(Coord p);
Shape closed(Shape polygon);  // closes every ring
Shape polygonOf(const Box2& box);

Box2 extentOf(const Shape& shape);
// The lowest and the highest z; not-a-number when there are no heights.
std::pair<double, double> heightsOf(const Shape& shape);
// For each ring, the rings that contain it. A ring inside an odd number of others is a hole.
std::vector<std::vector<size_t>> ringsAround(const Shape& polygon);
double areaOf(const Shape& shape);                        // without the holes; 0 for points and lines
double lengthOf(const Shape& shape);                      // of lines, or of a polygon's rings
Coord centroidOf(const Shape& shape);                     // of the area, else of the lines, else of the points
double signedArea(std::span<const Coord> ring);           // positive for counterclockwise rings
bool ringContains(std::span<const Coord> ring, Coord p);  // inside, by the even-odd rule
bool containsPoint(const Shape& polygon, Coord p);

double distanceToSegment(Coord p, Coord a, Coord b);
// Adds points so that no segment is longer than `maxLength`.
Shape densified(const Shape& shape, double maxLength);
// The points that a line needs to stay within `tolerance` of all others (Douglas and Peucker 1973); 1 for those to
// keep.
std::vector<char> neededPoints(std::span<const Coord> line, double tolerance);
// Removes points by the same method: all old points lie within `tolerance` of the new shape.
Shape generalized(const Shape& shape, double tolerance);

}  // namespace vexa
