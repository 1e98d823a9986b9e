/*
 * Gives two cameras common axes: along the line between them, ahead and down. The constructor
 * derives these first, as the views and the focal length depend on them. If it returns early, both
 * views stay empty and the focal length 0, so check the views before using anything else. The pair
 * refers to both cameras, which must outlive it.
 */
#include "dense/generate/rectified_pair.h"

#include "platform/geometry/vector3.h"

#include <algorithm>

namespace vexa {
namespace {

// Pixels become very long beyond this place, some 68 degrees aside.
constexpr double farthest = 2.5;

Vector3 middleRay(const PhotoRays& photo) {
    return unit(photo.rayAt({(photo.columns() - 1) / 2.0, (photo.rows() - 1) / 2.0}));
}

}  // namespace

RectifiedPair::RectifiedPair(const PhotoRays& left, const PhotoRays& right) : left_(left), right_(right) {
    const Vector3 base = minus(right.centre(), left.centre()), view = plus(middleRay(left), middleRay(right));
    base_ = lengthOf(base);
    if (!(base_ > 0)) return;
    alongBase_ = unit(base);
    const Vector3 aside = minus(view, scaled(alongBase_, dot(view, alongBase_)));
    constexpr double leastAside = 0.4;  // of 2, for photos that look straight to the side
    // Two photos that both look 80 degrees towards the base leave 2 * cos(80°) = 0.35 and are
    // refused; at 75 degrees, 0.52 is enough.
    if (!(lengthOf(aside) > leastAside)) return;
    ahead_ = unit(aside);
    down_ = cross(ahead_, alongBase_);
    leftView_ = viewOf(left);
    rightView_ = viewOf(right);

    focalLength_ = INFINITY;
    for (const PhotoRays* photo : {&left, &right}) {
        // Away from its middle, a rectified photo has more pixels for the same angle.
        const double along = std::max(dot(middleRay(*photo), ahead_), 0.1);
        // At an angle, pixels per radian grow by 1/cos² in one direction and 1/cos in the other;
        // the power 1.5 balances their mean. At 60 degrees, 10,000 becomes about 3,536.
        focalLength_ = std::min(focalLength_, photo->focalLength() * std::pow(along, 1.5));
    }
}

Vector3 RectifiedPair::rayAt(Coord place) const {
    return plus(ahead_, plus(scaled(alongBase_, place.x), scaled(down_, place.y)));
}

Box2 RectifiedPair::viewOf(const PhotoRays& photo) const {
    Box2 view;
    constexpr int steps = 32;
    for (int i = 0; i <= steps; ++i)
        for (int k = 0; k <= steps; ++k) {
            const Vector3 ray = photo.rayAt({(photo.columns() - 1.0) * i / steps, (photo.rows() - 1.0) * k / steps});
            const double depth = dot(ray, ahead_);
            // Dividing by a negative depth would mirror rays from behind into the view.
            if (!(depth > 0)) continue;
            const Coord place{dot(ray, alongBase_) / depth, dot(ray, down_) / depth};
            view.add(Coord{std::clamp(place.x, -farthest, farthest), std::clamp(place.y, -farthest, farthest)});
        }
    return view;
}

Vector3 RectifiedPair::groundAt(Coord leftPlace, double disparity) const {
    // The disparity is in units of places, so pixels must be divided by the focal length first. A
    // base of 100 and a disparity of 0.1 give a depth of 1000.
    return plus(left_.centre(), scaled(rayAt(leftPlace), base_ / disparity));
}

}  // namespace vexa
