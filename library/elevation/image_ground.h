// The part of the ground that an image shows. The ground may be a terrain or an ellipsoid at some height: the caller
// supplies a function that intersects a ray with it. This class finds ground points, the edge of the visible ground,
// and the image's footprint.
#pragma once

#include "platform/geometry/geodesy.h"

#include <functional>
#include <vector>

namespace vexa {

// Interior and exterior orientation as rays: image point (u, v) has the direction u * axisU + v * axisV + axisW.
struct ImageRays {
    Geocentric position, axisU, axisV, axisW;
    Geocentric directionOf(Coord at) const;  // unit vector
};

class ImageGround {
public:
    // Returns the distance to the ground along a unit vector from the camera, or a non-finite value if there is none.
    using Distance = std::function<double(const Geocentric& direction)>;
    // The edge of the visible ground is found to within `exactness` image units.
    ImageGround(const ImageRays& image, Distance distance, double exactness)
        : image_(image), distance_(std::move(distance)), exactness_(exactness) {}

    Geocentric groundAt(Coord image) const;  // not-a-number if there is no ground
    bool isAt(Coord image) const { return std::isfinite(distance_(image_.directionOf(image))); }

    // Bisects between a point that sees ground and one that doesn't. Both move to the edge, and the ground point there
    // is returned.
    Geocentric lastGround(Coord& seeing, Coord& blind) const;

    // The footprint of the image part `area` as a ring of about `pointCount` points, without repeating the first one.
    // Empty if no corner of the area shows ground.
    std::vector<Geocentric> outline(const Box2& area, int32_t pointCount) const;

private:
    Geocentric groundBeside(Coord from, Coord step) const;

    ImageRays image_;
    Distance distance_;
    double exactness_;
};

}  // namespace vexa
