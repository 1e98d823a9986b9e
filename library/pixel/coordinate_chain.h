// Transforms map coordinates from one spatial reference into another, by the best datum transformation or by one that
// the caller has chosen. Longitudes are wrapped into the range of each side.
#pragma once

#include "platform/geometry/objects.h"

namespace vexa {

class CoordinateChain {
public:
    CoordinateChain() = default;  // the identity
    // Without a set, the transformations that are chosen for the whole process count. Raises E_FAIL when there is no
    // transformation between the two.
    CoordinateChain(ISpatialReference* from, ISpatialReference* to, IGeoTransformationOperationSet* set);
    CoordinateChain(const SpatialReference& from, const SpatialReference& to, IGeoTransformationOperationSet* set)
        : CoordinateChain(newReference(from).get(), newReference(to).get(), set) {}

    bool isIdentity() const { return steps_.empty(); }
    // Heights, if given, are transformed as well when both references have a vertical system.
    void apply(vexaTransformDirection direction, std::span<Coord> points, double* z = nullptr) const;
    // The bounding box of the transformed area, with its bent edges and the poles inside of it.
    Box2 apply(vexaTransformDirection direction, const Box2& box) const;

    // Longitudes in the source reference are returned within 180 degrees of this one.
    void setMiddleOfSource(double longitude) { source_.left = longitude - 180; }

private:
    struct Side {
        SpatialReference system;
        double left = -180;  // the smallest longitude, in degrees; for geographic systems
        void wrap(std::span<Coord> points) const;
    };
    struct Step {
        std::optional<Projection> projection;
        DatumTransformation datums;
        vexaTransformDirection direction = TransformForward;
        void apply(vexaTransformDirection wanted, std::span<Coord> points, double* z) const;
    };
    Side source_, target_;
    std::vector<Step> steps_;
};

}  // namespace vexa
