// A photo's camera as the option file describes it: the rays through its pixels, and the pixels that show a direction.
// Pixels count from the centre of the first one to the right and down.
#pragma once

#include "platform/core/json.h"
#include "sensor/camera/frame_camera.h"

namespace vexa {

class PhotoRays {
public:
    // `model` has the camera as `sensorJson` writes it. Raises E_INVALIDARG when it lacks something.
    PhotoRays(const Json& model, int32_t columns, int32_t rows);

    const Vector3& centre() const { return camera_.position; }
    int32_t columns() const { return columns_; }
    int32_t rows() const { return rows_; }
    double focalLength() const { return camera_.focalLength / pixel_; }  // in pixels

    Vector3 rayAt(Coord pixel) const;         // of any length
    Coord pixelOf(const Vector3& ray) const;  // not-a-number behind the camera

private:
    FrameCamera camera_;
    FrameCamera::Pose pose_;         // as seen from the camera itself
    std::array<double, 6> film_{};   // affine, from image coordinates to the film
    std::array<double, 6> image_{};  // and back
    double pixel_ = 0;               // its size on the film
    int32_t columns_, rows_;
};

}  // namespace vexa
