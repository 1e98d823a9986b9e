// The common base of all transformations of the plane. A class only transforms points of doubles; the other operations
// build on that:
//
//     class PlanarAffine final : public Object<PlanarAffine, BasicTransformation<IPlanarAffine>> {
//         HRESULT TransformPointsFF(...) override { ... }
#pragma once

#include <vexa/geometry.h>

#include "platform/com/give.h"
#include "platform/com/object.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

namespace vexa {

template<class Lead> struct BasicTransformation : Lead {
    OBJECT_PART(Lead);

    HRESULT TransformMeasuresFF(vexaTransformDirection direction, int32_t count, const double* from,
                                double* to) override {
        return measures(direction, count, from, to);
    }
    HRESULT TransformMeasuresFI(vexaTransformDirection direction, int32_t count, const double* from,
                                int32_t* to) override {
        return measures(direction, count, from, to);
    }
    HRESULT TransformMeasuresIF(vexaTransformDirection direction, int32_t count, const int32_t* from,
                                double* to) override {
        return measures(direction, count, from, to);
    }
    HRESULT TransformMeasuresII(vexaTransformDirection direction, int32_t count, const int32_t* from,
                                int32_t* to) override {
        return measures(direction, count, from, to);
    }
    HRESULT TransformPointsFI(vexaTransformDirection direction, int32_t count, const WKSPoint* from,
                              int32_t* to) override {
        // A point is read as two doubles in a row. Null is passed on as null so that the check in
        // points can reject it before anything is read through it.
        return points(direction, count, from ? &from->x : nullptr, to);
    }
    HRESULT TransformPointsIF(vexaTransformDirection direction, int32_t count, const int32_t* from,
                              WKSPoint* to) override {
        return points(direction, count, from, to ? &to->x : nullptr);
    }
    HRESULT TransformPointsII(vexaTransformDirection direction, int32_t count, const int32_t* from,
                              int32_t* to) override {
        return points(direction, count, from, to);
    }

private:
    template<class From, class To>
    HRESULT measures(vexaTransformDirection direction, int32_t count, const From* from, To* to) {
        if (count < 0 || lacksArray(count, from, to)) return E_INVALIDARG;
        return guarded([&] {
            const double forward = lengthScale();
            // One factor serves all measures, in either direction. If forward doubles lengths, 6
            // becomes 12 forward and 3 backward.
            const double factor = direction == TransformForward ? forward : 1 / forward;
            for (int32_t i = 0; i < count; ++i) to[i] = number<To>(from[i] * factor);
        });
    }
    template<class From, class To>
    HRESULT points(vexaTransformDirection direction, int32_t count, const From* from, To* to) {
        if (count < 0 || lacksArray(count, from, to)) return E_INVALIDARG;
        return guarded([&] {
            // All points are copied before any is written, so source and target may be the same
            // array. Coordinates stay doubles until the end and are rounded just once, and a
            // failed transformation leaves the target untouched.
            std::vector<WKSPoint> places(static_cast<size_t>(count));
            for (size_t i = 0; i < places.size(); ++i)
                places[i] = {static_cast<double>(from[2 * i]), static_cast<double>(from[2 * i + 1])};
            const HRESULT result = this->TransformPointsFF(direction, count, places.data(), places.data());
            if (failed(result)) return result;
            for (size_t i = 0; i < places.size(); ++i) {
                to[2 * i] = number<To>(places[i].x);
                to[2 * i + 1] = number<To>(places[i].y);
            }
            // Passes on the transformation's own code, so a success other than S_OK isn't lost.
            return result;
        });
    }
    // The scale factor for lengths in the forward direction, measured at the origin of the source plane.
    double lengthScale() {
        WKSPoint p[3]{{0, 0}, {1, 0}, {0, 1}};
        check(this->TransformPointsFF(TransformForward, 3, p, p));
        // The determinant is the factor for areas, and its root the mean factor for lengths.
        // Stretching x by 2 and y by 8 gives 16 and so 4. Subtracting p[0] removes any shift, and
        // the absolute value allows for mirroring.
        return std::sqrt(std::fabs((p[1].x - p[0].x) * (p[2].y - p[0].y) - (p[1].y - p[0].y) * (p[2].x - p[0].x)));
    }
    template<class To> static To number(double value) {
        if constexpr (std::is_floating_point_v<To>) return value;
        using Limits = std::numeric_limits<To>;
        // Not-a-number must be caught first, since converting it to an integer is undefined; it
        // becomes the lowest value. Others are rounded, halves away from zero, and held within the
        // range: 2.5 gives 3, and 3e9 gives 2147483647 for 32 bits.
        return std::isnan(value) ? Limits::min()
                                 : static_cast<To>(std::clamp<double>(std::round(value), Limits::min(), Limits::max()));
    }
};

}  // namespace vexa
