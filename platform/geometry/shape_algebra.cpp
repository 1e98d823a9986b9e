#include "platform/geometry/shape_algebra.h"

#include "platform/com/error.h"

#include <geos_c.h>

#include <algorithm>
#include <string>

namespace vexa {
namespace {

// One GEOS context a thread, which keeps the text of its last error.
struct Context {
    Context() : handle(GEOS_init_r()) {
        GEOSContext_setErrorMessageHandler_r(handle, [](const char* text, void* self) { static_cast<Context*>(self)->error = text; }, this);
    }
    ~Context() { GEOS_finish_r(handle); }
    GEOSContextHandle_t handle;
    std::string error;
};
Context& context() {
    static thread_local Context here;
    return here;
}

struct Destroy {
    void operator()(GEOSGeometry* geometry) const { GEOSGeom_destroy_r(context().handle, geometry); }
};
using Geometry = std::unique_ptr<GEOSGeometry, Destroy>;

[[noreturn]] void complain() { fail(E_FAIL, "The shapes can't be worked out: " + context().error); }
GEOSGeometry* required(GEOSGeometry* geometry) { return geometry ? geometry : (complain(), nullptr); }
bool answer(char result) {
    if (result == 2) complain();
    return result == 1;
}

GEOSCoordSequence* sequence(std::span<const Coord> coords) {
    static_assert(sizeof(Coord) == 2 * sizeof(double));
    GEOSCoordSequence* made = GEOSCoordSeq_copyFromBuffer_r(context().handle, &coords.data()->x, static_cast<unsigned>(coords.size()), 0, 0);
    if (!made) complain();
    return made;
}

Geometry collect(int type, std::vector<Geometry> parts) {
    std::vector<GEOSGeometry*> plain;
    for (Geometry& part : parts) plain.push_back(part.release());
    return Geometry(required(GEOSGeom_createCollection_r(context().handle, type, plain.data(), static_cast<unsigned>(plain.size()))));
}

// Rings become areas by the even-odd rule, whatever way round they go and however they are ordered.
Geometry areaOfRings(const Shape& shape) {
    GEOSContextHandle_t geos = context().handle;
    Geometry whole;
    for (size_t i = 0; i < shape.partCount(); ++i) {
        const auto ring = shape.part(i);
        if (ring.size() < 4) continue;
        GEOSGeometry* shell = required(GEOSGeom_createLinearRing_r(geos, sequence(ring)));
        Geometry polygon(required(GEOSGeom_createPolygon_r(geos, shell, nullptr, 0)));
        if (!answer(GEOSisValid_r(geos, polygon.get()))) polygon.reset(required(GEOSMakeValid_r(geos, polygon.get())));
        if (whole) polygon.reset(required(GEOSSymDifference_r(geos, whole.get(), polygon.get())));
        whole = std::move(polygon);
    }
    return whole ? std::move(whole) : Geometry(required(GEOSGeom_createEmptyPolygon_r(geos)));
}

Geometry toGeos(const Shape& shape) {
    GEOSContextHandle_t geos = context().handle;
    if (shape.kind == ShapeKind::polygon) return areaOfRings(shape);
    std::vector<Geometry> parts;
    if (shape.kind == ShapeKind::line) {
        for (size_t i = 0; i < shape.partCount(); ++i)
            if (const auto line = shape.part(i); line.size() > 1) parts.emplace_back(required(GEOSGeom_createLineString_r(geos, sequence(line))));
        return collect(GEOS_MULTILINESTRING, std::move(parts));
    }
    for (const Coord p : shape.points) parts.emplace_back(required(GEOSGeom_createPointFromXY_r(geos, p.x, p.y)));
    return collect(GEOS_MULTIPOINT, std::move(parts));
}

std::vector<Coord> coordsOf(const GEOSGeometry* geometry) {
    GEOSContextHandle_t geos = context().handle;
    const GEOSCoordSequence* sequence = GEOSGeom_getCoordSeq_r(geos, geometry);
    unsigned count = 0;
    if (!sequence || !GEOSCoordSeq_getSize_r(geos, sequence, &count)) complain();
    std::vector<Coord> coords(count);
    if (count > 0 && !GEOSCoordSeq_copyToBuffer_r(geos, sequence, &coords.data()->x, 0, 0)) complain();
    return coords;
}

void addRing(Shape& shape, const GEOSGeometry* ring, bool clockwise) {
    std::vector<Coord> coords = coordsOf(ring);
    if ((signedArea(coords) < 0) != clockwise) std::reverse(coords.begin(), coords.end());
    shape.addPart(coords);
}

// Takes out of a result all that is of the wanted kind.
void gather(const GEOSGeometry* geometry, Shape& shape) {
    GEOSContextHandle_t geos = context().handle;
    switch (GEOSGeomTypeId_r(geos, geometry)) {
        case GEOS_POINT:
            if (!answer(GEOSisEmpty_r(geos, geometry)) && (shape.kind == ShapeKind::point || shape.kind == ShapeKind::multipoint))
                shape.points.push_back(coordsOf(geometry)[0]);
            return;
        case GEOS_LINESTRING:
        case GEOS_LINEARRING:
            if (shape.kind == ShapeKind::line) shape.addPart(coordsOf(geometry));
            return;
        case GEOS_POLYGON:
            if (shape.kind != ShapeKind::polygon || answer(GEOSisEmpty_r(geos, geometry))) return;
            addRing(shape, GEOSGetExteriorRing_r(geos, geometry), true);
            for (int i = 0; i < GEOSGetNumInteriorRings_r(geos, geometry); ++i) addRing(shape, GEOSGetInteriorRingN_r(geos, geometry, i), false);
            return;
        default:
            for (int i = 0; i < GEOSGetNumGeometries_r(geos, geometry); ++i) gather(GEOSGetGeometryN_r(geos, geometry, i), shape);
    }
}

Shape fromGeos(const GEOSGeometry* geometry, ShapeKind kind) {
    Shape shape{.kind = kind};
    gather(geometry, shape);
    return shape;
}

ShapeKind lower(ShapeKind a, ShapeKind b) { return std::min(a, b) == ShapeKind::point ? ShapeKind::multipoint : std::min(a, b); }

using Operation = GEOSGeometry* (*)(GEOSContextHandle_t, const GEOSGeometry*, const GEOSGeometry*);
Shape combine(const Shape& a, const Shape& b, Operation operation, ShapeKind kind) {
    const Geometry first = toGeos(a), second = toGeos(b);
    return fromGeos(Geometry(required(operation(context().handle, first.get(), second.get()))).get(), kind);
}

}  // namespace

Shape intersectionOf(const Shape& a, const Shape& b) { return combine(a, b, &GEOSIntersection_r, lower(a.kind, b.kind)); }
Shape unionOf(const Shape& a, const Shape& b) { return combine(a, b, &GEOSUnion_r, std::max(a.kind, b.kind)); }
Shape differenceOf(const Shape& a, const Shape& b) { return combine(a, b, &GEOSDifference_r, a.kind); }
Shape symmetricDifferenceOf(const Shape& a, const Shape& b) { return combine(a, b, &GEOSSymDifference_r, std::max(a.kind, b.kind)); }

Shape unionOf(std::span<const Shape> shapes) {
    if (shapes.empty()) return {};
    std::vector<Geometry> all;
    ShapeKind kind = ShapeKind::none;
    for (const Shape& shape : shapes) {
        all.push_back(toGeos(shape));
        kind = std::max(kind, shape.kind);
    }
    return fromGeos(Geometry(required(GEOSUnaryUnion_r(context().handle, collect(GEOS_GEOMETRYCOLLECTION, std::move(all)).get()))).get(), kind);
}

Shape bufferOf(const Shape& shape, double distance) {
    return fromGeos(Geometry(required(GEOSBuffer_r(context().handle, toGeos(shape).get(), distance, 16))).get(), ShapeKind::polygon);
}

Shape convexHullOf(const Shape& shape) {
    const Geometry hull(required(GEOSConvexHull_r(context().handle, toGeos(shape).get())));
    switch (GEOSGeomTypeId_r(context().handle, hull.get())) {
        case GEOS_POINT: return fromGeos(hull.get(), ShapeKind::point);
        case GEOS_LINESTRING: return fromGeos(hull.get(), ShapeKind::line);
        default: return fromGeos(hull.get(), ShapeKind::polygon);
    }
}

Shape madeSimple(const Shape& shape) {
    return shape.kind == ShapeKind::polygon ? fromGeos(toGeos(shape).get(), ShapeKind::polygon) : shape;
}

bool isSimple(const Shape& shape) {
    GEOSContextHandle_t geos = context().handle;
    if (shape.kind != ShapeKind::polygon) return answer(GEOSisSimple_r(geos, toGeos(shape).get()));
    double area = 0;
    for (size_t i = 0; i < shape.partCount(); ++i) {
        const auto ring = shape.part(i);
        if (ring.size() < 4) return false;
        const Geometry polygon(required(GEOSGeom_createPolygon_r(geos, required(GEOSGeom_createLinearRing_r(geos, sequence(ring))), nullptr, 0)));
        if (!answer(GEOSisValid_r(geos, polygon.get()))) return false;
        area += -signedArea(ring);  // outer rings go clockwise
    }
    return area >= 0 && std::fabs(area - areaOf(madeSimple(shape))) <= 1e-9 * std::fabs(area);
}

bool related(const Shape& a, Relation relation, const Shape& b) {
    using Predicate = char (*)(GEOSContextHandle_t, const GEOSGeometry*, const GEOSGeometry*);
    constexpr Predicate predicates[] = {&GEOSContains_r, &GEOSWithin_r, &GEOSCrosses_r, &GEOSDisjoint_r,
                                        &GEOSEquals_r, &GEOSOverlaps_r, &GEOSTouches_r, &GEOSIntersects_r};
    const Geometry first = toGeos(a), second = toGeos(b);
    return answer(predicates[static_cast<int>(relation)](context().handle, first.get(), second.get()));
}

bool related(const Shape& a, std::string_view matrix, const Shape& b) {
    if (matrix.size() != 9 || matrix.find_first_not_of("TF*012tf") != std::string_view::npos)
        fail(E_INVALIDARG, "A relation is given by nine of the characters T, F, *, 0, 1 and 2.");
    const Geometry first = toGeos(a), second = toGeos(b);
    return answer(GEOSRelatePattern_r(context().handle, first.get(), second.get(), std::string(matrix).c_str()));
}

struct PreparedShape::State {
    Geometry geometry;
    const GEOSPreparedGeometry* prepared = nullptr;
    ~State() { GEOSPreparedGeom_destroy_r(context().handle, prepared); }
};
PreparedShape::PreparedShape(const Shape& shape) : state_(new State{toGeos(shape)}) {
    state_->prepared = GEOSPrepare_r(context().handle, state_->geometry.get());
    if (!state_->prepared) complain();
}
PreparedShape::~PreparedShape() = default;
PreparedShape::PreparedShape(PreparedShape&&) noexcept = default;
bool PreparedShape::intersects(const Shape& other) const {
    return answer(GEOSPreparedIntersects_r(context().handle, state_->prepared, toGeos(other).get()));
}
bool PreparedShape::contains(const Shape& other) const {
    return answer(GEOSPreparedContains_r(context().handle, state_->prepared, toGeos(other).get()));
}

}  // namespace vexa
