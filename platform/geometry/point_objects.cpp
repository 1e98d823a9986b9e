/*
 * Implements the point and envelope objects, and the functions with which other code makes them
 * and reads boxes out of them. Both keep plain numbers in their state, with not-a-number for a
 * missing height, and convert it to a Shape and back through toShape and fromShape. boxIn is the
 * central step for envelopes in different references: Union, Intersect and boxesIn go through it
 * before they combine or compare coordinates.
 */
#include "platform/geometry/basic_geometry.h"

namespace vexa {
namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

class Point final : public Object<Point, BasicGeometry<Point, IPoint, GeometryPoint>, IZAware> {
public:
    static constexpr Guid clsid = classes::Point;
    static constexpr auto className = "Point";
    struct State {
        double x = nan, y = nan, z = nan;
        bool zAware = false;
        Ref<ISpatialReference> reference;
        void fields(auto& a) {
            a("X", x);
            a("Y", y);
            a("Z", z);
            a("HasZ", zAware);
            a("SpatialReference", reference);
        }
        // A point may be aware of heights and still lack one; then its shape carries not-a-number
        // as z. A height that is set makes the point aware without the flag.
        bool hasZ() const { return zAware || !std::isnan(z); }
        Shape toShape() const {
            if (std::isnan(x)) return {.kind = ShapeKind::point};
            Shape shape = pointShape({x, y});
            if (hasZ()) shape.z = {z};
            return shape;
        }
        // Leaves the flag and the reference as they are, so a point with the flag stays aware when
        // the shape has no heights.
        void fromShape(const Shape& shape) {
            x = shape.isEmpty() ? nan : shape.points[0].x;
            y = shape.isEmpty() ? nan : shape.points[0].y;
            z = shape.hasZ() ? shape.z[0] : nan;
        }
    };
    State state;

    HRESULT QueryCoords(double* x, double* y) override {
        if (!x || !y) return E_POINTER;
        *x = state.x;
        *y = state.y;
        return S_OK;
    }
    HRESULT PutCoords(double x, double y) override { return state.x = x, state.y = y, S_OK; }
    PROPERTY(double, X, state.x);
    PROPERTY(double, Y, state.y);
    PROPERTY(double, Z, state.z);

    HRESULT get_ZAware(VARIANT_BOOL* aware) override { return give(aware, state.hasZ()); }
    HRESULT put_ZAware(VARIANT_BOOL aware) override {
        state.zAware = aware != 0;
        // The flag alone wouldn't do: with a height left, hasZ would still be true.
        if (!aware) state.z = nan;
        return S_OK;
    }
    HRESULT get_ZSimple(VARIANT_BOOL* simple) override { return give(simple, !std::isnan(state.z)); }
};
REGISTER_CLASS(Point);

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
        void fromShape(const Shape& shape) {
            box = extentOf(shape);
            // toShape hands over no heights, so a shape that comes back without them must not
            // erase the range.
            if (shape.hasZ()) std::tie(zMin, zMax) = heightsOf(shape);
        }
    };
    State state;

    HRESULT QueryCoords(double* xMin, double* yMin, double* xMax, double* yMax) override {
        if (!xMin || !yMin || !xMax || !yMax) return E_POINTER;
        *xMin = state.box.xMin;
        *yMin = state.box.yMin;
        *xMax = state.box.xMax;
        *yMax = state.box.yMax;
        return S_OK;
    }
    HRESULT PutCoords(double xMin, double yMin, double xMax, double yMax) override {
        return state.box = {xMin, yMin, xMax, yMax}, S_OK;
    }
    PROPERTY(double, XMin, state.box.xMin);
    PROPERTY(double, YMin, state.box.yMin);
    PROPERTY(double, XMax, state.box.xMax);
    PROPERTY(double, YMax, state.box.yMax);
    HRESULT get_Width(double* width) override { return give(width, state.box.width()); }
    // Width moves the right edge and height the lower one, so the upper left corner stays: from
    // 0..10 both ways, a width and a height of 4 give x 0..4 and y 6..10.
    HRESULT put_Width(double width) override { return state.box.xMax = state.box.xMin + width, S_OK; }
    HRESULT get_Height(double* height) override { return give(height, state.box.height()); }
    HRESULT put_Height(double height) override { return state.box.yMin = state.box.yMax - height, S_OK; }
    HRESULT QueryZ(double* zMin, double* zMax) override {
        if (!zMin || !zMax) return E_POINTER;
        *zMin = state.zMin;
        *zMax = state.zMax;
        return S_OK;
    }
    HRESULT PutZ(double zMin, double zMax) override { return state.zMin = zMin, state.zMax = zMax, S_OK; }

    using BasicGeometry::Intersect;
    using BasicGeometry::Union;
    // The using declarations keep the overloads of the base class visible, which these two would
    // hide. When boxIn fails, the box is unchanged.
    HRESULT Union(IEnvelope* other) override {
        return other ? guarded([&] { state.box.add(boxIn(other, reference())); }) : E_POINTER;
    }
    HRESULT Intersect(IEnvelope* other) override {
        return other ? guarded([&] { state.box = state.box.intersection(boxIn(other, reference())); }) : E_POINTER;
    }
    HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) override {
        // A ratio becomes a margin for each side: for a width of 10 and dx = 1.5, it is 0.5 * 10 /
        // 2 = 2.5, and the new width is 15.
        if (asRatio) {
            dx = (dx - 1) * state.box.width() / 2;
            dy = (dy - 1) * state.box.height() / 2;
        }
        state.box = state.box.grown(dx, dy);
        return S_OK;
    }
    HRESULT get_Area(double* area) override { return give(area, state.box.width() * state.box.height()); }
    HRESULT get_Centre(IPoint** centre) override { return get_CentrePoint(centre); }
};
REGISTER_CLASS(Envelope);

}  // namespace

Box2 boxOf(IEnvelope* envelope) {
    Box2 box;
    if (envelope) check(envelope->QueryCoords(&box.xMin, &box.yMin, &box.xMax, &box.yMax));
    return box;
}
Box2 boxIn(IEnvelope* envelope, ISpatialReference* reference) {
    Ref<ISpatialReference> own;
    if (envelope) check(envelope->get_SpatialReference(own.out()));
    const bool spaces = queryAs<ILocalCoordinateSystem>(own.get()) || queryAs<ILocalCoordinateSystem>(reference);
    // Coordinates are taken over unchanged when a reference is missing or a system is unknown.
    // Local coordinate systems are exempt from the second test: one on either side is enough to
    // try the projection.
    if (!own || !reference || (!spaces && (!systemOf(own.get()).isKnown() || !systemOf(reference).isKnown())))
        return boxOf(envelope);
    // Project changes the envelope it is called on, so a copy spares the caller's one.
    const Ref<IEnvelope> copy = newEnvelope(boxOf(envelope), own.get());
    check(copy->Project(reference));
    return boxOf(copy.get());
}
std::vector<Box2> boxesIn(IEnvelope* envelope, ISpatialReference* reference, const Box2& fullExtent) {
    std::vector<Box2> boxes{boxIn(envelope, reference)};
    // A copy and not a reference, as push_back may move the elements.
    const Box2 box = boxes[0];
    const SpatialReference system = systemOf(reference);
    if (!system.isGeographic() || box.isEmpty()) return boxes;
    // Longitudes repeat after a full turn, so the box is also wanted where it overlaps the full
    // extent one or two turns away: 170..190 in an extent of -180..180 also gives -190..-170. The
    // unshifted box comes first, even when it lies outside the extent.
    for (const int turns : {-2, -1, 1, 2}) {
        const double by = turns * 360 / system.degreesPerUnit();
        if (box.xMin + by < fullExtent.xMax && box.xMax + by > fullExtent.xMin)
            boxes.push_back({box.xMin + by, box.yMin, box.xMax + by, box.yMax});
    }
    return boxes;
}
Ref<IEnvelope> newEnvelope(const Box2& box, ISpatialReference* reference) {
    const Ref<Envelope> made = make<Envelope>();
    made->state.box = box;
    made->state.reference = Ref(reference);
    return made;
}
Ref<IPoint> newPoint(Coord coord, ISpatialReference* reference) { return newPoint(coord, nan, reference); }
// Not-a-number as z makes a point without heights, as the flag stays unset; any other z makes it
// aware.
Ref<IPoint> newPoint(Coord coord, double z, ISpatialReference* reference) {
    const Ref<Point> made = make<Point>();
    made->state.x = coord.x;
    made->state.y = coord.y;
    made->state.z = z;
    made->state.reference = Ref(reference);
    return made;
}

}  // namespace vexa
