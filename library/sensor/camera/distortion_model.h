// The lens distortion of a camera in pixels: moves points from the raw image to the image without distortion, and back.
// Two descriptions are accepted, OpenCV's terms in pixels and the terms of block adjustments in film units. Both become
// a KonradyLens.
//
// Points are in image space: x grows with the column, y grows upwards.
#pragma once

#include <vexa/containers.h>

#include "sensor/camera/konrady_lens.h"

namespace vexa {

class DistortionModel {
public:
    DistortionModel() = default;  // the identity
    // Raises E_INVALIDARG when a number that the model needs is missing, and E_FAIL for an unknown model.
    explicit DistortionModel(IPropertySet* parameters);

    bool isIdentity() const { return !moves_; }
    Coord undistorted(Coord raw) const;
    Coord distorted(Coord ideal) const;

private:
    // Converts between pixels and the lens plane, whose origin is the principal point.
    struct Plane {
        Coord middle{}, unit{1, 1};  // the principal point in pixels; the size of a pixel in the lens plane
        Coord fromPixel(Coord p) const { return {(p.x - middle.x) * unit.x, (p.y - middle.y) * unit.y}; }
        Coord toPixel(Coord p) const { return {p.x / unit.x + middle.x, p.y / unit.y + middle.y}; }
    };
    void readPixels(IPropertySet* parameters);
    void readFilm(IPropertySet* parameters);
    Coord upright(Coord p) const;  // undoes the rotation of the scan, see fiducials_
    Coord asScanned(Coord p) const;

    bool moves_ = false;
    Plane rawPlane_, idealPlane_;
    KonradyLens lens_;
    int32_t fiducials_ = 1;  // 1 to 4: the film was scanned after this many quarter turns less one
    double columns_ = 0, rows_ = 0;
};

}  // namespace vexa
