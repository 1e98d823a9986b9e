// A frame camera with all that stands between its pixels and the map: the interior orientation, a correction of the film and a
// local frame. It is made once of a transform's properties, and then moves points for any number of threads.
#pragma once

#include <vexa/camera.h>
#include <vexa/ref.h>
#include <vexa/xforms.h>

#include "sensor/camera/frame_camera.h"

namespace vexa {

// A transform of the plane that is called point by point: plain coefficients where it has some.
class PlaneXform {
public:
    PlaneXform() = default;
    explicit PlaneXform(IGeodataXform* xform);

    explicit operator bool() const { return !!xform_; }
    void apply(vexaTransformDirection direction, std::span<Coord> points) const;
    // x is a[0] + x a[1] + y a[2], y is a[3] + x a[4] + y a[5]; null for other transforms.
    const std::array<double, 6>* forward() const { return plain_ ? &forward_ : nullptr; }
    bool operator==(const PlaneXform& other) const {
        return xform_ == other.xform_ && plain_ == other.plain_ && forward_ == other.forward_ &&
               reverse_ == other.reverse_;
    }

private:
    Ref<IGeodataXform> xform_;
    std::array<double, 6> forward_{}, reverse_{};
    bool plain_ = false;
};

Coord planeOf(IPoint* point);  // null lies at 0
Vector3 placeOf(IPoint* point);
KonradyLens lensOf(IFrameXform5& xform);  // whether or not it is applied

struct PreparedCamera {
    FrameCamera camera;
    PlaneXform interior;  // pixels to film
    PlaneXform correction;
    Ref<IGeodataXform3D> frame;  // from the object space to the map
    bool isInDegrees = false;    // the transform tells the camera's place so; the frame is one in metres around it

    // As the transform has it now. Raises E_FAIL when it has no interior orientation or no position.
    static PreparedCamera of(IFrameXform5& xform);

    // Image points with the heights of their ground to the map, and back. What the camera doesn't see becomes not-a-number.
    void toMap(std::span<WKSPointZ> points) const;
    void toImage(std::span<WKSPointZ> points) const;
    // By which angles the rays of image points fall, in radians: 0 along the horizon.
    std::vector<double> fallsOf(std::span<const Coord> image) const;
    // To places at these distances from the camera.
    void toDistance(std::span<WKSPointZ> points, std::span<const double> distances) const;

    // Takes on the position and the angles that bring its picture of the map points closest to the image points. Raises
    // E_FAIL, and stays as it is, when there is nothing better near them.
    void resect(std::span<const WKSPointZ> map, std::span<const Coord> image);
    FrameCamera::Pose pose() const;  // as the transform tells it

private:
    struct Ray {
        FrameCamera::Pose pose;
        Coord film;
    };
    std::vector<Ray> raysOf(std::span<const WKSPointZ> points, bool throughAir) const;
};

}  // namespace vexa
