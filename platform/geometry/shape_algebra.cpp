#include "platform/geometry/shape_algebra.h"

#include "platform/com/error.h"
#include "platform/com/thread_value.h"

#include <geos_c.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <random>
#include <string>
#include <utility>

namespace vexa {
namespace {

// The GEOS context of a thread, which stores the text of its last error.
struct Context {
    Context() : handle(GEOS_init_r()) {
        GEOSContext_setErrorMessageHandler_r(
            handle, [](const char* text, void* self) { static_cast<Context*>(self)->error = text; }, this);
    }
    ~Context() { GEOS_finish_r(handle); }
    GEOSContextHandle_t handle;
    std::string error;
};
Context& context() {
    static thread_local ThreadValue<Context> here;
    return *here;
}

struct Destroy {
    void operator()(GEOSGeometry* geometry) const { GEOSGeom_destroy_r(context().handle, geometry); }
};
using Geometry = std::unique_ptr<GEOSGeometry, Destroy>;

[[noreturn]] void complain() { fail(E_FAIL, "The shapes can't be worked out: " + context().error); }
GEOSGeometry* require(GEOSGeometry* geometry) { return geometry ? geometry : (complain(), nullptr); }
bool answer(char result) {
    if (result == 2) complain();
    return result == 1;
}

// The coordinates of part `i`, with heights if there are any.
GEOSCoordSequence* sequence(const Shape& shape, size_t i) {
    static_assert(sizeof(Coord) == 2 * sizeof(double));
    const std::span<const Coord> coords = shape.part(i);
    GEOSContextHandle_t geos = context().handle;
    const auto count = static_cast<unsigned>(coords.size());
    GEOSCoordSequence* coordSequence = nullptr;
    if (shape.hasZ()) {
        std::vector<double> triples;
        const double* z = shape.z.data() + shape.parts[i];
        for (const Coord p : coords) triples.insert(triples.end(), {p.x, p.y, *z++});
        coordSequence = GEOSCoordSeq_copyFromBuffer_r(geos, triples.data(), count, 1, 0);
    } else {
        coordSequence = GEOSCoordSeq_copyFromBuffer_r(geos, &coords.data()->x, count, 0, 0);
    }
    if (!coordSequence) complain();
    return coordSequence;
}

Geometry collect(int type, std::vector<Geometry> parts) {
    std::vector<GEOSGeometry*> plain;
    for (Geometry& part : parts) plain.push_back(part.release());
    return Geometry(require(
        GEOSGeom_createCollection_r(context().handle, type, plain.data(), static_cast<unsigned>(plain.size()))));
}

// Estimates how often edges cross each other from a random sample of pairs. It only has to distinguish thousands from
// billions.
double crossingsIn(const Shape& shape) {
    constexpr int pairs = 20000;
    std::vector<const Coord*> ends;  // end points of edges; the start point precedes each in memory
    for (size_t i = 0; i < shape.partCount(); ++i)
        for (size_t k = 1; k < shape.part(i).size(); ++k) ends.push_back(&shape.part(i)[k]);
    const auto isLeft = [](const Coord* edge, Coord p) {
        return (edge->x - edge[-1].x) * (p.y - edge->y) > (edge->y - edge[-1].y) * (p.x - edge->x);
    };
    const auto separates = [&](const Coord* edge, const Coord* other) {
        return isLeft(edge, other[-1]) != isLeft(edge, *other);
    };
    std::minstd_rand random;
    int crossingCount = 0;
    for (int i = 0; i < pairs; ++i) {
        const Coord *one = ends[random() % ends.size()], *other = ends[random() % ends.size()];
        crossingCount += separates(one, other) && separates(other, one);
    }
    const auto count = static_cast<double>(ends.size());
    return crossingCount < 10 ? 0 : count * count / 2 * crossingCount / pairs;  // fewer hits are too uncertain
}

// Repairs a self-intersecting polygon: divides the plane by all rings and keeps the faces that are inside by the
// even-odd rule. GEOS's own repair gives the same result, but works ring by ring and may take hours for a ring that
// crosses itself a thousand times.
Geometry facesInside(const Shape& shape) {
    constexpr double most = 3e6;  // crossings, which take about 4 GB of memory
    if (crossingsIn(shape) > most)
        fail(E_FAIL, "A shape crosses itself millions of times, which is too often to put it right.");
    GEOSContextHandle_t geos = context().handle;
    std::vector<Geometry> rings;
    for (size_t i = 0; i < shape.partCount(); ++i)
        if (shape.part(i).size() > 3)
            rings.emplace_back(require(GEOSGeom_createLineString_r(geos, sequence(shape, i))));
    const Geometry lines(require(GEOSUnaryUnion_r(geos, collect(GEOS_MULTILINESTRING, std::move(rings)).get())));
    const GEOSGeometry* const all[] = {lines.get()};
    const Geometry faces(require(GEOSPolygonize_r(geos, all, 1)));
    std::vector<Geometry> innerFaces;
    for (int i = 0; i < GEOSGetNumGeometries_r(geos, faces.get()); ++i) {
        const GEOSGeometry* face = GEOSGetGeometryN_r(geos, faces.get(), i);
        const Geometry point(require(GEOSPointOnSurface_r(geos, face)));
        Coord at;
        if (!GEOSGeomGetX_r(geos, point.get(), &at.x) || !GEOSGeomGetY_r(geos, point.get(), &at.y)) complain();
        if (containsPoint(shape, at)) innerFaces.emplace_back(require(GEOSGeom_clone_r(geos, face)));
    }
    Geometry area = collect(GEOS_MULTIPOLYGON, std::move(innerFaces));
    // Faces on both sides of coinciding edges are inside, and have to be merged.
    return answer(GEOSisValid_r(geos, area.get())) ? std::move(area)
                                                   : Geometry(require(GEOSUnaryUnion_r(geos, area.get())));
}

// Repairs a polygon and caches the last result, as a repair may take seconds, and callers that work tile by tile ask
// for the same shape again and again.
Geometry repaired(const Shape& shape) {
    struct Last {
        Last() { context(); }  // creates the context first, so that it is destroyed after this object
        Shape shape;
        Geometry geometry;
    };
    static thread_local ThreadValue<Last> lastRepair;
    if (!lastRepair->geometry || lastRepair->shape != shape) {
        lastRepair->geometry.reset();
        lastRepair->shape = shape;
        lastRepair->geometry = facesInside(shape);
    }
    return Geometry(require(GEOSGeom_clone_r(context().handle, lastRepair->geometry.get())));
}

// Builds polygons from rings by the even-odd rule, whatever their order and orientation. It first assumes the usual
// layout, in which holes follow their outer ring and have the opposite orientation. If this gives an invalid polygon,
// the shape is repaired.
Geometry areaOfRings(const Shape& shape) {
    GEOSContextHandle_t geos = context().handle;
    std::vector<Geometry> polygons;
    std::vector<GEOSGeometry*> rings;  // the outer ring and the holes of the next polygon
    const auto close = [&] {
        if (!rings.empty())
            polygons.emplace_back(require(
                GEOSGeom_createPolygon_r(geos, rings[0], rings.data() + 1, static_cast<unsigned>(rings.size() - 1))));
        rings.clear();
    };
    bool isClockwise = false;  // orientation of the first ring, and so of all outer rings
    for (size_t i = 0; i < shape.partCount(); ++i) {
        if (shape.part(i).size() < 4) continue;
        const bool isRingClockwise = signedArea(shape.part(i)) < 0;
        if (polygons.empty() && rings.empty()) isClockwise = isRingClockwise;
        if (isRingClockwise == isClockwise) close();
        rings.push_back(require(GEOSGeom_createLinearRing_r(geos, sequence(shape, i))));
    }
    close();
    if (polygons.empty()) return Geometry(require(GEOSGeom_createEmptyPolygon_r(geos)));
    Geometry area = polygons.size() == 1 ? std::move(polygons[0]) : collect(GEOS_MULTIPOLYGON, std::move(polygons));
    return answer(GEOSisValid_r(geos, area.get())) ? std::move(area) : repaired(shape);
}

bool isFinite(Coord p) { return std::isfinite(p.x) && std::isfinite(p.y); }

// The shape without points whose coordinates are infinite or not-a-number.
Shape finitePart(const Shape& shape) {
    Shape result{.kind = shape.kind};
    const auto keep = [&](size_t i) {
        result.points.push_back(shape.points[i]);
        if (shape.hasZ()) result.z.push_back(shape.z[i]);
    };
    for (size_t i = 0, part = 0, ringStart = 0; i < shape.points.size(); ++i) {
        if (part < shape.partCount() && static_cast<size_t>(shape.parts[part]) == i)
            result.parts.push_back(static_cast<int32_t>(ringStart = result.points.size())), ++part;
        if (isFinite(shape.points[i])) keep(i);
        const bool isEnd = i + 1 == shape.points.size() ||
                           (part < shape.partCount() && static_cast<size_t>(shape.parts[part]) == i + 1);
        if (shape.kind != ShapeKind::polygon || !isEnd || result.points.size() == ringStart) continue;
        if (result.points.back() == result.points[ringStart]) continue;
        result.points.push_back(
            result.points[ringStart]);  // closes the ring again if its first or last point was removed
        if (shape.hasZ()) result.z.push_back(result.z[ringStart]);
    }
    return result;
}

// The extent of a point, or of a line along an axis, is a polygon without area. GEOS would take it for nothing.
Shape pointOrLine(const Box2& flat) {
    const Coord ends[] = {{flat.xMin, flat.yMin}, {flat.xMax, flat.yMax}};
    if (ends[0] == ends[1]) return {.kind = ShapeKind::point, .points = {ends[0]}};
    Shape line{.kind = ShapeKind::line};
    line.addPart(ends);
    return line;
}

Geometry toGeos(const Shape& shape) {
    if (!std::all_of(shape.points.begin(), shape.points.end(), isFinite)) return toGeos(finitePart(shape));
    GEOSContextHandle_t geos = context().handle;
    if (shape.kind == ShapeKind::polygon) {
        const Box2 extent = extentOf(shape);
        const bool isFlat = !extent.isEmpty() && (extent.width() == 0 || extent.height() == 0);
        return isFlat ? toGeos(pointOrLine(extent)) : areaOfRings(shape);
    }
    std::vector<Geometry> parts;
    if (shape.kind == ShapeKind::line) {
        for (size_t i = 0; i < shape.partCount(); ++i)
            if (const auto line = shape.part(i); line.size() > 1)
                parts.emplace_back(require(GEOSGeom_createLineString_r(geos, sequence(shape, i))));
        return collect(GEOS_MULTILINESTRING, std::move(parts));
    }
    for (size_t i = 0; i < shape.points.size(); ++i) {
        const double xyz[] = {shape.points[i].x, shape.points[i].y, shape.hasZ() ? shape.z[i] : 0};
        parts.emplace_back(
            require(GEOSGeom_createPoint_r(geos, GEOSCoordSeq_copyFromBuffer_r(geos, xyz, 1, shape.hasZ(), 0))));
    }
    return collect(GEOS_MULTIPOINT, std::move(parts));
}

// Appends the points of a line, a ring or a single point, in reverse order if `isReversed`.
void addPoints(Shape& shape, const GEOSGeometry* geometry, bool isReversed = false) {
    GEOSContextHandle_t geos = context().handle;
    const GEOSCoordSequence* sequence = GEOSGeom_getCoordSeq_r(geos, geometry);
    unsigned count = 0;
    if (!sequence || !GEOSCoordSeq_getSize_r(geos, sequence, &count)) complain();
    const bool hasZ = GEOSHasZ_r(geos, geometry) == 1;
    const unsigned width = hasZ ? 3 : 2;
    std::vector<double> numbers(size_t{count} * width);
    if (count > 0 && !GEOSCoordSeq_copyToBuffer_r(geos, sequence, numbers.data(), hasZ, 0)) complain();
    if (hasZ) shape.z.resize(shape.points.size(), std::numeric_limits<double>::quiet_NaN());
    for (unsigned i = 0; i < count; ++i) {
        const double* p = &numbers[size_t{isReversed ? count - 1 - i : i} * width];
        shape.points.push_back({p[0], p[1]});
        if (hasZ) shape.z.push_back(p[2]);
    }
    if (shape.hasZ()) shape.z.resize(shape.points.size(), std::numeric_limits<double>::quiet_NaN());
}

void addPart(Shape& shape, const GEOSGeometry* line) {
    shape.parts.push_back(static_cast<int32_t>(shape.points.size()));
    addPoints(shape, line);
}
void addRing(Shape& shape, const GEOSGeometry* ring, bool clockwise) {
    char against = 0;
    if (!GEOSCoordSeq_isCCW_r(context().handle, GEOSGeom_getCoordSeq_r(context().handle, ring), &against)) complain();
    shape.parts.push_back(static_cast<int32_t>(shape.points.size()));
    addPoints(shape, ring, clockwise == (against != 0));
}

// Collects all parts of a result that are of the shape's kind.
void collectParts(const GEOSGeometry* geometry, Shape& shape) {
    GEOSContextHandle_t geos = context().handle;
    if (answer(GEOSisEmpty_r(geos, geometry))) return;
    switch (GEOSGeomTypeId_r(geos, geometry)) {
        case GEOS_POINT:
            if (shape.kind == ShapeKind::point || shape.kind == ShapeKind::multipoint) addPoints(shape, geometry);
            return;
        case GEOS_LINESTRING:
        case GEOS_LINEARRING:
            if (shape.kind == ShapeKind::line) addPart(shape, geometry);
            return;
        case GEOS_POLYGON:
            if (shape.kind != ShapeKind::polygon) return;
            addRing(shape, GEOSGetExteriorRing_r(geos, geometry), true);
            for (int i = 0; i < GEOSGetNumInteriorRings_r(geos, geometry); ++i)
                addRing(shape, GEOSGetInteriorRingN_r(geos, geometry, i), false);
            return;
        default:
            for (int i = 0; i < GEOSGetNumGeometries_r(geos, geometry); ++i)
                collectParts(GEOSGetGeometryN_r(geos, geometry, i), shape);
    }
}

Shape fromGeos(const GEOSGeometry* geometry, ShapeKind kind) {
    Shape shape{.kind = kind};
    collectParts(geometry, shape);
    if (kind == ShapeKind::point && shape.points.size() > 1) shape.kind = ShapeKind::multipoint;
    return shape;
}

ShapeKind lowerDimension(ShapeKind a, ShapeKind b) {
    return std::min(a, b) == ShapeKind::point ? ShapeKind::multipoint : std::min(a, b);
}

using Operation = GEOSGeometry* (*)(GEOSContextHandle_t, const GEOSGeometry*, const GEOSGeometry*);
Shape combine(const Shape& a, const Shape& b, Operation operation, ShapeKind kind) {
    const Geometry first = toGeos(a), second = toGeos(b);
    return fromGeos(Geometry(require(operation(context().handle, first.get(), second.get()))).get(), kind);
}

// Simplifies a polygon outside of a window without changing its area inside. This speeds up overlays, as a window
// usually shows a small part of a large polygon.
Shape simplifiedOutside(const Box2& window, const Shape& polygon) {
    const auto sidesBeyond = [&](Coord p) {  // a bit for each side of the window that the point is beyond
        return (p.x < window.xMin) | (p.x > window.xMax) << 1 | (p.y < window.yMin) << 2 | (p.y > window.yMax) << 3;
    };
    Shape result{.kind = polygon.kind};
    for (size_t part = 0; part < polygon.partCount(); ++part) {
        const std::span<const Coord> ring = polygon.part(part);
        const size_t start = result.points.size();
        for (size_t i = 0; i < ring.size(); ++i) {
            // A point can be dropped when it and both neighbours lie beyond the same side of the window.
            const bool isBetween = i > 0 && i + 1 < ring.size();
            if (isBetween && sidesBeyond(result.points.back()) & sidesBeyond(ring[i]) & sidesBeyond(ring[i + 1]))
                continue;
            result.points.push_back(ring[i]);
            if (polygon.hasZ()) result.z.push_back(polygon.z[static_cast<size_t>(polygon.parts[part]) + i]);
        }
        if (result.points.size() - start > 3) {
            result.parts.push_back(static_cast<int32_t>(start));
        } else {
            result.points.resize(start);
            if (polygon.hasZ()) result.z.resize(start);
        }
    }
    return result;
}

}  // namespace

Shape intersectionOf(const Shape& a, const Shape& b) {
    const auto seenFrom = [](const Shape& one, const Shape& other) {
        constexpr size_t many = 1000;
        return one.kind == ShapeKind::polygon && one.points.size() > many ? simplifiedOutside(extentOf(other), one)
                                                                          : one;
    };
    return combine(seenFrom(a, b), seenFrom(b, a), &GEOSIntersection_r, lowerDimension(a.kind, b.kind));
}
Shape unionOf(const Shape& a, const Shape& b) { return combine(a, b, &GEOSUnion_r, std::max(a.kind, b.kind)); }
Shape differenceOf(const Shape& a, const Shape& b) { return combine(a, b, &GEOSDifference_r, a.kind); }
Shape symmetricDifferenceOf(const Shape& a, const Shape& b) {
    return combine(a, b, &GEOSSymDifference_r, std::max(a.kind, b.kind));
}

Shape unionOf(std::span<const Shape> shapes) {
    if (shapes.empty()) return {};
    std::vector<Geometry> geometries;
    ShapeKind kind = ShapeKind::none;
    for (const Shape& shape : shapes) {
        geometries.push_back(toGeos(shape));
        kind = std::max(kind, shape.kind);
    }
    return fromGeos(Geometry(require(GEOSUnaryUnion_r(context().handle,
                                                      collect(GEOS_GEOMETRYCOLLECTION, std::move(geometries)).get())))
                        .get(),
                    kind);
}

Shape bufferOf(const Shape& shape, double distance) {
    if (!std::isfinite(distance)) fail(E_INVALIDARG, "A buffer needs a finite width.");  // GEOS would crash
    return fromGeos(Geometry(require(GEOSBuffer_r(context().handle, toGeos(shape).get(), distance, 16))).get(),
                    ShapeKind::polygon);
}

Shape convexHullOf(const Shape& shape) {
    const Geometry hull(require(GEOSConvexHull_r(context().handle, toGeos(shape).get())));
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
    if (!std::all_of(shape.points.begin(), shape.points.end(), isFinite)) return false;
    GEOSContextHandle_t geos = context().handle;
    if (shape.kind != ShapeKind::polygon) return answer(GEOSisSimple_r(geos, toGeos(shape).get()));
    double area = 0;
    for (size_t i = 0; i < shape.partCount(); ++i) {
        const auto ring = shape.part(i);
        if (ring.size() < 4) return false;
        const Geometry polygon(require(GEOSGeom_createPolygon_r(
            geos, require(GEOSGeom_createLinearRing_r(geos, sequence(shape, i))), nullptr, 0)));
        if (!answer(GEOSisValid_r(geos, polygon.get()))) return false;
        area += -signedArea(ring);  // outer rings are clockwise, so their signed area is negative
    }
    return area >= 0 && std::fabs(area - areaOf(madeSimple(shape))) <= 1e-9 * std::fabs(area);
}

struct PreparedShape::State {
    explicit State(const Shape& shape)
        : geometry(toGeos(shape)), preparedGeometry(GEOSPrepare_r(context().handle, geometry.get())) {
        if (!preparedGeometry) complain();
    }
    ~State() { GEOSPreparedGeom_destroy_r(context().handle, preparedGeometry); }
    const Geometry geometry;
    const GEOSPreparedGeometry* const preparedGeometry;
};
PreparedShape::PreparedShape(const Shape& shape) : state_(new State(shape)) {}
PreparedShape::~PreparedShape() = default;
PreparedShape::PreparedShape(PreparedShape&&) noexcept = default;
bool PreparedShape::isRelated(Relation relation, const Shape& other) const {
    using Question = char (*)(GEOSContextHandle_t, const GEOSPreparedGeometry*, const GEOSGeometry*);
    constexpr Question questions[] = {
        &GEOSPreparedContains_r, &GEOSPreparedWithin_r,  &GEOSPreparedCrosses_r,   &GEOSPreparedDisjoint_r, nullptr,
        &GEOSPreparedOverlaps_r, &GEOSPreparedTouches_r, &GEOSPreparedIntersects_r};
    return answer(
        questions[static_cast<int>(relation)](context().handle, state_->preparedGeometry, toGeos(other).get()));
}

bool isRelated(const Shape& a, Relation relation, const Shape& b) {
    if (a.kind == ShapeKind::polygon && relation != Relation::equals) {
        // Callers often test many shapes against the same one. It is prepared when it comes for the second time.
        struct Last {
            Last() { context(); }  // creates the context first, so that it is destroyed after this object
            Shape shape;
            std::optional<PreparedShape> preparedShape;
        };
        static thread_local ThreadValue<Last> lastTest;
        if (lastTest->shape == a) {
            if (!lastTest->preparedShape) lastTest->preparedShape.emplace(a);
            return lastTest->preparedShape->isRelated(relation, b);
        }
        lastTest->preparedShape.reset();
        lastTest->shape = a;
    }
    using Predicate = char (*)(GEOSContextHandle_t, const GEOSGeometry*, const GEOSGeometry*);
    constexpr Predicate predicates[] = {&GEOSContains_r, &GEOSWithin_r,   &GEOSCrosses_r, &GEOSDisjoint_r,
                                        &GEOSEquals_r,   &GEOSOverlaps_r, &GEOSTouches_r, &GEOSIntersects_r};
    const Geometry first = toGeos(a), second = toGeos(b);
    return answer(predicates[static_cast<int>(relation)](context().handle, first.get(), second.get()));
}

bool isRelated(const Shape& a, std::string_view matrix, const Shape& b) {
    constexpr std::string_view head = "RELATE(G1, G2, '", end = "')";
    if (matrix.starts_with(head) && matrix.ends_with(end))
        matrix = matrix.substr(head.size(), matrix.size() - head.size() - end.size());
    if (matrix.size() != 9 || matrix.find_first_not_of("TF*012tf") != std::string_view::npos)
        fail(E_INVALIDARG, "The relation isn't given by nine of the characters T, F, *, 0, 1 and 2.");
    const Geometry first = toGeos(a), second = toGeos(b);
    return answer(GEOSRelatePattern_r(context().handle, first.get(), second.get(), std::string(matrix).c_str()));
}

}  // namespace vexa
