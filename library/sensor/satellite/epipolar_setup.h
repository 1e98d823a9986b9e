// Computes the epipolar plane of two images. Satellite images get an affine transform. For frame cameras, ideal cameras
// are rotated so that both look at right angles to their baseline.
#pragma once

#include "platform/geometry/utm.h"
#include "sensor/satellite/frame_matrix.h"
#include "sensor/satellite/stereo_pair.h"

#include <vexa/geometry.h>

namespace vexa {

struct EpipolarSide {
    Ref<IGeodataXform> sensor;  // from image to ground
    Ref<IGeodataXform> plane;   // from image to epipolar plane
    double resolution = 0, heightResolution = 0, baseline = 1;
    std::array<double, 3> centre{};
    FrameMatrix matrix;    // from ground to epipolar plane
    bool isExact = false;  // the matrix has no fitting error
};

// Returns the model of the image `chosenImage` (0 or 1). Satellite images are related in `map`. If it is null, the projected
// reference of one of the transforms is used, or else the UTM zone of the scene. `refine` fits the rows of the second
// image to those of the first. Raises E_INVALIDARG when the sensors can't form a pair.
EpipolarSide epipolarModel(const std::array<StereoImage, 2>& images, size_t chosenImage, ISpatialReference* map,
                           bool refine);

}  // namespace vexa
