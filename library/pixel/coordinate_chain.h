// The way of map coordinates from one spatial reference into another: by the best transformation between the datums, or
// by one that the caller has chosen; and into the turn of longitudes that each side has.
#pragma once

#include "platform/geometry/objects.h"

namespace vexa {

class CoordinateChain {
public:
    CoordinateChain() = default;  // moves nothing
    // `set` may be null. Raises E_FAIL when the two can't be brought together.
    CoordinateChain(ISpatialReference* from, ISpatialReference* to, IGeoTransformationOperationSet* set);
    CoordinateChain(const SpatialReference& from, const SpatialReference& to, IGeoTransformationOperationSet* set)
        : CoordinateChain(newReference(from).get(), newReference(to).get(), set) {}

    bool isIdentity() const { return steps_.empty(); }
    // Heights, when given, are moved as well, if both references know what they mean.
    void apply(vexaTransformDirection direction, std::span<Coord> points, double* z = nullptr) const;
    // Bent edges and poles count.
    Box2 apply(vexaTransformDirection direction, const Box2& box) const;

    // The longitudes that come back lie around this one.
    void setMiddleOfSource(double longitude) { from_.left = longitude - 180; }

private:
    struct Side {
        SpatialReference system;
        double left = -180;  // in degrees, of a geographic system
        void wrap(std::span<Coord> points) const;
    };
    struct Step {
        std::optional<Projection> projection;
        DatumTransformation datums;
        vexaTransformDirection direction = TransformForward;
        void apply(vexaTransformDirection way, std::span<Coord> points, double* z) const;
    };
    Side from_, to_;
    std::vector<Step> steps_;
};

}  // namespace vexa
