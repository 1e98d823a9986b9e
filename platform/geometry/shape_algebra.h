// What two shapes have to do with each other, and what comes of putting them together or cutting them. GEOS does the
// hard part; shapes that cross themselves are put right first, and points that aren't finite are left out.
#pragma once

#include "platform/geometry/shape.h"

#include <memory>
#include <string_view>

namespace vexa {

Shape intersectionOf(const Shape& a, const Shape& b);  // of the lower dimension of the two
Shape unionOf(const Shape& a, const Shape& b);
Shape unionOf(std::span<const Shape> shapes);
Shape differenceOf(const Shape& a, const Shape& b);
Shape symmetricDifferenceOf(const Shape& a, const Shape& b);
Shape bufferOf(const Shape& shape, double distance);
Shape convexHullOf(const Shape& shape);
Shape madeSimple(const Shape& shape);  // no ring crosses itself or another; outer rings clockwise, holes against it
bool isSimple(const Shape& shape);

enum class Relation { contains, within, crosses, disjoint, equals, overlaps, touches, intersects };
bool related(const Shape& a, Relation relation, const Shape& b);
// By the nine characters of an intersection matrix, "T*F**FFF*" or "RELATE(G1, G2, 'T*F**FFF*')"; anything else is
// refused.
bool related(const Shape& a, std::string_view matrix, const Shape& b);

// One shape that is tested against many.
class PreparedShape {
public:
    explicit PreparedShape(const Shape& shape);
    ~PreparedShape();
    PreparedShape(PreparedShape&&) noexcept;
    bool intersects(const Shape& other) const;
    bool contains(const Shape& other) const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace vexa
