// Spatial relations and overlays (union, intersection and so on) of two shapes, computed by GEOS. Self-intersecting
// polygons are repaired first, and points with infinite or not-a-number coordinates are ignored.
#pragma once

#include "platform/geometry/shape.h"

#include <memory>
#include <string_view>

namespace vexa {

Shape intersectionOf(const Shape& a, const Shape& b);  // its kind is the one of lower dimension
Shape unionOf(const Shape& a, const Shape& b);
Shape unionOf(std::span<const Shape> shapes);
Shape differenceOf(const Shape& a, const Shape& b);
Shape symmetricDifferenceOf(const Shape& a, const Shape& b);
Shape bufferOf(const Shape& shape, double distance);
Shape convexHullOf(const Shape& shape);
// The same shape without self-intersections and overlapping rings; outer rings are clockwise, holes counterclockwise.
Shape madeSimple(const Shape& shape);
bool isSimple(const Shape& shape);

enum class Relation { contains, within, crosses, disjoint, equals, overlaps, touches, intersects };
bool isRelated(const Shape& a, Relation relation, const Shape& b);
// Tests a DE-9IM pattern: nine characters such as "T*F**FFF*", or "RELATE(G1, G2, 'T*F**FFF*')". Other texts raise
// E_INVALIDARG.
bool isRelated(const Shape& a, std::string_view matrix, const Shape& b);

// A shape that is prepared for tests against many others.
class PreparedShape {
public:
    explicit PreparedShape(const Shape& shape);
    ~PreparedShape();
    PreparedShape(PreparedShape&&) noexcept;
    bool isRelated(Relation relation, const Shape& other) const;  // not for `equals`

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace vexa
