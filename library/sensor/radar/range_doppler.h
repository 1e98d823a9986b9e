// Where a place on the earth lies in a radar image, and the other way round: from the satellite's orbit, the time of each
// line and the range of each sample. A place shows up in the line at whose time the satellite flies neither towards it nor
// away from it (zero Doppler).
//
// The model holds no heights and no state: it is made once and serves any number of threads.
#pragma once

#include "sensor/radar/orbit.h"
#include "sensor/radar/range_scale.h"

#include <limits>
#include <optional>

namespace vexa {

constexpr double lightSpeed = 299792458;  // m/s

struct RangeDopplerScene {
    Orbit orbit;                                 // its times are those of the lines
    double firstLineTime = 0, lineInterval = 0;  // in seconds; a negative interval where later lines are older
    int32_t lines = 0, samples = 0;
    double slantRange = 0;                         // of sample 0, in metres
    double sampleSpacing = 0;                      // in metres, along the slant or the ground
    std::vector<RangeScale::Record> groundScales;  // none: samples lie along the slant
    std::optional<bool> looksRight;                // where it isn't known, rays go to the right
};

class RangeDopplerModel {
public:
    explicit RangeDopplerModel(RangeDopplerScene scene);  // raises E_FAIL for what makes no image

    struct Pixel {
        double line, sample;  // fractions count from the middle of a pixel
        double time, range;   // when the satellite passed the place, and how far away
        bool isKnown() const { return line == line; }
    };
    // Not known where the satellite's recording doesn't pass the place, or looks to its other side. `near` is the time of a
    // neighbour, which makes the search short; it becomes that of this place.
    Pixel toImage(const Geocentric& ground, double& near) const;
    Pixel toImage(const Geocentric& ground) const {
        double near = middle_;
        return toImage(ground, near);
    }

    // The place at a height above the ellipsoid; none when the ray passes it.
    std::optional<Geodetic> toGround(double line, double sample, double height) const;
    std::optional<Geodetic> toGroundAt(double time, double slantRange, double height) const;

    double timeOf(double line) const { return scene_.firstLineTime + line * scene_.lineInterval; }
    double slantRangeOf(double sample, double time) const;
    double middleTime() const { return middle_; }

private:
    const RangeScale& scaleAt(double time) const;

    RangeDopplerScene scene_;
    std::vector<RangeScale> scales_;
    double middle_;
};

}  // namespace vexa
