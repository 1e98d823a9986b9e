// A video camera, whose platform reports its position and attitude with each picture. The reports are noisier than the
// movement of an aircraft, so they are smoothed. Lens distortion isn't modelled.
//
// The origin of image points is the upper left corner of the image. y grows upwards, so that row 5 begins at y = -5.
#pragma once

#include "elevation/image_ground.h"
#include "platform/geometry/vector3.h"
#include "sensor/camera/attitude.h"

namespace vexa {

// An alpha-beta filter for values that are measured again and again while they change. The result is a weighted mean of
// the measurement (one fifth) and the value predicted by the rate of change so far. A jump resets the filter.
template<size_t N> struct Tracked {
    static constexpr double newValue = 0.2, newRate = 0.05;
    using Values = std::array<double, N>;
    static constexpr Values unknownValues = [] {
        Values values{};
        values.fill(std::numeric_limits<double>::quiet_NaN());
        return values;
    }();

    double jump;  // squared; a larger deviation from the prediction is a jump
    Values value = unknownValues, rate = unknownValues;

    void measure(const Values& newValues, double time = 1) {
        Values expectedValues, differences;
        double square = 0;
        for (size_t i = 0; i < N; ++i) {
            expectedValues[i] = value[i] + time * rate[i];
            differences[i] = newValues[i] - expectedValues[i];
            square += differences[i] * differences[i];
        }
        const bool follows = square <= jump;
        for (size_t i = 0; i < N; ++i) {
            if (follows) {
                value[i] = expectedValues[i] + newValue * differences[i];
                rate[i] += newRate * differences[i] / time;
            } else {  // the first rate takes two measurements, and a jump resets it
                rate[i] = std::isnan(rate[i]) ? (newValues[i] - value[i]) / time : unknownValues[i];
                value[i] = newValues[i];
            }
        }
    }
};

// Projection of the camera at one moment, derived from its position and attitude.
struct VideoView {
    ImageRays rays;
    Vector3 right, up, viewDirection;  // ahead: the view direction; right and up: scaled to pixels at a depth of 1
    Coord principal;

    struct Seen {
        Coord offset;  // from the principal point, at a depth of 1
        double depth;  // 0 or less: behind the camera
        Coord pixelFrom(Coord principal) const {
            return {principal.x + offset.x / depth, principal.y + offset.y / depth};
        }
    };
    Seen offsetOf(const Geocentric& place) const {
        const Vector3 offset = minus(place, rays.position);
        return {{dot(offset, right), dot(offset, up)}, dot(offset, viewDirection)};
    }
};

struct VideoCamera {
    Box2 image{0, -2, 2, 0};
    Coord principal{1, -1};
    Coord halfView{1, 1};  // tangents of half the angles of view
    Quaternion look{0, 0, 0, 1}, platform{0, 0, 0, 1};
    Tracked<3> position{.jump = 1e4};  // geocentric, in metres
    Tracked<4> attitude{.jump = 0.1};  // of the camera relative to north, east and down at its position
    bool hasTurned = true;             // the angles have changed since the attitude was last measured

    // Each setter returns whether the values are valid. Invalid ones change nothing.
    bool setImage(const Box2& image, Coord principal);
    bool setFieldOfView(double horizontal, double vertical);
    bool setLook(const Attitude& attitude) { return turn(look, attitude); }
    bool setPlatform(const Attitude& attitude) { return turn(platform, attitude); }

    void forgetTrack();  // forgets position, attitude and their rates
    void placeAt(const Geocentric& place) { position.value = place, position.rate = position.unknownValues; }
    void measureAttitude(double time = 1);  // to be called once for each new report

    VideoView view() const;
    // Sets position and attitude from the origin and directions of rays.
    void lookAlong(const ImageRays& rays);

private:
    bool turn(Quaternion& part, const Attitude& attitude);
};

}  // namespace vexa
