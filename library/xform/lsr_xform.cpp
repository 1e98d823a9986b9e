// Transforms between a local tangent frame in metres, which camera models use, and geographic coordinates.
#include <vexa/xforms.h>

#include "platform/geometry/geodesy.h"
#include "xform/xform_class.h"

namespace vexa {
namespace {

using Matrix = std::array<double, 9>;

// The rows of turn are the frame's axes in earth-centred coordinates. Both methods rely on them
// being perpendicular and of unit length.
struct Frame {
    Geocentric centre{};
    Matrix turn{};  // rotates earth-centred offsets into the frame
    Geocentric toFrame(const Geocentric& p) const {
        const double x = p[0] - centre[0], y = p[1] - centre[1], z = p[2] - centre[2];
        return {turn[0] * x + turn[1] * y + turn[2] * z, turn[3] * x + turn[4] * y + turn[5] * z,
                turn[6] * x + turn[7] * y + turn[8] * z};
    }
    Geocentric fromFrame(const Geocentric& p) const {
        Geocentric result = centre;
        // Multiplies by the transposed matrix, reading turn by columns, which for a rotation is
        // the inverse of toFrame.
        for (size_t i = 0; i < 3; ++i) result[i] += turn[i] * p[0] + turn[3 + i] * p[1] + turn[6 + i] * p[2];
        return result;
    }
};

struct LocalState : XformState {
    Ref<IPoint> centre;
    // Used if the centre is not in a geographic system; otherwise frame() derives the axes from
    // the centre.
    Matrix turn{};
    Ellipsoid ellipsoid;
    LocalState() { reference = newReference(SpatialReference::fromCode(4326)); }

    void fields(auto& a) {
        a("SpatialReference", reference, {.forms = inText, .type = "SpatialReference"});
        a("PerspectiveCenter", centre, {.type = "Point"});
        a("RotationMatrix", turn);
        a("Flattening", ellipsoid.flattening);
        a("EquatorialRadius", ellipsoid.semiMajorAxis);
    }

    Frame frame() const {
        // The centre has no default, so transforming before putref_PerspectiveCenter fails with
        // E_PENDING.
        if (!centre) fail(E_PENDING, "The local frame has no centre yet.");
        double x = 0, y = 0, z = 0;
        check(centre->QueryCoords(&x, &y));
        check(centre->get_Z(&z));
        // A centre without a height is taken to lie at height 0, since NaN would spread to each
        // result.
        if (std::isnan(z)) z = 0;
        Ref<ISpatialReference> own;
        check(centre->get_SpatialReference(own.out()));
        // Without a geographic system the coordinates are used directly as earth-centred x, y and
        // z, together with the given rotation.
        if (!own.query<IGeographicCoordinateSystem>()) return {{x, y, z}, turn};
        const double toRadians = std::numbers::pi / 180;
        const double sinX = std::sin(x * toRadians), cosX = std::cos(x * toRadians), sinY = std::sin(y * toRadians),
                     cosY = std::cos(y * toRadians);
        // The rows point east, north and up at the centre. At longitude 0 and latitude 0 they are
        // (0, 1, 0), (0, 0, 1) and (1, 0, 0).
        return {toGeocentric({x, y, z}, ellipsoid),
                {-sinX, cosX, 0, -sinY * cosX, -sinY * sinX, cosY, cosY * cosX, cosY * sinX, sinY}};
    }
};

class LSRXform final : public XformClass<LSRXform, ILSRXform, IGeodataXform3D> {
public:
    static constexpr Guid clsid = classes::LSRXform;
    static constexpr auto className = "LSRXform";
    static constexpr Versions versions = Versions::from(4);
    using State = LocalState;
    State state;

    HRESULT get_PerspectiveCenter(IPoint** centre) override { return give(centre, state.centre); }
    HRESULT putref_PerspectiveCenter(IPoint* centre) override {
        if (!centre) return E_INVALIDARG;
        return guarded([&] {
            // Lets the point carry a height, which frame() reads. This changes the caller's own
            // point.
            if (const auto high = queryAs<IZAware>(centre)) check(high->put_ZAware(VARIANT_TRUE));
            state.centre = Ref(centre);
        });
    }
    HRESULT get_RotationMatrix(VARIANT* nine) override {
        if (!nine) return E_POINTER;
        // Detaching hands the array over to the caller, who has to free it.
        return guarded([&] { *nine = Variant(SafeArray::of(std::span<const double>(state.turn))).detach(); });
    }
    HRESULT put_RotationMatrix(const VARIANT* nine) override {
        // Nothing is converted: the array must hold doubles, nine of them, in rows. The old
        // rotation stays if the check fails.
        if (!nine || nine->vt != (VT_ARRAY | VT_R8)) return E_INVALIDARG;
        return guarded([&] {
            const std::span<const double> values = elementsOf<double>(arrayOf(*nine));
            if (values.size() != state.turn.size()) fail(E_INVALIDARG, "The rotation doesn't have nine values.");
            std::copy(values.begin(), values.end(), state.turn.begin());
        });
    }
    PROPERTY(double, Flattening, state.ellipsoid.flattening);
    PROPERTY(double, EquatorialRadius, state.ellipsoid.semiMajorAxis);

    HRESULT Transform3D(vexaTransformDirection direction, int32_t count, WKSPointZ* points) override {
        if (lacksArray(count, points)) return E_POINTER;
        return guarded([&] { moveWithGivenHeights(direction, coordsOf(count, points)); });
    }

    // Points without heights are taken at height 0, in the frame's plane going forward and on the
    // ellipsoid in reverse. The resulting heights are dropped, so going there and back doesn't
    // return exactly to the start away from the centre.
    void move(vexaTransformDirection direction, std::span<Coord> points) const {
        std::vector<WKSPointZ> high;
        for (const Coord p : points) high.push_back({p.x, p.y, 0});
        moveWithGivenHeights(direction, high);
        for (size_t i = 0; i < points.size(); ++i) points[i] = {high[i].x, high[i].y};
    }

private:
    void moveWithGivenHeights(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
        // Built once per call, so the points share it and a changed centre, rotation or ellipsoid
        // takes effect with the next call.
        const Frame frame = state.frame();
        for (WKSPointZ& p : points) {
            // NaN in x marks a point without a place, which is left as it is.
            if (std::isnan(p.x)) continue;
            if (direction == TransformForward) {
                // Forward leads from the local frame through earth-centred coordinates to
                // longitude, latitude and height; the other branch takes the same way back.
                const Geodetic place = toGeodetic(frame.fromFrame({p.x, p.y, p.z}), state.ellipsoid);
                p = {place.longitude, place.latitude, place.height};
            } else {
                const Geocentric local = frame.toFrame(toGeocentric({p.x, p.y, p.z}, state.ellipsoid));
                p = {local[0], local[1], local[2]};
            }
        }
    }
};
REGISTER_CLASS(LSRXform);

}  // namespace
}  // namespace vexa
