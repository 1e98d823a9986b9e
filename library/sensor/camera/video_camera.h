// A camera whose platform tells anew with each picture where it is and how it lies, as those for video do. What it tells is
// smoothed: it trembles more than aircraft do. The camera has no lens to correct.
//
// Image points count from the upper left corner of the image, y upwards, so that row 5 begins at y = -5.
#pragma once

#include "elevation/image_ground.h"
#include "platform/geometry/vector3.h"
#include "sensor/camera/attitude.h"

namespace vexa {

// Values that are measured again and again while they change: a measurement counts for a fifth, and what is left of it lies
// where the changes so far lead to. Jumps are believed at once.
template<size_t N> struct Tracked {
    static constexpr double newValue = 0.2, newRate = 0.05;
    using Values = std::array<double, N>;
    static constexpr Values unknown = [] {
        Values values{};
        values.fill(std::numeric_limits<double>::quiet_NaN());
        return values;
    }();

    double jump;  // its square
    Values value = unknown, rate = unknown;

    void measure(const Values& measured, double time = 1) {
        Values expected, off;
        double square = 0;
        for (size_t i = 0; i < N; ++i) {
            expected[i] = value[i] + time * rate[i], off[i] = measured[i] - expected[i];
            square += off[i] * off[i];
        }
        const bool follows = square <= jump;
        for (size_t i = 0; i < N; ++i) {
            if (follows) {
                value[i] = expected[i] + newValue * off[i], rate[i] += newRate * off[i] / time;
            } else {  // after the second measurement the rate is known
                rate[i] = std::isnan(rate[i]) ? (measured[i] - value[i]) / time : unknown[i];
                value[i] = measured[i];
            }
        }
    }
};

// What follows from the camera at one moment.
struct VideoView {
    ImageRays rays;
    Vector3 right, up, ahead;  // what a metre means in the image at a depth of 1, and in depth
    Coord principal;

    struct Seen {
        Coord offset;  // from the principal point, for a depth of 1
        double depth;  // not above 0: behind the camera
        Coord at(Coord principal) const { return {principal.x + offset.x / depth, principal.y + offset.y / depth}; }
    };
    Seen seen(const Geocentric& place) const {
        const Vector3 way = minus(place, rays.position);
        return {{dot(way, right), dot(way, up)}, dot(way, ahead)};
    }
};

struct VideoCamera {
    Box2 image{0, -2, 2, 0};
    Coord principal{1, -1};
    Coord halfView{1, 1};  // tangents of half the fields of view
    Quaternion look{0, 0, 0, 1}, platform{0, 0, 0, 1};
    Tracked<3> position{.jump = 1e4};  // in space, metres
    Tracked<4> attitude{.jump = 0.1};  // of the camera among north, east and down at its place
    bool turned = true;                // since the attitude was measured

    // Each answers whether the values are possible; if not, nothing changes.
    bool setImage(const Box2& image, Coord principal);
    bool setFieldOfView(double horizontal, double vertical);
    bool setLook(const Attitude& attitude) { return turn(look, attitude); }
    bool setPlatform(const Attitude& attitude) { return turn(platform, attitude); }

    void forgetTrack();  // where it was and how it lay
    void placeAt(const Geocentric& place) { position.value = place, position.rate = position.unknown; }
    void measureAttitude(double time = 1);  // once for each new one

    VideoView view() const;
    // So that it sees along these rays, from where they begin.
    void lookAlong(const ImageRays& rays);

private:
    bool turn(Quaternion& part, const Attitude& attitude);
};

}  // namespace vexa
