// What the lens of a camera makes of a picture, in pixels: where a pixel of the raw image lies in the one without distortion,
// and back. Cameras come described in two ways, by the terms of OpenCV in pixels and by those of adjustments in units of the
// film; behind both is the same lens.
//
// Points are those of image space: x goes right by columns, y goes up.
#pragma once

#include <vexa/containers.h>

#include "sensor/camera/konrady_lens.h"

namespace vexa {

class DistortionModel {
public:
    DistortionModel() = default;  // changes nothing
    // E_INVALIDARG when a number is missing that the model needs, E_FAIL for a model that isn't known.
    explicit DistortionModel(IPropertySet* parameters);

    bool isIdentity() const { return !moves_; }
    Coord undistorted(Coord raw) const;
    Coord distorted(Coord ideal) const;

private:
    // From pixels to the plane of the lens, whose middle is the principal point.
    struct Plane {
        Coord middle{}, unit{1, 1};  // the principal point in pixels; what a pixel measures
        Coord fromPixel(Coord p) const { return {(p.x - middle.x) * unit.x, (p.y - middle.y) * unit.y}; }
        Coord toPixel(Coord p) const { return {p.x / unit.x + middle.x, p.y / unit.y + middle.y}; }
    };
    void readPixels(IPropertySet* parameters);
    void readFilm(IPropertySet* parameters);
    Coord upright(Coord p) const;  // as the fiducials have it
    Coord asScanned(Coord p) const;

    bool moves_ = false;
    Plane raw_, ideal_;
    KonradyLens lens_;
    int32_t fiducials_ = 1;  // 2, 3 and 4: the film was scanned after so many quarter turns, less one
    double columns_ = 0, rows_ = 0;
};

}  // namespace vexa
