// The range-Doppler model of a radar image: computes line and sample of a place on the earth, and back, from the orbit,
// the time of each line and the range of each sample. A place appears in the line at whose time the satellite neither
// approaches it nor moves away from it (zero Doppler).
//
// The model is immutable and knows no terrain. Any number of threads may share it.
#pragma once

#include "sensor/radar/orbit.h"
#include "sensor/radar/range_scale.h"

#include <limits>
#include <optional>

namespace vexa {

constexpr double lightSpeed = 299792458;  // m/s

struct RangeDopplerScene {
    Orbit orbit;                                 // in the same time scale as the lines
    double firstLineTime = 0, lineInterval = 0;  // in seconds; the interval is negative when later lines are older
    int32_t lines = 0, samples = 0;
    double slantRange = 0;                         // of sample 0, in metres
    double sampleSpacing = 0;                      // in metres, in slant range or ground range
    std::vector<RangeScale::Record> groundScales;  // empty: samples are in slant range
    std::optional<bool> looksRight;                // if unknown, the antenna is taken to look right
};

class RangeDopplerModel {
public:
    explicit RangeDopplerModel(RangeDopplerScene scene);  // raises E_FAIL for an incomplete scene

    struct Pixel {
        double line, sample;  // counted from the centre of the first pixel
        double time, range;   // when the satellite passed the place, and its distance then
        bool isKnown() const { return line == line; }
    };
    // The pixel is unknown (isKnown() is false) where the recording doesn't pass the place or the antenna looks to the
    // other side. `nearestTime` is the time at which a neighbouring place was seen, which shortens the search; it is replaced
    // by the time of this place.
    Pixel toImage(const Geocentric& ground, double& nearestTime) const;
    Pixel toImage(const Geocentric& ground) const {
        double near = middle_;
        return toImage(ground, near);
    }

    // The place of a pixel at a height above the ellipsoid; empty when the ray doesn't reach that height.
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
    double earliest_, latest_;  // the times at which places are searched for
};

}  // namespace vexa
