// A frame camera with everything between its pixels and the map: interior orientation, film correction and local frame.
// A PreparedCamera is made from the properties of a transform, and then moves points for any number of threads.
#pragma once

#include <vexa/camera.h>
#include <vexa/ref.h>
#include <vexa/xforms.h>

#include "sensor/camera/frame_camera.h"

namespace vexa {

// A transform of the plane that is applied to single points. Affine transforms are reduced to their six coefficients,
// which is much faster.
class PlaneXform {
public:
    PlaneXform() = default;
    explicit PlaneXform(IGeodataXform* xform);

    explicit operator bool() const { return !!xform_; }
    void apply(vexaTransformDirection direction, std::span<Coord> points) const;
    // The coefficients of x' = a[0] + a[1] x + a[2] y and y' = a[3] + a[4] x + a[5] y; null when the transform isn't
    // affine.
    const std::array<double, 6>* forward() const { return isPlain_ ? &forward_ : nullptr; }
    bool operator==(const PlaneXform& other) const {
        return xform_ == other.xform_ && isPlain_ == other.isPlain_ && forward_ == other.forward_ &&
               reverse_ == other.reverse_;
    }

private:
    Ref<IGeodataXform> xform_;
    std::array<double, 6> forward_{}, reverse_{};
    bool isPlain_ = false;
};

Coord planeOf(IPoint* point);  // (0, 0) for null
Vector3 placeOf(IPoint* point);
KonradyLens lensOf(IFrameXform5& xform);  // the camera's lens, also when its correction is switched off

struct PreparedCamera {
    FrameCamera camera;
    PlaneXform interior;  // from pixels to film
    PlaneXform correction;
    Ref<IGeodataXform3D> frame;  // from object space to the map
    // The transform gives the camera's place in degrees; `frame` is then a local one in metres.
    bool isInDegrees = false;

    // Reads the transform's present properties. Raises E_FAIL without an interior orientation or a position.
    static PreparedCamera of(IFrameXform5& xform);

    // Moves image points with ground heights to the map, and back. Points that the camera can't see become
    // not-a-number.
    void toMap(std::span<WKSPointZ> points) const;
    void toImage(std::span<WKSPointZ> points) const;
    // The dip of the rays through image points below the horizon, in radians.
    std::vector<double> dipsOf(std::span<const Coord> image) const;
    // Moves image points to the places at the given distances from the camera.
    void toDistance(std::span<WKSPointZ> points, std::span<const double> distances) const;

    // Resection: finds the position and angles with the smallest residuals between the map points and the image points,
    // starting from the present ones. Raises E_FAIL, and changes nothing, when it finds nothing better.
    void resect(std::span<const WKSPointZ> map, std::span<const Coord> image);
    FrameCamera::Pose pose() const;  // in the units and reference of the transform

private:
    struct Ray {
        FrameCamera::Pose pose;
        Coord film;
    };
    std::vector<Ray> raysOf(std::span<const WKSPointZ> points, bool throughAir) const;
};

}  // namespace vexa
