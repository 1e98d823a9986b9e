// Makes the common plane of two images: from satellites by their polynomials, or from cameras, which are first turned so that
// both look across the line between them.
#pragma once

#include "platform/geometry/utm.h"
#include "sensor/satellite/frame_matrix.h"
#include "sensor/satellite/stereo_pair.h"

#include <vexa/geometry.h>

namespace vexa {

struct EpipolarSide {
    Ref<IGeodataXform> sensor;  // from its image to the ground
    Ref<IGeodataXform> plane;   // from its image to the common plane
    double resolution = 0, heightResolution = 0, baseline = 1;
    std::array<double, 3> centre{};
    FrameMatrix matrix;    // from the ground to the plane
    bool isExact = false;  // the matrix is all there is to it
};

// The model of one of the two images. Satellites' images meet in the reference `map`; without one, in that of the transforms if
// they have one in common, else in the UTM zone below. `refine` brings the second image's rows still closer to the first's.
// Raises E_INVALIDARG for sensors that make no pair.
EpipolarSide epipolarModel(const std::array<StereoImage, 2>& images, size_t chosen, ISpatialReference* map,
                           bool refine);

}  // namespace vexa
