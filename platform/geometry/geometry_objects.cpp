/*
 * Implements the geometry objects and the planar transformation behind their interfaces. An
 * operation turns the object's state into a Shape, works on that copy, and either stores the
 * result back with fromShape or wraps it in a new object through newGeometry. A second geometry
 * passes through shapeIn first, which brings it into the reference of the object that was called;
 * new results carry that reference, too. Shapes are reached through IShaped, so a geometry without
 * that interface is refused. Helpers report errors with fail and check, which is what the guarded
 * blocks around the work are for.
 */
#include "platform/core/persisted.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/planar.h"
#include "platform/geometry/shape_algebra.h"

#include <numbers>

namespace vexa {
namespace {

// Stands for a missing coordinate or height. It is unequal even to itself, so it has to be tested
// with std::isnan.
constexpr double nan = std::numeric_limits<double>::quiet_NaN();
constexpr Versions always{1};

// The way from any geometry object of ours to its shape.
struct IShaped : IUnknown {
    static constexpr Guid iid{"6C0E34D1-8F47-4E5C-A1D2-0B9E7F3C5A61"};
    // Returns the shape by value: the caller may change it without touching the object.
    virtual Shape shape() = 0;
};

// What every geometry does, over a state that has `reference` and tells and takes a shape.
template<class Self, class Lead, vexaGeometryType type>
struct BasicGeometry : Lead, IShaped, ITransform2D, IRelationalOperator, ITopologicalOperator, PersistedInText<Self> {
    using Interfaces = Answers<Lead, IShaped, ITransform2D, IRelationalOperator, ITopologicalOperator, PersistedInText<Self>>;
    static constexpr Versions versions = always;

    Shape shape() override { return self().state.toShape(); }

    HRESULT get_GeometryType(vexaGeometryType* out) override {
        if (!out) return E_POINTER;
        *out = type;
        return S_OK;
    }
    HRESULT get_SpatialReference(ISpatialReference** reference) override { return give(reference, self().state.reference); }
    // Changes only what the coordinates are said to be in; their numbers stay. Project is the
    // method that recomputes them.
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        self().state.reference = Ref(reference);
        return S_OK;
    }
    HRESULT get_IsEmpty(VARIANT_BOOL* empty) override { return give(empty, shape().isEmpty()); }
    // An empty shape is accepted by fromShape in every class, whatever its kind. The reference
    // stays.
    HRESULT SetEmpty() override {
        return guarded([&] { take({}); });
    }
    HRESULT QueryEnvelope(IEnvelope* envelope) override {
        if (!envelope) return E_POINTER;
        return guarded([&] {
            const Box2 box = extentOf(shape());
            // An empty extent has no corners to hand over, so it goes out as SetEmpty.
            check(box.isEmpty() ? envelope->SetEmpty() : envelope->PutCoords(box.xMin, box.yMin, box.xMax, box.yMax));
            check(envelope->putref_SpatialReference(self().state.reference.get()));
        });
    }
    HRESULT get_Envelope(IEnvelope** envelope) override {
        return guarded([&] { return give(envelope, newEnvelope(extentOf(shape()), self().state.reference.get())); });
    }
    HRESULT Project(ISpatialReference* reference) override {
        if (!reference) return E_POINTER;
        return guarded([&] {
            const Projection projection(systemOf(self().state.reference.get()), systemOf(reference));
            Shape moved = projected(shape(), projection);
            // Longitudes repeat after 360 degrees. When the range of a geographic target starts
            // elsewhere than at -180, its points are wrapped to that start.
            if (const double left = referenceOf(reference).leftLongitude; projection.to().isGeographic() && left != -180)
                for (Coord& p : moved.points) p.x = wrappedLongitude(p.x, left);
            take(std::move(moved));
            self().state.reference = Ref(reference);
        });
    }

    // Only x and y pass through the transformation. They are changed in a copy, so a
    // transformation that fails leaves the object as it was.
    HRESULT Transform(VARIANT_BOOL inverse, ITransformation* transformation) override {
        if (!transformation) return E_POINTER;
        return guarded([&] {
            Shape moved = shape();
            // This cast needs Coord and WKSPoint to have the same layout, x and then y as doubles.
            // Source and target are one array, so a TransformPoints has to read a point completely
            // before it overwrites it, as that of PlanarAffine does.
            auto* points = reinterpret_cast<WKSPoint*>(moved.points.data());
            check(transformation->TransformPoints(inverse, static_cast<int32_t>(moved.points.size()), points, points));
            take(std::move(moved));
        });
    }
    // The numbers of the centre are used as they stand, so it has to be in the reference of the
    // geometry. Affine::turn takes degrees: a quarter turn comes in as pi / 2 and goes on as 90.
    HRESULT Rotate(IPoint* centre, double radians) override {
        if (!centre) return E_POINTER;
        return guarded([&] {
            Coord about;
            check(centre->QueryCoords(&about.x, &about.y));
            const Affine turn = Affine::turn(about, radians * 180 / std::numbers::pi);
            Shape moved = shape();
            for (Coord& p : moved.points) p = turn(p);
            take(std::move(moved));
        });
    }

    // The seven named relations differ only in the value they hand to relate. Before `::` C++
    // looks up only types, namespaces and the like, so the method Relation below doesn't hide the
    // type of that name here.
    HRESULT Contains(IGeometry* other, VARIANT_BOOL* answer) override { return relate(Relation::contains, other, answer); }
    HRESULT Within(IGeometry* other, VARIANT_BOOL* answer) override { return relate(Relation::within, other, answer); }
    HRESULT Crosses(IGeometry* other, VARIANT_BOOL* answer) override { return relate(Relation::crosses, other, answer); }
    HRESULT Disjoint(IGeometry* other, VARIANT_BOOL* answer) override { return relate(Relation::disjoint, other, answer); }
    HRESULT Equals(IGeometry* other, VARIANT_BOOL* answer) override { return relate(Relation::equals, other, answer); }
    HRESULT Overlaps(IGeometry* other, VARIANT_BOOL* answer) override { return relate(Relation::overlaps, other, answer); }
    HRESULT Touches(IGeometry* other, VARIANT_BOOL* answer) override { return relate(Relation::touches, other, answer); }
    HRESULT Relation(IGeometry* other, BSTR matrix, VARIANT_BOOL* answer) override {
        if (!other || !answer) return E_POINTER;
        return guarded([&] { return give(answer, related(shape(), bstrToUtf8(matrix), brought(other))); });
    }

    HRESULT Intersect(IGeometry* other, IGeometry** result) override { return combine(&intersectionOf, other, result); }
    // unionOf is overloaded, as GeometryBag passes it a whole list, so its address alone wouldn't
    // tell the template which one is meant. The lambda picks the one for two shapes.
    HRESULT Union(IGeometry* other, IGeometry** result) override {
        return combine([](const Shape& a, const Shape& b) { return unionOf(a, b); }, other, result);
    }
    HRESULT Difference(IGeometry* other, IGeometry** result) override { return combine(&differenceOf, other, result); }
    HRESULT SymmetricDifference(IGeometry* other, IGeometry** result) override { return combine(&symmetricDifferenceOf, other, result); }
    HRESULT Buffer(double distance, IGeometry** result) override {
        return guarded([&] { return give(result, newGeometry(bufferOf(shape(), distance), self().state.reference.get())); });
    }
    HRESULT ConvexHull(IGeometry** result) override {
        return guarded([&] { return give(result, newGeometry(convexHullOf(shape()), self().state.reference.get())); });
    }
    // Changes the geometry itself, while Intersect makes a new one. The envelope arrives as a
    // polygon in the geometry's reference, so after a projection its sides needn't be parallel to
    // the axes.
    HRESULT Clip(IEnvelope* envelope) override {
        if (!envelope) return E_POINTER;
        return guarded([&] { take(intersectionOf(shape(), brought(envelope))); });
    }
    HRESULT Simplify() override {
        return guarded([&] { take(madeSimple(shape())); });
    }
    HRESULT get_IsSimple(VARIANT_BOOL* simple) override {
        return guarded([&] { return give(simple, isSimple(shape())); });
    }

protected:
    // Self derives from this template, so a static cast is enough. It gives the shared methods
    // access to `state`, which Self declares or inherits.
    Self& self() { return static_cast<Self&>(*this); }
    // Call this inside guarded, since fromShape may refuse the shape.
    void take(Shape shape) { self().state.fromShape(std::move(shape)); }
    Shape brought(IGeometry* other) { return shapeIn(other, systemOf(self().state.reference.get())); }

private:
    // The type is written with its namespace because the method Relation hides the plain name in
    // this scope.
    HRESULT relate(vexa::Relation relation, IGeometry* other, VARIANT_BOOL* answer) {
        if (!other || !answer) return E_POINTER;
        return guarded([&] { return give(answer, related(shape(), relation, brought(other))); });
    }
    template<class Combine>
    HRESULT combine(Combine&& combination, IGeometry* other, IGeometry** result) {
        if (!other || !result) return E_POINTER;
        // Both shapes are in this object's reference by now, so the new geometry gets it as well.
        // Its class follows the kind of the result, not that of the operands.
        return guarded([&] { return give(result, newGeometry(combination(shape(), brought(other)), self().state.reference.get())); });
    }
};

// x alone tells whether a point is empty: NaN there means that there is none. A new Point is empty
// until x is set, and has no height until z is.
class Point final : public Object<Point, BasicGeometry<Point, IPoint, GeometryPoint>> {
public:
    static constexpr Guid clsid = classes::Point;
    static constexpr auto className = "Point";
    struct State {
        double x = nan, y = nan, z = nan;
        Ref<ISpatialReference> reference;
        // Lists the fields for an archive together with their names, so the names are part of the
        // stored form.
        void fields(auto& a) {
            a("X", x);
            a("Y", y);
            a("Z", z);
            a("SpatialReference", reference);
        }
        Shape toShape() const {
            if (std::isnan(x)) return {.kind = ShapeKind::point};
            Shape shape = pointShape({x, y});
            if (!std::isnan(z)) shape.z = {z};
            return shape;
        }
        // Takes the first point and drops any others, without looking at the kind. A shape without
        // heights sets z to NaN, so an old height doesn't outlive the operation.
        void fromShape(const Shape& shape) {
            x = shape.isEmpty() ? nan : shape.points[0].x;
            y = shape.isEmpty() ? nan : shape.points[0].y;
            z = shape.hasZ() ? shape.z[0] : nan;
        }
    };
    State state;

    // An empty point answers S_OK with NaN, so callers have to test the numbers and not the result
    // code.
    HRESULT QueryCoords(double* x, double* y) override {
        if (!x || !y) return E_POINTER;
        *x = state.x, *y = state.y;
        return S_OK;
    }
    HRESULT PutCoords(double x, double y) override { return state.x = x, state.y = y, S_OK; }
    HRESULT get_X(double* x) override { return give(x, state.x); }
    HRESULT put_X(double x) override { return state.x = x, S_OK; }
    HRESULT get_Y(double* y) override { return give(y, state.y); }
    HRESULT put_Y(double y) override { return state.y = y, S_OK; }
    HRESULT get_Z(double* z) override { return give(z, state.z); }
    HRESULT put_Z(double z) override { return state.z = z, S_OK; }
};
REGISTER_CLASS(Point);

// A box that takes part in the shape operations as a polygon. Its height range stands apart from
// them: zMin and zMax don't go into the Shape, and fromShape leaves them as they are.
class Envelope final : public Object<Envelope, BasicGeometry<Envelope, IEnvelope, GeometryEnvelope>, IAreaCentre> {
public:
    static constexpr Guid clsid = classes::Envelope;
    static constexpr auto className = "Envelope";
    struct State {
        Box2 box;
        double zMin = nan, zMax = nan;
        Ref<ISpatialReference> reference;
        void fields(auto& a) {
            a("XMin", box.xMin);
            a("YMin", box.yMin);
            a("XMax", box.xMax);
            a("YMax", box.yMax);
            a("ZMin", zMin);
            a("ZMax", zMax);
            a("SpatialReference", reference);
        }
        Shape toShape() const { return polygonOf(box); }
        // Whatever comes back is reduced to its bounding box. A square of 2 by 2 turned by 45
        // degrees becomes a box of about 2.83 by 2.83, and turning that back gives 4 by 4, not the
        // old square.
        void fromShape(const Shape& shape) { box = extentOf(shape); }
    };
    State state;

    HRESULT QueryCoords(double* xMin, double* yMin, double* xMax, double* yMax) override {
        if (!xMin || !yMin || !xMax || !yMax) return E_POINTER;
        *xMin = state.box.xMin, *yMin = state.box.yMin, *xMax = state.box.xMax, *yMax = state.box.yMax;
        return S_OK;
    }
    HRESULT PutCoords(double xMin, double yMin, double xMax, double yMax) override { return state.box = {xMin, yMin, xMax, yMax}, S_OK; }
    HRESULT get_XMin(double* value) override { return give(value, state.box.xMin); }
    HRESULT put_XMin(double value) override { return state.box.xMin = value, S_OK; }
    HRESULT get_YMin(double* value) override { return give(value, state.box.yMin); }
    HRESULT put_YMin(double value) override { return state.box.yMin = value, S_OK; }
    HRESULT get_XMax(double* value) override { return give(value, state.box.xMax); }
    HRESULT put_XMax(double value) override { return state.box.xMax = value, S_OK; }
    HRESULT get_YMax(double* value) override { return give(value, state.box.yMax); }
    HRESULT put_YMax(double value) override { return state.box.yMax = value, S_OK; }
    HRESULT get_Width(double* width) override { return give(width, state.box.width()); }
    // Keeps the left edge and moves the right one, while put_Height keeps the top and moves the
    // bottom, so the upper left corner stays. A box from 0 to 10 both ways, given a width and a
    // height of 4, spans x 0 to 4 and y 6 to 10.
    HRESULT put_Width(double width) override { return state.box.xMax = state.box.xMin + width, S_OK; }
    HRESULT get_Height(double* height) override { return give(height, state.box.height()); }
    HRESULT put_Height(double height) override { return state.box.yMin = state.box.yMax - height, S_OK; }
    HRESULT QueryZ(double* zMin, double* zMax) override {
        if (!zMin || !zMax) return E_POINTER;
        *zMin = state.zMin, *zMax = state.zMax;
        return S_OK;
    }
    HRESULT PutZ(double zMin, double zMax) override { return state.zMin = zMin, state.zMax = zMax, S_OK; }

    using BasicGeometry::Union;
    using BasicGeometry::Intersect;
    // Widens this envelope itself to take in the extent of the other one, which is brought into
    // this reference first.
    HRESULT Union(IEnvelope* other) override {
        return other ? guarded([&] { state.box.add(extentOf(brought(other))); }) : E_POINTER;
    }
    HRESULT Intersect(IEnvelope* other) override {
        return other ? guarded([&] { state.box = state.box.common(extentOf(brought(other))); }) : E_POINTER;
    }
    HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) override {
        // A ratio is turned into the distance by which each side moves: a width of 10 and a ratio
        // of 1.5 give 0.5 * 10 / 2 = 2.5 on the left and on the right, so 15 in all. Ratios below
        // 1 shrink the box. Without asRatio, dx and dy are these distances already.
        if (asRatio) dx = (dx - 1) * state.box.width() / 2, dy = (dy - 1) * state.box.height() / 2;
        state.box = state.box.grown(dx, dy);
        return S_OK;
    }
    HRESULT get_Area(double* area) override { return give(area, state.box.width() * state.box.height()); }
    HRESULT get_Centre(IPoint** centre) override {
        return guarded([&] { return give(centre, newPoint(state.box.centre(), state.reference.get())); });
    }
    // The bent edges of a projected envelope count, so it isn't projected by its corners.
    HRESULT Project(ISpatialReference* reference) override {
        if (!reference) return E_POINTER;
        return guarded([&] {
            // The old reference is needed to build the projection, so it is replaced only
            // afterwards. If projecting fails, both the box and the reference are unchanged.
            state.box = projected(state.box, Projection(systemOf(state.reference.get()), systemOf(reference)));
            state.reference = Ref(reference);
        });
    }
};
REGISTER_CLASS(Envelope);

// Multipoints, lines and polygons: many points, in parts or not.
template<class Self, vexaGeometryType type, ShapeKind kind>
struct PointsGeometry : BasicGeometry<Self, IGeometry, type>, IPointCollection, IPointCollectionZ, IZAware, ISegmentCollection, ICurve, IAreaCentre {
    using Lead = BasicGeometry<Self, IGeometry, type>;
    using Interfaces = Answers<Lead, IPointCollection, IPointCollectionZ, IZAware, ISegmentCollection, ICurve, IAreaCentre>;

    // shape.parts holds the index at which each part starts, and shape.z is either empty or holds
    // one height for each point. Whoever adds points has to keep these lists in step with them.
    struct State {
        Shape shape{.kind = kind};
        Ref<ISpatialReference> reference;
        void fields(auto& a) {
            // Points are stored as one flat list of numbers: x, y, x, y. When writing, it is
            // filled here; when reading, the archive fills it, and the points are rebuilt from it
            // below.
            std::vector<double> xy;
            for (const Coord p : shape.points) xy.insert(xy.end(), {p.x, p.y});
            a("Coordinates", xy);
            a("Heights", shape.z);
            a("Parts", shape.parts);
            a("SpatialReference", reference);
            if constexpr (std::remove_cvref_t<decltype(a)>::reading) {
                shape.points.resize(xy.size() / 2);
                for (size_t i = 0; i < shape.points.size(); ++i) shape.points[i] = {xy[2 * i], xy[2 * i + 1]};
            }
        }
        // Tests what a stored shape must fulfil before the other methods can index into it. With 7
        // points, the parts {0, 4} pass, {0, 4, 4} fail because a part would be empty, and {0, 7}
        // fail because the last part would start behind the points.
        void check() const {
            // Starts at -1 so that a first part at 0 counts as ascending and a negative one
            // doesn't.
            int32_t last = -1;
            for (const int32_t part : shape.parts) {
                if (part <= last || static_cast<size_t>(part) >= shape.points.size()) fail(E_FAIL, "The stored shape is damaged.");
                last = part;
            }
            // Lines and polygons that have points need parts, the first of them at point 0.
            // Multipoints and empty shapes must have none.
            const bool needsParts = kind != ShapeKind::multipoint && !shape.points.empty();
            if ((shape.hasZ() && shape.z.size() != shape.points.size()) || needsParts != !shape.parts.empty() || (needsParts && shape.parts[0] != 0))
                fail(E_FAIL, "The stored shape is damaged.");
        }
        Shape toShape() const { return shape; }
        // The kind of the object never changes: a result of another kind is refused before
        // anything is overwritten. An empty result is welcome from any kind and gets this one.
        void fromShape(Shape fresh) {
            if (fresh.kind != kind && !fresh.isEmpty()) fail(E_FAIL, "The result is of another kind than the shape.");
            shape = std::move(fresh);
            shape.kind = kind;
        }
    };
    State state;

    HRESULT get_PointCount(int32_t* count) override { return give(count, state.shape.points.size()); }
    // Hands out a new point with a copy of the numbers, so changing it doesn't change this
    // geometry.
    HRESULT get_Point(int32_t index, IPoint** point) override {
        if (!has(index, 1)) return E_INVALIDARG;
        return guarded([&] {
            const Ref<IPoint> made = newPoint(state.shape.points[static_cast<size_t>(index)], state.reference.get());
            if (state.shape.hasZ()) made->put_Z(state.shape.z[static_cast<size_t>(index)]);
            return give(point, made);
        });
    }
    HRESULT AddPoint(IPoint* point) override {
        if (!point) return E_POINTER;
        WKSPointZ one;
        point->QueryCoords(&one.x, &one.y);
        point->get_Z(&one.z);
        // The way with heights is taken as soon as either side has one: the point itself or the
        // points already here.
        if (!std::isnan(one.z) || state.shape.hasZ()) return AddPoints(1, &one);
        const WKSPoint flat{one.x, one.y};
        return AddPoints(1, &flat);
    }
    HRESULT AddPoints(int32_t count, const WKSPoint* points) override {
        // The height of 0 is used only if the collection keeps heights; otherwise append ignores
        // it.
        return append(count, points, [](const WKSPoint&) { return 0.0; }, false);
    }
    HRESULT AddPoints(int32_t count, const WKSPointZ* points) override {
        return append(count, points, [](const WKSPointZ& p) { return p.z; }, true);
    }
    HRESULT QueryPoints(int32_t first, int32_t count, WKSPoint* points) override {
        if (!points) return E_POINTER;
        if (!has(first, count)) return E_INVALIDARG;
        for (int32_t i = 0; i < count; ++i) points[i] = {at(first + i).x, at(first + i).y};
        return S_OK;
    }
    // Points without heights come back with NaN as z, the same mark that Point uses. The caller's
    // array must have room for `count` points.
    HRESULT QueryPoints(int32_t first, int32_t count, WKSPointZ* points) override {
        if (!points) return E_POINTER;
        if (!has(first, count)) return E_INVALIDARG;
        for (int32_t i = 0; i < count; ++i)
            points[i] = {at(first + i).x, at(first + i).y, state.shape.hasZ() ? state.shape.z[static_cast<size_t>(first + i)] : nan};
        return S_OK;
    }
    // Without points the list of heights is empty and can't show that heights are wanted, so
    // zAware_ remembers it. The flag stands outside State and isn't among the stored fields.
    HRESULT get_ZAware(VARIANT_BOOL* aware) override { return give(aware, state.shape.hasZ() || zAware_); }
    HRESULT put_ZAware(VARIANT_BOOL aware) override {
        return guarded([&] {
            zAware_ = aware != 0;
            // Switching off discards the heights for good: switching on again gives 0 for each
            // point. Switching on when there are heights already keeps them.
            if (!aware) state.shape.z.clear();
            else state.shape.z.resize(state.shape.points.size(), 0.0);
        });
    }

    HRESULT get_PartCount(int32_t* count) override { return give(count, state.shape.partCount()); }
    HRESULT get_Part(int32_t index, IGeometry** part) override {
        if (index < 0 || static_cast<size_t>(index) >= state.shape.partCount()) return E_INVALIDARG;
        return guarded([&] {
            Shape one{.kind = kind};
            one.addPart(state.shape.part(static_cast<size_t>(index)));
            return give(part, newGeometry(one, state.reference.get()));
        });
    }
    // An empty part is refused, since the starts of the parts have to ascend strictly.
    HRESULT AddPart(int32_t count, const WKSPoint* points) override {
        if (count < 1 || !points) return E_INVALIDARG;
        return guarded([&] {
            if (kind == ShapeKind::multipoint) fail(E_NOTIMPL, "Multipoints have no parts.");
            state.shape.addPart({reinterpret_cast<const Coord*>(points), static_cast<size_t>(count)});
            // The new points come without heights, so the list is filled up with 0 to stay as long
            // as that of the points.
            if (state.shape.hasZ()) state.shape.z.resize(state.shape.points.size(), 0.0);
        });
    }
    HRESULT SetRectangle(IEnvelope* envelope) override {
        if (!envelope) return E_POINTER;
        // Only the numbers of the envelope are used, not its reference. fromShape refuses a
        // rectangle that isn't empty in a class of another kind than polygonOf returns.
        return guarded([&] { state.fromShape(polygonOf(boxOf(envelope))); });
    }

    HRESULT get_Length(double* length) override { return give(length, lengthOf(state.shape)); }
    HRESULT get_IsClosed(VARIANT_BOOL* closed) override {
        // No parts means not closed. Otherwise each part has to end exactly where it starts,
        // without tolerance; one open part among several is enough for a no. Parts are never
        // empty, so front and back exist.
        bool all = state.shape.partCount() > 0;
        for (size_t i = 0; i < state.shape.partCount(); ++i) all = all && state.shape.part(i).front() == state.shape.part(i).back();
        return give(closed, all);
    }
    HRESULT Densify(double greatestLength) override {
        return guarded([&] { state.shape = densified(state.shape, greatestLength); });
    }
    HRESULT Generalize(double tolerance) override {
        return guarded([&] { state.shape = generalized(state.shape, tolerance); });
    }
    HRESULT get_Area(double* area) override { return give(area, areaOf(state.shape)); }
    HRESULT get_Centre(IPoint** centre) override {
        return guarded([&] { return give(centre, newPoint(centroidOf(state.shape), state.reference.get())); });
    }

private:
    // Doesn't test the index; callers have to ask `has` first.
    const Coord& at(int32_t i) const { return state.shape.points[static_cast<size_t>(i)]; }
    // The sum is formed in 64 bits: a first of 2147483647 and a count of 1 would overflow in 32. A
    // count of 0 is valid even right behind the last point.
    bool has(int32_t first, int32_t count) const {
        return first >= 0 && count >= 0 && int64_t{first} + count <= static_cast<int64_t>(state.shape.points.size());
    }
    template<class P, class Height>
    HRESULT append(int32_t count, const P* points, Height height, bool withZ) {
        if (count < 0 || (!points && count > 0)) return E_INVALIDARG;
        return guarded([&] {
            Shape& shape = state.shape;
            // The first points of a line or polygon open part 0. Later ones extend the last part,
            // as no new start is entered for them; AddPart is the way to begin another.
            if (shape.parts.empty() && kind != ShapeKind::multipoint && count > 0) shape.parts = {0};
            // Heights that begin late need a value for the points already there. Three flat points
            // followed by one with a height of 5 give the heights 0, 0, 0, 5.
            if ((withZ || zAware_) && !shape.hasZ()) shape.z.resize(shape.points.size(), 0.0);
            // hasZ isn't enough here: in a shape without points the line above leaves the list of
            // heights empty, and the first height would be lost.
            const bool keepsZ = shape.hasZ() || withZ || zAware_;
            for (int32_t i = 0; i < count; ++i) {
                shape.points.push_back({points[i].x, points[i].y});
                if (keepsZ) shape.z.push_back(height(points[i]));
            }
        });
    }
    bool zAware_ = false;
};

class Multipoint final : public Object<Multipoint, PointsGeometry<Multipoint, GeometryMultipoint, ShapeKind::multipoint>> {
public:
    static constexpr Guid clsid = classes::Multipoint;
    static constexpr auto className = "Multipoint";
    // Picks out the two interfaces that come with PointsGeometry but need parts or segments, which
    // a multipoint doesn't have.
    static bool hides(const Guid& id) { return id == ISegmentCollection::iid || id == ICurve::iid; }
};
REGISTER_CLASS(Multipoint);

class Polyline final : public Object<Polyline, PointsGeometry<Polyline, GeometryPolyline, ShapeKind::line>> {
public:
    static constexpr Guid clsid = classes::Polyline;
    static constexpr auto className = "Polyline";
};
REGISTER_CLASS(Polyline);

class Polygon final : public Object<Polygon, PointsGeometry<Polygon, GeometryPolygon, ShapeKind::polygon>> {
public:
    static constexpr Guid clsid = classes::Polygon;
    static constexpr auto className = "Polygon";
};
REGISTER_CLASS(Polygon);

// In the template argument, vexa::GeometryBag is the value of vexaGeometryType; the plain name is
// this class. To the shared operations the bag is one shape, the union of its items.
class GeometryBag final : public Object<GeometryBag, BasicGeometry<GeometryBag, IGeometry, vexa::GeometryBag>, IGeometryCollection> {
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
        // Brings each item from its own reference into that of the bag before uniting them, so a
        // bag may mix references. The union is computed anew at each call, and an item that
        // shapeOf refuses makes it fail.
        Shape toShape() const {
            std::vector<Shape> shapes;
            for (const auto& item : items) shapes.push_back(shapeIn(item.get(), systemOf(reference.get())));
            return unionOf(shapes);
        }
        // The items aren't kept apart: after an operation that stores its result, such as Rotate
        // or Clip, the bag holds a single geometry, or none if the result is empty.
        void fromShape(const Shape& shape) {
            items.clear();
            if (!shape.isEmpty()) items.push_back(newGeometry(shape, reference.get()));
        }
    };
    State state;

    HRESULT get_GeometryCount(int32_t* count) override { return give(count, state.items.size()); }
    // Gives the item itself and not a copy, so changing it changes what the bag's shape will be.
    HRESULT get_Geometry(int32_t index, IGeometry** geometry) override {
        return index >= 0 && static_cast<size_t>(index) < state.items.size() ? give(geometry, state.items[static_cast<size_t>(index)]) : E_INVALIDARG;
    }
    HRESULT AddGeometry(IGeometry* geometry) override {
        if (!geometry) return E_POINTER;
        // The bag shares the geometry with the caller. It isn't projected here; toShape does that
        // when the shape is needed.
        return guarded([&] { state.items.push_back(Ref(geometry)); });
    }
    HRESULT RemoveAll() override {
        state.items.clear();
        return S_OK;
    }
};
REGISTER_CLASS(GeometryBag);

class PlanarAffine final : public Object<PlanarAffine, IPlanarAffine, PersistedInText<PlanarAffine>> {
public:
    static constexpr Guid clsid = classes::PlanarAffine;
    static constexpr auto className = "PlanarAffine";
    static constexpr Versions versions = always;
    struct State {
        // Two rows of three, starting as the identity: x becomes six[0] * x + six[1] * y + six[2],
        // and y becomes six[3] * x + six[4] * y + six[5].
        std::array<double, 6> six{1, 0, 0, 0, 1, 0};
        void fields(auto& a) { a("Coefficients", six); }
    };
    State state;

    HRESULT TransformPoints(VARIANT_BOOL inverse, int32_t count, const WKSPoint* from, WKSPoint* to) override {
        if (count < 0 || (count > 0 && (!from || !to))) return E_INVALIDARG;
        return guarded([&] {
            // The inverse is computed once for all points, and before any output is written.
            const Affine transform = inverse ? affine().inverse() : affine();
            for (int32_t i = 0; i < count; ++i) {
                // The point is read completely before the target is written, so `from` and `to`
                // may be the same array. BasicGeometry::Transform relies on this.
                const Coord p = transform({from[i].x, from[i].y});
                to[i] = {p.x, p.y};
            }
        });
    }
    // The caller's array must have room for six numbers; SetCoefficients reads as many.
    HRESULT GetCoefficients(double* six) override {
        if (!six) return E_POINTER;
        std::copy(state.six.begin(), state.six.end(), six);
        return S_OK;
    }
    HRESULT SetCoefficients(const double* six) override {
        if (!six) return E_POINTER;
        std::copy_n(six, 6, state.six.begin());
        return S_OK;
    }
    HRESULT DefineFromControlPoints(int32_t count, const WKSPoint* from, const WKSPoint* to) override {
        if (count < 0 || !from || !to) return E_INVALIDARG;
        // The coefficients are set only when the fit has succeeded, so a failing one keeps the old
        // transformation.
        return guarded([&] {
            const auto size = static_cast<size_t>(count);
            set(fitAffine({reinterpret_cast<const Coord*>(from), size}, {reinterpret_cast<const Coord*>(to), size}));
        });
    }
    // The shift comes after what the transformation already does. If that doubles x, Move(10, 0)
    // takes 3 to 3 * 2 + 10 = 16, and not to (3 + 10) * 2 = 26.
    HRESULT Move(double dx, double dy) override { return set(Affine{1, 0, dx, 0, 1, dy}.after(affine())), S_OK; }
    // Turns about the origin of the target coordinates, again after the existing steps, so Move
    // and then Rotate differs from Rotate and then Move.
    HRESULT Rotate(double radians) override { return set(Affine::turn({0, 0}, radians * 180 / std::numbers::pi).after(affine())), S_OK; }

private:
    Affine affine() const { return {state.six[0], state.six[1], state.six[2], state.six[3], state.six[4], state.six[5]}; }
    // The order has to match that in affine(), or each Move or Rotate would shuffle the
    // coefficients.
    void set(const Affine& t) { state.six = {t.a, t.b, t.c, t.d, t.e, t.f}; }
};
REGISTER_CLASS(PlanarAffine);

// newGeometry chooses Class by the kind of the shape, so the test of the kind in fromShape passes
// here.
template<class Class>
Ref<IGeometry> filled(const Shape& shape, ISpatialReference* reference) {
    const Ref<Class> made = make<Class>();
    made->state.fromShape(shape);
    made->state.reference = Ref(reference);
    return made;
}

}  // namespace

// No geometry counts as an empty shape. Objects that don't answer to IShaped, such as geometries
// implemented elsewhere, are refused.
Shape shapeOf(IGeometry* geometry) {
    if (!geometry) return {};
    const auto shaped = queryAs<IShaped>(geometry);
    if (!shaped) fail(E_INVALIDARG, "The geometry is of another kind than can be used here.");
    return shaped->shape();
}

Shape shapeIn(IGeometry* geometry, const SpatialReference& system) {
    Shape shape = shapeOf(geometry);
    Ref<ISpatialReference> reference;
    if (geometry) check(geometry->get_SpatialReference(reference.out()));
    const SpatialReference own = systemOf(reference.get());
    // Projects only if both systems are known. Otherwise the coordinates are returned as they are,
    // as if they were in the wanted system already.
    return own.isKnown() && system.isKnown() ? projected(shape, Projection(own, system)) : shape;
}

// Never makes an Envelope: what an envelope's operations return is a point, multipoint, line or
// polygon. A shape of kind none gives null, so callers have to reckon with that.
Ref<IGeometry> newGeometry(const Shape& shape, ISpatialReference* reference) {
    switch (shape.kind) {
        case ShapeKind::point: return filled<Point>(shape, reference);
        case ShapeKind::multipoint: return filled<Multipoint>(shape, reference);
        case ShapeKind::line: return filled<Polyline>(shape, reference);
        case ShapeKind::polygon: return filled<Polygon>(shape, reference);
        case ShapeKind::none: break;
    }
    return nullptr;
}

// Without an envelope this is a default Box2. The reference of the envelope is ignored; where it
// matters, use shapeIn.
Box2 boxOf(IEnvelope* envelope) {
    Box2 box;
    if (envelope) check(envelope->QueryCoords(&box.xMin, &box.yMin, &box.xMax, &box.yMax));
    return box;
}
Ref<IEnvelope> newEnvelope(const Box2& box, ISpatialReference* reference) {
    const Ref<Envelope> made = make<Envelope>();
    made->state.box = box;
    made->state.reference = Ref(reference);
    return made;
}
// The point has no height, as z stays NaN; get_Point adds one afterwards.
Ref<IPoint> newPoint(Coord coord, ISpatialReference* reference) {
    const Ref<Point> made = make<Point>();
    made->state.x = coord.x, made->state.y = coord.y;
    made->state.reference = Ref(reference);
    return made;
}

}  // namespace vexa
