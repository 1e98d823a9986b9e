#include "xform/through.h"

#include <vexa/xforms.h>

#include "platform/com/activation.h"
#include "platform/geometry/shape_algebra.h"
#include "xform/control_points.h"

namespace vexa {
namespace {

constexpr int32_t edgeSteps = 512;

bool isPlace(Coord p) { return std::isfinite(p.x) && std::isfinite(p.y); }

// A lattice over the box whose outer lines lie exactly on its edges.
std::vector<Coord> lattice(const Box2& box, int32_t steps) {
    std::vector<Coord> points;
    const auto at = [steps](double from, double to, int32_t i) {
        return i == steps ? to : from + (to - from) * i / steps;
    };
    for (int32_t row = 0; row <= steps; ++row)
        for (int32_t column = 0; column <= steps; ++column)
            points.push_back({at(box.xMin, box.xMax, column), at(box.yMin, box.yMax, row)});
    return points;
}

}  // namespace

void moveThrough(IGeodataXform& xform, vexaTransformDirection direction, std::span<Coord> points) {
    if (!points.empty())
        check(xform.Transform(direction, static_cast<int32_t>(points.size()),
                              reinterpret_cast<WKSPoint*>(points.data())));
}

void moveThrough(IGeodataXform& xform, vexaTransformDirection direction, std::span<WKSPointZ> points) {
    if (points.empty()) return;
    if (const auto high = queryAs<IGeodataXform2>(&xform)) {
        check(high->Transform3D(direction, static_cast<int32_t>(points.size()), points.data()));
        return;
    }
    std::vector<Coord> flat;
    for (const WKSPointZ& p : points) flat.push_back({p.x, p.y});
    moveThrough(xform, direction, flat);
    for (size_t i = 0; i < flat.size(); ++i) {
        points[i].x = flat[i].x;
        points[i].y = flat[i].y;
    }
}

Box2 boxThrough(IGeodataXform& xform, vexaTransformDirection direction, const Box2& box, bool keepsLines) {
    if (box.isEmpty()) return box;
    std::vector<Coord> points = lattice(box, keepsLines ? 1 : 16);
    if (!keepsLines)
        for (int32_t i = 0; i < edgeSteps; ++i) {
            const double x = box.xMin + box.width() * i / edgeSteps, y = box.yMin + box.height() * i / edgeSteps;
            points.insert(points.end(), {{x, box.yMin}, {x, box.yMax}, {box.xMin, y}, {box.xMax, y}});
        }
    moveThrough(xform, direction, points);
    Box2 result;
    for (const Coord p : points)
        if (isPlace(p)) result.add(p);
    if (result.isEmpty()) fail(E_FAIL, "The transform is good nowhere in this area.");
    return result;
}

CellSize cellSizeThrough(IGeodataXform& xform, vexaTransformDirection direction, CellSize cell, const Box2& area,
                         bool onLevelGround) {
    std::vector<Coord> places{{0, 0}};
    if (!area.isEmpty()) {
        places = {area.centre()};
        for (const Coord p : lattice(area, 4)) places.push_back(p);  // used if the middle has no valid cell size
    } else if (direction != TransformForward) {
        moveThrough(xform, TransformForward, places);
    }
    std::vector<Coord> points;
    for (const Coord p : places) {
        points.push_back(p);
        points.push_back({p.x + cell.width, p.y});
        points.push_back({p.x, p.y + cell.height});
    }
    if (onLevelGround) {
        std::vector<WKSPointZ> grounds, level;
        for (const Coord p : places) grounds.push_back({p.x, p.y, noHeight});
        moveThrough(xform, direction, grounds);
        for (size_t i = 0; i < points.size(); ++i) level.push_back({points[i].x, points[i].y, grounds[i / 3].z});
        moveThrough(xform, direction, level);
        for (size_t i = 0; i < points.size(); ++i) points[i] = {level[i].x, level[i].y};
    } else {
        moveThrough(xform, direction, points);
    }
    for (size_t i = 0; i < points.size(); i += 3) {
        const Coord p = points[i], right = points[i + 1], up = points[i + 2];
        const CellSize size{std::hypot(right.x - p.x, up.x - p.x), std::hypot(right.y - p.y, up.y - p.y)};
        if (std::isfinite(size.width) && std::isfinite(size.height)) return size;
    }
    fail(E_FAIL, "The transform is good nowhere in this area.");
}

void shapeThrough(IGeodataXform& xform, vexaTransformDirection direction, IPointCollection* points) {
    const auto shape = queryAs<ITransform2D>(points);
    const auto mover = queryAs<ITransformation>(&xform);
    if (shape && mover) {  // keeps the parts of lines and polygons
        check(shape->Transform(direction, mover.get()));
    } else {
        std::vector<Coord> all = pointsOf(points);
        moveThrough(xform, direction, all);
        check(points->SetPoints(static_cast<int32_t>(all.size()), reinterpret_cast<const WKSPoint*>(all.data())));
    }
    setReference(points, referenceBehind(xform, direction).get());
}

void shapeThrough3D(IGeodataXform& xform, vexaTransformDirection direction, IPointCollection* points) {
    std::vector<WKSPointZ> all = highPointsOf(points);
    moveThrough(xform, direction, all);
    check(queryAs<IPointCollectionZ>(points)->SetPoints(static_cast<int32_t>(all.size()), all.data()));
    setReference(points, referenceBehind(xform, direction).get());
}

Ref<IGeometry> footprintThrough(IGeodataXform& xform, vexaTransformDirection direction, IGeometry* area,
                                int32_t density) {
    const Shape outline = shapeOf(area);
    if (outline.kind != ShapeKind::polygon) fail(E_INVALIDARG, "The shape has no area, and so no footprint.");
    Shape dense = densified(outline, lengthOf(outline) / std::max(20, density));
    moveThrough(xform, direction, dense.points);
    Shape result{.kind = ShapeKind::polygon};
    for (size_t i = 0; i < dense.partCount(); ++i) {
        std::vector<Coord> ring;
        for (const Coord p : dense.part(i))
            if (isPlace(p)) ring.push_back(p);
        if (ring.size() > 3) result.addPart(ring);
    }
    result = madeSimple(result);
    if (result.isEmpty()) fail(E_FAIL, "The area has no footprint: the transform is good nowhere in it.");
    return newGeometry(result, referenceBehind(xform, direction).get());
}

Ref<ISpatialReference> referenceBehind(IGeodataXform& xform, vexaTransformDirection direction) {
    Ref<ISpatialReference> reference;
    if (direction == TransformForward) check(xform.get_SpatialReference(reference.out()));
    return reference;
}

void setReference(IUnknown* geometry, ISpatialReference* reference) {
    if (const auto placed = queryAs<IGeometry>(geometry)) check(placed->putref_SpatialReference(reference));
}

Ref<IGeodataXform> innerXform(IGeodataXform* xform, const Guid& id) {
    int32_t count = 0;
    if (const auto chain = queryAs<ICompositeXform>(xform)) {
        check(chain->get_Count(&count));
        for (int32_t i = count; i-- > 0;) {
            Ref<IGeodataXform> member;
            check(chain->get_Xform(i, member.out()));
            if (const auto found = innerXform(member.get(), id)) return found;
        }
        return nullptr;
    }
    if (const auto approximation = queryAs<IApproximationXform>(xform)) {
        Ref<IGeodataXform> inner;
        check(approximation->get_GeodataXform(inner.out()));
        return innerXform(inner.get(), id);
    }
    Ref<IUnknown> answer;
    return xform && xform->QueryInterface(id, reinterpret_cast<void**>(answer.out())) == S_OK ? Ref(xform) : nullptr;
}

}  // namespace vexa
