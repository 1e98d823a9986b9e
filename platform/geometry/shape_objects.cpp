/*
 * Implements the geometry objects made of several points or members, and the functions that lead
 * from such objects to plain shapes and back. Two templates stack the shared behaviour: the first
 * handles points, heights and parts, the second adds what lines, rings and polygons have in
 * common. Their data is one Shape in a State, which is also what gets stored. Code that changes
 * the points must make the cached holes forgotten, as append, fromShape and shapeToChange do. The
 * free functions at the end read a geometry in a wanted spatial reference and wrap results in new
 * objects.
 */
#include "platform/core/collection.h"
#include "platform/geometry/basic_geometry.h"

#include <mutex>

namespace vexa {
namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

// Declared ahead because get_Geometry in the template calls it, while its body needs Polyline and
// Ring, which are built on that template.
Ref<IGeometry> newPart(const Shape& shape, size_t index, bool isHole, ISpatialReference* reference);

// Caches which rings of a polygon are holes, as hosts ask this for thousands of rings one by one.
class Holes {
public:
    // A std::mutex can't be copied, so the copy operations are written by hand to keep State
    // copyable. Declaring them removes the implicit default constructor, which is therefore asked
    // for here.
    Holes() = default;
    Holes(const Holes&) {}  // a copy computes its own
    Holes& operator=(const Holes&) { return forget(), *this; }
    void forget() {  // called whenever the polygon changes
        const std::lock_guard lock(mutex_);
        isHole_.clear();
    }
    // The first question computes the answer for all rings at once, and later ones just look it
    // up. A ring inside an odd number of others is a hole: for land, a lake in it and an island in
    // the lake the counts are 0, 1 and 2, so only the lake is one. The ring index isn't checked
    // here, and the polygon must be the one the cache was filled from.
    bool has(const Shape& polygon, size_t ring) {
        const std::lock_guard lock(mutex_);
        if (isHole_.empty())
            for (const auto& around : ringsAround(polygon)) isHole_.push_back(around.size() % 2 == 1);
        return isHole_[ring];
    }

private:
    std::mutex mutex_;  // several threads may read a polygon
    std::vector<bool> isHole_;
};

// The common base of multipoints, lines and polygons.
template<class Self, vexaGeometryType type, ShapeKind kind, class First = IGeometry>
struct PointsGeometry : BasicGeometry<Self, First, type>,
                        IPointCollection,
                        IPointCollectionZ,
                        IZAware,
                        IGeometryCollection,
                        IAreaCentre {
    using Lead = BasicGeometry<Self, First, type>;
    OBJECT_PART(Lead, IPointCollection, IPointCollectionZ, IZAware, IGeometryCollection, IAreaCentre);

    struct State {
        Shape shape{.kind = kind};
        bool zAware = false;  // kept even while there are no points
        bool hole = false;    // for a ring: whether it is a hole
        Ref<ISpatialReference> reference;
        Holes holes;
        // Serves both writing and reading. The coordinates pass through a flat list, so the points
        // (1, 2) and (3, 4) are stored as 1, 2, 3, 4. When reading, the list is first filled from
        // the present points and then replaced by the stored one.
        void fields(auto& a) {
            std::vector<double> xy;
            for (const Coord p : shape.points) xy.insert(xy.end(), {p.x, p.y});
            a("Coordinates", xy);
            a("Heights", shape.z);
            a("Parts", shape.parts);
            a("HasZ", zAware);
            a("SpatialReference", reference);
            if constexpr (type == GeometryRing) a("Hole", hole);
            if constexpr (std::remove_cvref_t<decltype(a)>::reading) {
                // An odd count would leave an x without its y.
                if (xy.size() % 2 != 0) fail(E_FAIL, "The stored shape is damaged.");
                holes.forget();
                shape.points.resize(xy.size() / 2);
                for (size_t i = 0; i < shape.points.size(); ++i) shape.points[i] = {xy[2 * i], xy[2 * i + 1]};
            }
        }
        // Verifies what the other methods take for granted, since they index points, heights and
        // parts without further tests. Part starts must rise strictly and lie within the points,
        // so that no part is empty: with five points, the starts 0 and 3 pass, but 0 and 0 or 0
        // and 5 fail.
        void check() const {
            int32_t last = -1;
            for (const int32_t part : shape.parts) {
                if (part <= last || static_cast<size_t>(part) >= shape.points.size())
                    fail(E_FAIL, "The stored shape is damaged.");
                last = part;
            }
            // Lines and areas with points need parts, and the first must start at 0, or the
            // leading points would belong to none. Multipoints and empty shapes must have no
            // parts. Heights are either absent or as many as the points.
            const bool needsParts = kind != ShapeKind::multipoint && !shape.points.empty();
            if ((shape.hasZ() && shape.z.size() != shape.points.size()) || needsParts != !shape.parts.empty() ||
                (needsParts && shape.parts[0] != 0))
                fail(E_FAIL, "The stored shape is damaged.");
        }
        // Rings may be stored open, as points can be added one by one, so users of the shape get a
        // closed copy.
        Shape toShape() const { return kind == ShapeKind::polygon ? closed(shape) : shape; }
        void fromShape(Shape fresh) {
            // An operation may return an empty shape of another kind; that is accepted, and the
            // own kind is put back below.
            if (fresh.kind != kind && !fresh.isEmpty()) fail(E_FAIL, "The result is of another kind than the shape.");
            shape = std::move(fresh);
            shape.kind = kind;
            holes.forget();
        }
    };
    State state;

    HRESULT get_PointCount(int32_t* count) override { return give(count, state.shape.points.size()); }
    HRESULT get_Point(int32_t index, IPoint** point) override {
        if (!has(index, 1)) return E_INVALIDARG;
        return guarded([&] {
            const Ref<IPoint> made = newPoint(pointAt(index), zAt(index), state.reference.get());
            // A point may have no height of its own in a shape that has heights; this marks it as
            // Z-aware all the same.
            if (isZAware()) check(made.query<IZAware>()->put_ZAware(VARIANT_TRUE));
            return give(point, made);
        });
    }
    HRESULT AddPoint(IPoint* point) override {
        if (!point) return E_POINTER;
        return guarded([&] {
            // The coordinates are taken as they are. AddGeometry, in contrast, brings its argument
            // into the reference of this shape.
            const Shape one = shapeOf(point);
            append(one.points, one.z);
        });
    }
    // The four variants share take, whose last argument says whether the present points are
    // dropped first.
    HRESULT AddPoints(int32_t count, const WKSPoint* points) override { return take(count, points, false); }
    HRESULT AddPoints(int32_t count, const WKSPointZ* points) override { return take(count, points, false); }
    HRESULT SetPoints(int32_t count, const WKSPoint* points) override { return take(count, points, true); }
    HRESULT SetPoints(int32_t count, const WKSPointZ* points) override { return take(count, points, true); }
    HRESULT QueryPoints(int32_t first, int32_t count, WKSPoint* points) override {
        if (lacksArray(count, points)) return E_POINTER;
        if (!has(first, count)) return E_INVALIDARG;
        // Copies the points as a block, which relies on Coord and WKSPoint having the same layout.
        std::copy_n(reinterpret_cast<const WKSPoint*>(state.shape.points.data()) + first, count, points);
        return S_OK;
    }
    HRESULT QueryPoints(int32_t first, int32_t count, WKSPointZ* points) override {
        if (lacksArray(count, points)) return E_POINTER;
        if (!has(first, count)) return E_INVALIDARG;
        // Where the shape has no heights, zAt supplies not-a-number.
        for (int32_t i = 0; i < count; ++i) points[i] = {pointAt(first + i).x, pointAt(first + i).y, zAt(first + i)};
        return S_OK;
    }
    HRESULT get_ZAware(VARIANT_BOOL* aware) override { return give(aware, isZAware()); }
    HRESULT put_ZAware(VARIANT_BOOL aware) override {
        return guarded([&] {
            state.zAware = aware != 0;
            // Switching off discards the heights for good; switching on again brings back
            // not-a-numbers. The flag is kept besides because without points the list of heights
            // is empty either way.
            if (!aware) state.shape.z.clear();
            else state.shape.z.resize(state.shape.points.size(), nan);
        });
    }
    HRESULT get_ZSimple(VARIANT_BOOL* simple) override {
        // A Z-aware shape without points counts as simple, as there is no height that could be
        // missing.
        return give(simple, isZAware() && std::none_of(state.shape.z.begin(), state.shape.z.end(),
                                                       [](double z) { return std::isnan(z); }));
    }

    HRESULT get_GeometryCount(int32_t* count) override {
        // A multipoint has no parts, so its single points count as its members.
        return give(count, kind == ShapeKind::multipoint ? state.shape.points.size() : state.shape.partCount());
    }
    HRESULT get_Geometry(int32_t index, IGeometry** geometry) override {
        return guarded([&] {
            if constexpr (kind == ShapeKind::multipoint) {
                if (!has(index, 1)) return E_INVALIDARG;
                return give(geometry, newPoint(pointAt(index), zAt(index), state.reference.get()));
            } else {
                const auto part = static_cast<size_t>(index);
                if (index < 0 || part >= state.shape.partCount()) return E_INVALIDARG;
                // The index was checked just before, as the cache doesn't do it. For a line the
                // cache isn't asked at all.
                const bool isHole = kind == ShapeKind::polygon && state.holes.has(state.shape, part);
                return give(geometry, newPart(state.shape, part, isHole, state.reference.get()));
            }
        });
    }
    HRESULT AddGeometry(IGeometry* geometry) override {
        if (!geometry) return E_POINTER;
        return guarded([&] {
            // The argument arrives as a shape in the reference of this object. A ring has the
            // polygon kind and so fits into a polygon, while a multipoint takes the points of a
            // geometry of another kind too.
            const Shape newPart = shapeIn(geometry, state.reference.get());
            if (kind != ShapeKind::multipoint && newPart.kind != kind)
                fail(E_INVALIDARG, "A shape is put together of parts of its own kind.");
            // The new part starts are shifted by the points already there: with four points
            // present, the starts 0 and 3 become 4 and 7. It must happen before append, which
            // raises the number of points and would give a shape still without parts a first part
            // of its own.
            if constexpr (kind != ShapeKind::multipoint)
                for (const int32_t part : newPart.parts)
                    state.shape.parts.push_back(part + static_cast<int32_t>(state.shape.points.size()));
            append(newPart.points, newPart.z);
        });
    }
    HRESULT RemoveAll() override { return Lead::SetEmpty(); }

    HRESULT get_Area(double* area) override { return give(area, areaOf(state.shape)); }
    HRESULT get_Centre(IPoint** centre) override {
        return guarded([&] { return give(centre, newPoint(centroidOf(state.shape), state.reference.get())); });
    }

private:
    const Coord& pointAt(int32_t i) const { return state.shape.points[static_cast<size_t>(i)]; }
    double zAt(int32_t i) const { return state.shape.hasZ() ? state.shape.z[static_cast<size_t>(i)] : nan; }
    bool isZAware() const { return state.zAware || state.shape.hasZ(); }
    // The sum is made in 64 bits, because a first index near the 32-bit limit plus a count would
    // overflow. A count of zero is allowed even right behind the last point.
    bool has(int32_t first, int32_t count) const {
        return first >= 0 && count >= 0 && int64_t{first} + count <= static_cast<int64_t>(state.shape.points.size());
    }
    // Added points join the last part; no new one is begun, except that the first points of a line
    // or area open part 0. Without points no part is made, as State::check refuses empty ones.
    void append(std::span<const Coord> points, std::span<const double> heights) {
        Shape& shape = state.shape;
        state.holes.forget();
        if (shape.parts.empty() && kind != ShapeKind::multipoint && !points.empty()) shape.parts = {0};
        if (!heights.empty() || isZAware()) {
            // Heights are brought in line before the points go in, because the size of the points
            // must still be the old one. Earlier points without a height get not-a-number, then
            // come the given heights, then not-a-number for the rest. Two flat points and a new
            // one at height 5 give not-a-number twice and then 5.
            shape.z.resize(shape.points.size(), nan);
            shape.z.insert(shape.z.end(), heights.begin(), heights.end());
            shape.z.resize(shape.points.size() + points.size(), nan);
        }
        shape.points.insert(shape.points.end(), points.begin(), points.end());
    }
    HRESULT take(int32_t count, const WKSPoint* points, bool replaces) {
        if (count < 0 || lacksArray(count, points)) return E_INVALIDARG;
        return guarded([&] {
            // The zAware flag lies outside the shape and survives, so append still fills in
            // heights for a Z-aware object. It also makes the holes forgotten.
            if (replaces) state.shape = {.kind = kind};
            append({reinterpret_cast<const Coord*>(points), static_cast<size_t>(count)}, {});
        });
    }
    HRESULT take(int32_t count, const WKSPointZ* points, bool replaces) {
        if (count < 0 || lacksArray(count, points)) return E_INVALIDARG;
        return guarded([&] {
            // A shape keeps coordinates and heights in separate lists, so the triples are split up
            // first.
            std::vector<Coord> coords;
            std::vector<double> heights;
            for (int32_t i = 0; i < count; ++i) {
                coords.push_back({points[i].x, points[i].y});
                heights.push_back(points[i].z);
            }
            if (replaces) state.shape = {.kind = kind};
            append(coords, heights);
        });
    }
};

// The common base of lines, rings and polygons.
template<class Self, vexaGeometryType type, ShapeKind kind, class First = IGeometry>
struct PartsGeometry : PointsGeometry<Self, type, kind, First>, ISegmentCollection, ICurve, IPolycurve {
    using Lead = PointsGeometry<Self, type, kind, First>;
    OBJECT_PART(Lead, ISegmentCollection, ICurve, IPolycurve);

    HRESULT AddPart(int32_t count, const WKSPoint* points) override {
        if (count < 1 || !points) return E_INVALIDARG;
        return guarded([&] {
            // For a ring, addPart may add a closing point. The heights are therefore sized by the
            // points of the shape and not by count.
            shapeToChange().addPart({reinterpret_cast<const Coord*>(points), static_cast<size_t>(count)});
            if (shapeToChange().hasZ()) shapeToChange().z.resize(shapeToChange().points.size(), nan);
        });
    }
    HRESULT SetRectangle(IEnvelope* envelope) override {
        if (!envelope) return E_POINTER;
        return guarded([&] {
            Shape rectangle = polygonOf(boxOf(envelope));
            // polygonOf yields an area, so the kind is set to that of this object; a line then
            // holds the outline as a path. The former content is replaced, not added to.
            rectangle.kind = kind;
            shapeToChange() = rectangle;
        });
    }
    HRESULT get_Length(double* length) override {
        // The closing side of an open ring counts: the four corners of a unit square, stored
        // without repeating the first, give 4 and not 3.
        return guarded([&] { return give(length, lengthOf(closedShape())); });
    }
    HRESULT get_IsClosed(VARIANT_BOOL* closed) override {
        const Shape& shape = static_cast<Self*>(this)->state.shape;
        bool all = shape.partCount() > 0;
        // The loop runs for lines only, since rings count as closed however they are stored. A
        // shape without parts isn't closed. Asking for the first and last point is possible
        // because a part has at least one.
        for (size_t i = 0; kind == ShapeKind::line && i < shape.partCount(); ++i)
            all = all && shape.part(i).front() == shape.part(i).back();
        return give(closed, all);
    }
    HRESULT Densify(double greatestLength) override {
        // Works on the closed copy, so that the closing side is divided as well. The right side of
        // the assignment is evaluated first, hence a failure there leaves the stored shape as it
        // was.
        return guarded([&] { shapeToChange() = densified(closedShape(), greatestLength); });
    }
    HRESULT Generalize(double tolerance) override {
        return guarded([&] { shapeToChange() = generalized(closedShape(), tolerance); });
    }

private:
    // Forgets the holes at the moment of the call, not of the change. Call it anew for a later
    // change instead of keeping the reference.
    Shape& shapeToChange() {  // for changes
        static_cast<Self*>(this)->state.holes.forget();
        return static_cast<Self*>(this)->state.shape;
    }
    Shape closedShape() { return static_cast<Self*>(this)->state.toShape(); }  // with closed rings
};

class Multipoint final
    : public Object<Multipoint, PointsGeometry<Multipoint, GeometryMultipoint, ShapeKind::multipoint>> {
public:
    static constexpr Guid clsid = classes::Multipoint;
    static constexpr auto className = "Multipoint";
};
REGISTER_CLASS(Multipoint);

class Polyline final : public Object<Polyline, PartsGeometry<Polyline, GeometryPolyline, ShapeKind::line>> {
public:
    static constexpr Guid clsid = classes::Polyline;
    static constexpr auto className = "Polyline";
};
REGISTER_CLASS(Polyline);

class Polygon final : public Object<Polygon, PartsGeometry<Polygon, GeometryPolygon, ShapeKind::polygon, IPolygon>> {
public:
    static constexpr Guid clsid = classes::Polygon;
    static constexpr auto className = "Polygon";
    HRESULT Normalize() override { return Simplify(); }
};
REGISTER_CLASS(Polygon);

// A ring of a polygon. It remembers whether it was a hole there, but by itself it is an area like any other.
class Ring final : public Object<Ring, PartsGeometry<Ring, GeometryRing, ShapeKind::polygon>, IRing> {
public:
    static constexpr Guid clsid = classes::Ring;
    static constexpr auto className = "Ring";
    // The flag is set by newPart or read from storage. A ring made by itself starts as exterior,
    // and changing its points doesn't alter the answer.
    HRESULT get_IsExterior(VARIANT_BOOL* exterior) override { return give(exterior, !state.hole); }
};
REGISTER_CLASS(Ring);

// Holds geometries of mixed kinds, which may have different spatial references; they are brought
// into that of the bag when a shape or extent is needed. In the base list the enumerator needs its
// namespace, because the plain name would mean this class.
class GeometryBag final
    : public Object<GeometryBag, BasicGeometry<GeometryBag, IGeometry, vexa::GeometryBag>, IGeometryCollection> {
public:
    static constexpr Guid clsid = classes::GeometryBag;
    static constexpr auto className = "GeometryBag";
    struct State {
        std::vector<Ref<IGeometry>> items;
        Ref<ISpatialReference> reference;
        void fields(auto& a) {
            a("Geometries", items);
            a("SpatialReference", reference);
        }
        Shape toShape() const {
            std::vector<Shape> shapes;
            for (const auto& item : items) shapes.push_back(shapeIn(item.get(), reference.get()));
            return unionOf(shapes);
        }
        // The union of the members' extents. A union of the shapes would drop lines beside an area.
        Box2 extent() const {
            Box2 box;
            for (const auto& item : items) box.add(extentOf(shapeIn(item.get(), reference.get())));
            return box;
        }
        // The result of an operation replaces the members by a single geometry, or leaves the bag
        // empty.
        void fromShape(const Shape& shape) {
            items.clear();
            if (!shape.isEmpty()) items.push_back(newGeometry(shape, reference.get()));
        }
    };
    State state;

    HRESULT get_GeometryCount(int32_t* count) override { return give(count, state.items.size()); }
    HRESULT get_Geometry(int32_t index, IGeometry** geometry) override {
        return index >= 0 && static_cast<size_t>(index) < state.items.size()
                   ? give(geometry, state.items[static_cast<size_t>(index)])
                   : E_INVALIDARG;
    }
    HRESULT AddGeometry(IGeometry* geometry) override {
        if (!geometry) return E_POINTER;
        // Keeps the very object and no copy, so later changes the host makes to it show in the
        // bag.
        return guarded([&] { state.items.push_back(Ref(geometry)); });
    }
    HRESULT RemoveAll() override {
        state.items.clear();
        return S_OK;
    }
    HRESULT Project(ISpatialReference* target) override { return ProjectEx(target, TransformForward, nullptr); }
    HRESULT ProjectEx(ISpatialReference* target, vexaTransformDirection direction,
                      IDatumTransformation* transformation) override {
        if (!target) return E_POINTER;
        return guarded([&] {
            // New geometries are made and projected, so the members that hosts may also hold stay
            // as they are. The bag takes them over only after the last one has succeeded. Empty
            // members are dropped, which can shift the indexes of the others.
            std::vector<Ref<IGeometry>> projectedItems;
            for (const auto& item : state.items) {
                const Shape shape = shapeIn(item.get(), state.reference.get());
                if (shape.isEmpty()) continue;
                projectedItems.push_back(newGeometry(shape, state.reference.get()));
                check(projectedItems.back().query<IGeometryEx>()->ProjectEx(target, direction, transformation));
            }
            state.items = std::move(projectedItems);
            state.reference = Ref(target);
        });
    }
};
REGISTER_CLASS(GeometryBag);

class GeometryArray final : public Object<GeometryArray, Collection<GeometryArray, IGeometryArray, IGeometry>> {
public:
    static constexpr Guid clsid = classes::GeometryArray;
    static constexpr auto className = "GeometryArray";
    static constexpr auto elementName = "Geometry";
    static constexpr auto typeName = "ArrayOfGeometry";
    static constexpr Versions versions{1};
};
REGISTER_CLASS(GeometryArray);

// Fills the state of a new object directly. The shape must be of the kind of the class or empty,
// or fromShape raises an error.
template<class Class> Ref<IGeometry> newObjectOf(const Shape& shape, ISpatialReference* reference) {
    const Ref<Class> made = make<Class>();
    made->state.fromShape(shape);
    made->state.reference = Ref(reference);
    return made;
}

Ref<IGeometry> newPart(const Shape& shape, size_t index, bool isHole, ISpatialReference* reference) {
    const std::span<const Coord> points = shape.part(index);
    Shape part{.kind = shape.kind};
    part.addPart(points);
    if (shape.hasZ()) {
        // Heights share the indexes of the points, so they are cut out from the same start: with
        // the part starts 0 and 4, the second part begins at height 4 of the list.
        const auto first = shape.z.begin() + shape.parts[index];
        part.z.assign(first, first + static_cast<ptrdiff_t>(points.size()));
        part.z.resize(part.points.size(), *first);  // a ring that was closed automatically has one point more
    }
    if (shape.kind == ShapeKind::line) return newObjectOf<Polyline>(part, reference);
    const Ref<IGeometry> ring = newObjectOf<Ring>(part, reference);
    // Set afterwards, as a ring alone can't tell that it was a hole among others.
    implementation<Ring>(ring.get())->state.hole = isHole;
    return ring;
}

}  // namespace

Shape shapeOf(IGeometry* geometry) {
    // No geometry counts as an empty shape, which shapeIn relies on as well.
    if (!geometry) return {};
    const auto shaped = queryAs<IShaped>(geometry);
    if (!shaped) fail(E_INVALIDARG, "The geometry is of another kind than can be used here.");
    return shaped->shape();
}

Shape shapeIn(IGeometry* geometry, ISpatialReference* reference) {
    Ref<ISpatialReference> geometryReference;
    if (geometry) check(geometry->get_SpatialReference(geometryReference.out()));
    // If a reference is missing on either side, or both are the same object, the coordinates are
    // used unchanged.
    if (!geometryReference || !reference || sameObject(geometryReference.get(), reference)) return shapeOf(geometry);
    // Local coordinate systems have no projection between two known systems, so the geometry has
    // to project itself. That changes it, hence the copy.
    if (queryAs<ILocalCoordinateSystem>(geometryReference.get()) || queryAs<ILocalCoordinateSystem>(reference)) {
        const Ref<IGeometry> copy = copyOf(Ref(geometry));
        check(copy->Project(reference));
        return shapeOf(copy.get());
    }
    const ReferenceState from = referenceOf(geometryReference.get()), to = referenceOf(reference);
    // Without two known systems nothing can be computed, so the coordinates stay as they are and
    // no error is raised.
    if (!from.system.isKnown() || !to.system.isKnown()) return shapeOf(geometry);
    return projected(shapeOf(geometry), Projection(from.system, to.system), to.leftLongitude);
}
Shape shapeIn(IGeometry* geometry, const SpatialReference& system) {
    // The temporary reference lives until the end of the whole expression and thus through the
    // call.
    return shapeIn(geometry, newReference(system).get());
}

// Returns false when neither side is a local coordinate system; the geometry is then untouched and
// the caller has to project it. Otherwise the geometry itself is changed. A local target does the
// work even if the source is local too. A local source alone first transforms the geometry out of
// its space, and the geometry then projects itself to the target.
bool projectedByItsSpace(IGeometry* geometry, ISpatialReference* from, ISpatialReference* to) {
    const auto source = queryAs<ILocalCoordinateSystem>(from), target = queryAs<ILocalCoordinateSystem>(to);
    if (!source && !target) return false;
    if (sameObject(from, to)) return true;
    if (target) {
        check(target->TransformGeometry(0, geometry));
    } else {
        check(source->TransformGeometry(1, geometry));
        check(geometry->Project(to));
    }
    return true;
}

void makeZAware(IGeometry* geometry, double missing) {
    const auto shaped = queryAs<IShaped>(geometry);
    if (!shaped) fail(E_INVALIDARG, "The geometry is of another kind than can be used here.");
    Shape shape = shaped->shape();
    // Gives heights to a shape that has none; the loop then replaces those that were there but
    // not-a-number. Known heights stay.
    shape.z.resize(shape.points.size(), missing);
    for (double& z : shape.z) z = std::isnan(z) ? missing : z;
    shaped->assign(std::move(shape));
}

Ref<IGeometry> newGeometry(const Shape& shape, ISpatialReference* reference) {
    switch (shape.kind) {
        case ShapeKind::point:
            // An empty point has no entry in points that could be read, so not-a-number
            // coordinates stand for it.
            return shape.isEmpty() ? newPoint({nan, nan}, reference)
                                   : newPoint(shape.points[0], shape.hasZ() ? shape.z[0] : nan, reference);
        case ShapeKind::multipoint: return newObjectOf<Multipoint>(shape, reference);
        case ShapeKind::line: return newObjectOf<Polyline>(shape, reference);
        case ShapeKind::polygon: return newObjectOf<Polygon>(shape, reference);
        case ShapeKind::none: break;
    }
    return nullptr;
}

Ref<IGeometry> newUnion(const Shape& a, const Shape& b, ISpatialReference* reference) {
    // Raises a point to the rank of a multipoint so that the two count as the same dimension. This
    // relies on the kinds being ordered by dimension in the enumeration.
    const auto dimension = [](const Shape& shape) { return std::max(shape.kind, ShapeKind::multipoint); };
    // Shapes of one dimension can be united into a single shape, and an empty one has nothing to
    // lose. The rest handles mixed pairs, where a plain union would drop a line beside an area.
    if (a.isEmpty() || b.isEmpty() || dimension(a) == dimension(b)) return newGeometry(unionOf(a, b), reference);
    const Shape &greater = dimension(a) > dimension(b) ? a : b, &lesser = &greater == &a ? b : a;
    // Just the part of the lesser shape that the greater one doesn't cover is kept. For a line
    // from the middle of a square to a place outside, that is the piece beyond the border; for a
    // line wholly inside, nothing is left and the square alone is returned.
    const Shape outside = differenceOf(lesser, greater);
    if (outside.isEmpty()) return newGeometry(madeSimple(greater), reference);
    // No single kind of shape can hold both an area and a line, so the result is a bag with the
    // greater shape first.
    const auto bag = create<IGeometry>(classes::GeometryBag);
    check(bag->putref_SpatialReference(reference));
    for (const Shape& part : {madeSimple(greater), outside})
        check(bag.query<IGeometryCollection>()->AddGeometry(newGeometry(part, reference).get()));
    return bag;
}

}  // namespace vexa
