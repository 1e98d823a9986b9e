// Two photos as if one camera had taken both while it moved along its own x axis. What both show then lies in the same
// row, and further to the left in the second photo, the nearer it was.
//
// Places in these rectified photos don't depend on pixels: they are x (to the right) and y (down) of a ray whose depth
// is 1. The disparity of a point is the difference of its x in both photos; its depth is the distance between the
// cameras, divided by the disparity.
#pragma once

#include "dense/generate/photo_rays.h"

namespace vexa {

class RectifiedPair {
public:
    // Both views are empty when the photos tell no heights: when they were taken in the same place, one behind the other,
    // or in opposite directions.
    RectifiedPair(const PhotoRays& left, const PhotoRays& right);

    Coord leftPixelAt(Coord place) const { return left_.pixelOf(rayAt(place)); }
    Coord rightPixelAt(Coord place) const { return right_.pixelOf(rayAt(place)); }
    // What the photos show, apart from parts that are seen too far aside.
    const Box2& leftView() const { return leftView_; }
    const Box2& rightView() const { return rightView_; }
    // With as many pixels for each unit of a place, the rectified photos are as sharp as the less sharp photo.
    double focalLength() const { return focalLength_; }

    Vector3 groundAt(Coord leftPlace, double disparity) const;

private:
    Vector3 rayAt(Coord place) const;
    Box2 viewOf(const PhotoRays& photo) const;

    const PhotoRays &left_, &right_;
    Vector3 alongBase_{}, down_{}, ahead_{};
    double base_ = 0, focalLength_ = 0;
    Box2 leftView_, rightView_;
};

}  // namespace vexa
