// A chosen transformation between two datums or vertical systems. Projection (projection.h) chooses the best one for
// each point automatically; this class is for callers who choose themselves, or need the same one for a whole area.
#pragma once

#include "platform/geometry/projection.h"

namespace vexa {

class DatumTransformation {
public:
    DatumTransformation() = default;  // leaves points unchanged
    // The most accurate transformation whose grids are installed; ballpark operations, which ignore the datum
    // difference, don't count. `area` in degrees is where it must be valid. Without an area, it is the best one at each
    // place, as no single one is good in all countries of a datum. Raises E_FAIL when there is none.
    static DatumTransformation findBest(const SpatialReference& from, const SpatialReference& to,
                                        const Box2& area = {});
    static DatumTransformation fromCode(int code);  // the code of an EPSG operation; raises E_INVALIDARG

    // Concatenates two transformations. `next` must begin at the system where this one ends.
    DatumTransformation followedBy(const DatumTransformation& next, vexaTransformDirection direction,
                                   std::string name) const;
    DatumTransformation inverse() const;

    const std::string& name() const { return name_; }
    const SpatialReference& source() const { return source_; }
    const SpatialReference& target() const { return target_; }
    // The stored form: PROJ pipelines in the order x, y, z, or pairs of references, between which each place gets its
    // best transformation. A minus in front of a step means that it is applied in reverse.
    const std::vector<std::string>& steps() const { return steps_; }
    DatumTransformation(std::string name, SpatialReference from, SpatialReference to, std::vector<std::string> steps);

    // Works like Projection::apply; z may be null.
    void apply(std::span<Coord> points, double* z = nullptr, vexaTransformDirection direction = TransformForward) const;

private:
    std::string name_;
    SpatialReference source_, target_;
    std::vector<std::string> steps_;
};

// Projects a shape with the given datum transformation.
Shape projected(const Shape& shape, const SpatialReference& from, const DatumTransformation& datums,
                vexaTransformDirection direction, const SpatialReference& to);

}  // namespace vexa
