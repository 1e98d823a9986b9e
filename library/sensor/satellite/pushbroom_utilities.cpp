// Functions for hosts that work with line scanner scenes themselves: vectors, ellipsoids and times.
#include <vexa/satellite.h>

#include "platform/com/class_entry.h"
#include "platform/core/date.h"
#include "platform/geometry/vector3.h"
#include "sensor/satellite/line_scanner.h"

namespace vexa {
namespace {

constexpr double degree = std::numbers::pi / 180;
constexpr int32_t julianOffset = 2415019;  // from days since 1899-12-30 to the Julian day number

Geocentric vectorOf(const double* v) { return {v[0], v[1], v[2]}; }

class PushbroomUtilities final : public Object<PushbroomUtilities, IPushbroomUtilities> {
public:
    static constexpr Guid clsid = classes::PushbroomUtilities;
    static constexpr auto className = "PushbroomUtilities";

    // A vector of length zero has no direction: the result is left untouched and the call still
    // succeeds. The input is copied first, so result may be the same array as v.
    HRESULT Normalize(const double* v, double* result) override {
        if (!v || !result) return E_INVALIDARG;
        const Vector3 from = vectorOf(v);
        if (lengthOf(from) != 0) std::ranges::copy(unit(from), result);
        return S_OK;
    }
    HRESULT CrossProduct(const double* a, const double* b, double* product) override {
        if (!a || !b || !product) return E_INVALIDARG;
        std::ranges::copy(cross(vectorOf(a), vectorOf(b)), product);
        return S_OK;
    }
    // The azimuth runs from x towards y, in degrees from -180 to 180. A vector without a
    // horizontal part gets azimuth 0 and an elevation of 90 or -90 by the sign of z.
    HRESULT VectorToAngles(const double* v, double* azimuth, double* elevation) override {
        if (!v || !azimuth || !elevation) return E_INVALIDARG;
        const double flat = std::hypot(v[0], v[1]);
        *azimuth = flat > 0 ? std::atan2(v[1], v[0]) / degree : 0;
        *elevation = flat > 0 ? std::atan2(v[2], flat) / degree : v[2] > 0 ? 90 : -90;
        return S_OK;
    }
    HRESULT IntersectEllipsoid(const double* position, const double* direction, double height, double* longitude,
                               double* latitude) override {
        if (!position || !direction || !longitude || !latitude) return E_INVALIDARG;
        // A ray that misses the ellipsoid isn't an error: both results become NaN and the call
        // returns S_OK, so callers have to test the numbers.
        const auto ground = groundOf(vectorOf(position), vectorOf(direction), height);
        *longitude = ground ? ground->x : NAN;
        *latitude = ground ? ground->y : NAN;
        return S_OK;
    }
    HRESULT RotateVector(const double* v, double omega, double phi, double kappa, double* result) override {
        if (!v || !result) return E_INVALIDARG;
        std::ranges::copy(turned(vectorOf(v), omega, phi, kappa), result);
        return S_OK;
    }
    HRESULT GeodeticToGeocentric(double longitude, double latitude, double height, double* x, double* y,
                                 double* z) override {
        if (!x || !y || !z) return E_INVALIDARG;
        const Geocentric point = toGeocentric({longitude, latitude, height});
        *x = point[0];
        *y = point[1];
        *z = point[2];
        return S_OK;
    }
    HRESULT GeocentricToGeodetic(double x, double y, double z, double* longitude, double* latitude,
                                 double* height) override {
        if (!longitude || !latitude || !height) return E_INVALIDARG;
        // Longitudes are returned from 0 up to 360, so -10 becomes 350.
        const Geodetic place = toGeodetic({x, y, z});
        *longitude = place.longitude < 0 ? place.longitude + 360 : place.longitude;
        *latitude = place.latitude;
        *height = place.height;
        return S_OK;
    }
    // Works in two calls on the same object. A call with day returns the Julian day number and
    // remembers that day; seconds isn't written then, even if it is given. A later call with
    // seconds alone counts from the remembered day, so ten seconds past midnight on the following
    // day gives 86410.
    HRESULT ParseTime(const char* text, int32_t* day, double* seconds) override {
        Moment moment;
        if (!text || (!day && !seconds) || !readMoment(text, moment)) return E_INVALIDARG;
        if (day) {
            *day = moment.day + julianOffset;
            referenceDay_ = moment.day;
        } else *seconds = (moment.day - referenceDay_) * 86400.0 + moment.seconds;
        return S_OK;
    }

private:
    // Days since 1899-12-30. Until ParseTime has been asked for a day, seconds count from that
    // date.
    int32_t referenceDay_ = 0;
};
REGISTER_CLASS(PushbroomUtilities);

}  // namespace
}  // namespace vexa
