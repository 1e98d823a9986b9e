// One way from a datum to another, or from one count of heights to another. Projection (projection.h) takes the best
// one for each point by itself; this is for those who choose, or who keep to one choice over a whole area.
#pragma once

#include "platform/geometry/projection.h"

namespace vexa {

class DatumTransformation {
public:
    DatumTransformation() = default;  // moves nothing
    // The most exact one whose grids are installed; a guess that passes over the difference of two datums doesn't
    // count. `area` is where it has to serve, in degrees; empty means everywhere. Raises E_FAIL when there is none.
    static DatumTransformation best(const SpatialReference& from, const SpatialReference& to, const Box2& area = {});
    static DatumTransformation fromCode(int code);  // of an operation in the EPSG registry; raises E_INVALIDARG

    // One after the other; each begins where the last one ended.
    DatumTransformation followedBy(const DatumTransformation& next, vexaTransformDirection direction,
                                   std::string name) const;
    DatumTransformation inverse() const;

    const std::string& name() const { return name_; }
    const SpatialReference& from() const { return from_; }
    const SpatialReference& to() const { return to_; }
    // What is stored of it: PROJ pipelines from x, y, z to x, y, z, a minus in front of those that go backwards.
    const std::vector<std::string>& steps() const { return steps_; }
    DatumTransformation(std::string name, SpatialReference from, SpatialReference to, std::vector<std::string> steps);

    // As Projection's; z may be null.
    void apply(std::span<Coord> points, double* z = nullptr, vexaTransformDirection direction = TransformForward) const;

private:
    std::string name_;
    SpatialReference from_, to_;
    std::vector<std::string> steps_;
};

// A shape in another reference, by this way between the datums.
Shape projected(const Shape& shape, const SpatialReference& from, const DatumTransformation& datums,
                vexaTransformDirection direction, const SpatialReference& to);

}  // namespace vexa
