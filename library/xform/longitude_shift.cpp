// Shifts longitudes from -180 to 180 into another range of 360 degrees and back, so that rasters across the date line
// aren't split.
#include <vexa/xforms.h>

#include "xform/xform_class.h"

namespace vexa {
namespace {

// Both functions shift a longitude by whole turns of 360 degrees, as few as possible, until it keeps to the limit.
double notAbove(double x, double most) { return x > most ? x - 360 * std::ceil((x - most) / 360) : x; }
// A value on the limit stays: 180 is not above 180, while 190 becomes -170. Each function checks
// one side, so notBelow(-170, 0) gives 190, but notBelow(800, 0) stays 800.
double notBelow(double x, double least) { return x < least ? x + 360 * std::ceil((least - x) / 360) : x; }

// The sign of leftLongitude selects the limit that counts: the maximum if it is negative,
// otherwise the minimum.
struct ShiftState : XformState {
    double leftLongitude = 0, minimum = 0, maximum = 360;
    bool reverse = false;
    ShiftState() { reference = newReference(SpatialReference::fromCode(4326)); }

    void fields(auto& a) {
        a("LeftLongitude", leftLongitude);
        a("SpatialReference", reference, {.type = "SpatialReference"});
        a("ReverseShift", as<int16_t>(reverse), {.since = 2});
        a("Min", minimum, {.since = 3});
        a("Max", maximum, {.since = 3});
    }

    // One direction shifts into the other range and the opposite one returns to -180 to 180. With
    // reverse at its default of false, it is TransformReverse that shifts.
    bool shifts(vexaTransformDirection direction) const { return (direction == TransformForward) == reverse; }
    double movedLongitude(vexaTransformDirection direction, double x) const {
        if (!std::isfinite(x)) return x;
        // The way back needs both limits, since the input may lie on either side: 190 becomes
        // -170, and -190 becomes 170.
        if (!shifts(direction)) return notBelow(notAbove(x, 180), -180);
        // With the default range, -170 becomes 190. With a negative leftLongitude and a maximum of
        // 0, 170 becomes -190.
        return leftLongitude < 0 ? notAbove(x, maximum) : notBelow(x, minimum);
    }
};

class GCSShiftXform final : public XformClass<GCSShiftXform, IGCSShiftXform2> {
public:
    static constexpr Guid clsid = classes::GCSShiftXform;
    static constexpr auto className = "GCSShiftXform";
    static constexpr Versions versions{-1, -1, 1, 1, 2, 2, 2, 2, 3};
    using VersionWord = int32_t;
    using State = ShiftState;
    State state;

    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        // Shifting by 360 makes sense for degrees alone, so projected systems are refused.
        if (!queryAs<IGeographicCoordinateSystem>(reference)) return E_INVALIDARG;
        return BasicXform::putref_SpatialReference(reference);
    }
    HRESULT get_LeftLongitude(double* longitude) override { return give(longitude, state.leftLongitude); }
    HRESULT put_LeftLongitude(double longitude) override {
        if (!std::isfinite(longitude)) return E_INVALIDARG;
        // Rounds to the nearest multiple of 180: 200 gives 180, 270 gives 360 and -100 gives -180.
        // The minimum and maximum don't follow and have to be set by PutLongitudeExtent.
        return state.leftLongitude = std::floor(longitude / 180 + 0.5) * 180, S_OK;
    }
    PROPERTY(VARIANT_BOOL, ReverseShift, state.reverse);
    HRESULT QueryLongitudeExtent(double* minimum, double* maximum) override {
        if (!minimum || !maximum) return E_POINTER;
        return *minimum = state.minimum, *maximum = state.maximum, S_OK;
    }
    HRESULT PutLongitudeExtent(double minimum, double maximum) override {
        return state.minimum = minimum, state.maximum = maximum, S_OK;
    }

    // Without a shift, longitudes outside of the range are still moved into it.
    HRESULT get_IsIdentity(VARIANT_BOOL* identity) override { return give(identity, state.leftLongitude == -180); }
    // Whole turns don't change the size of cells, so the arguments stay untouched.
    HRESULT TransformCellsize(vexaTransformDirection, double*, double*, IEnvelope*) override { return S_OK; }
    // An extent across the end of the target range becomes the whole range.
    HRESULT TransformExtent(vexaTransformDirection direction, IEnvelope* extent) override {
        if (!extent) return E_INVALIDARG;
        return guarded([&] {
            const Box2 box = boxOf(extent);
            if (!box.isEmpty()) {
                const bool fromLeft = state.shifts(direction) && state.leftLongitude >= 0;
                // The longitude at which the target range wraps around.
                const double end = !state.shifts(direction) ? 180 : fromLeft ? state.minimum : state.maximum;
                // Looks for a copy of that end, whole turns away, inside the box. For 170 to 190
                // and an end of 180 it is 180, so the result is -180 to 180. For 10 to 20 it is
                // -180, outside of the box, and both sides are simply moved.
                const double cut = notAbove(notBelow(end, box.xMin), box.xMax);
                double left = state.movedLongitude(direction, box.xMin),
                       right = state.movedLongitude(direction, box.xMax);
                if (cut > box.xMin && cut < box.xMax) {
                    left = fromLeft ? end : end - 360;
                    right = left + 360;
                }
                check(extent->PutCoords(std::min(left, right), box.yMin, std::max(left, right), box.yMax));
            }
            // An empty extent keeps its coordinates but still gets the new reference.
            check(extent->putref_SpatialReference(referenceAfter(direction).get()));
        });
    }
    HRESULT TransformPoints(vexaTransformDirection direction, IPointCollection* points) override {
        // The reference changes after the points have moved, so a failure doesn't label unmoved
        // points with the new one.
        const HRESULT result = BasicXform::TransformPoints(direction, points);
        return failed(result) ? result : guarded([&] { setReference(points, referenceAfter(direction).get()); });
    }

    void move(vexaTransformDirection direction, std::span<Coord> points) const {
        for (Coord& p : points) p.x = state.movedLongitude(direction, p.x);
    }

private:
    Ref<ISpatialReference> referenceAfter(vexaTransformDirection direction) const {
        if (!state.shifts(direction) || !state.reference) return state.reference;
        // The left longitude is set on a copy, because state.reference has to keep describing the
        // unshifted range.
        const Ref<ISpatialReference> shifted = copyOf(state.reference);
        check(shifted->put_LeftLongitude(state.leftLongitude));
        return shifted;
    }
};
REGISTER_CLASS(GCSShiftXform);

}  // namespace
}  // namespace vexa
