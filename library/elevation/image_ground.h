// What an image shows of the ground, whatever that is made of: a terrain, or the ellipsoid raised to some height. Who makes one
// says how far away the ground is along a direction; where the ground ends in the image, and how the part of it lies that the
// image shows, is found out here.
#pragma once

#include "platform/geometry/geodesy.h"

#include <functional>
#include <vector>

namespace vexa {

// How a camera sees: the ray of the image point (u, v) has the direction u * axisU + v * axisV + axisW.
struct ImageRays {
    Geocentric position, axisU, axisV, axisW;
    Geocentric directionOf(Coord at) const;  // of length 1
};

class ImageGround {
public:
    // For a direction of length 1 from the camera. Not finite: there is no ground.
    using Distance = std::function<double(const Geocentric& direction)>;
    // Where ground ends is found to `exactness`, a part of a pixel.
    ImageGround(const ImageRays& image, Distance distance, double exactness)
        : image_(image), distance_(std::move(distance)), exactness_(exactness) {}

    Geocentric at(Coord image) const;  // not-a-number where there is none
    bool isAt(Coord image) const { return std::isfinite(distance_(image_.directionOf(image))); }

    // The last ground on the way from a point that sees some to one that sees none; both move there.
    Geocentric last(Coord& seeing, Coord& blind) const;

    // About `pointCount` points of the ground around what the part `area` of the image shows, the first not repeated; none when
    // no corner of it sees ground.
    std::vector<Geocentric> outline(const Box2& area, int32_t pointCount) const;

private:
    Geocentric beside(Coord from, Coord step) const;

    ImageRays image_;
    Distance distance_;
    double exactness_;
};

}  // namespace vexa
