// Several cameras on one frame that expose together. Finds the images of each exposure and the boresight of each
// camera: how it is turned against the camera that looks straight down, or nearly so.
#pragma once

#include "sensor/camera/frame_camera.h"

#include <span>
#include <string>
#include <vector>

namespace vexa {

struct RigImage {
    std::string camera;
    Vector3 centre{};
    Rotation rotation{};  // from the map to the film
};

struct Rig {
    struct Member {
        int32_t exposure = 0, boresight = 0;  // both count from 1
    };
    struct Exposure {
        Vector3 centre{};
        Rotation rotation{};
    };
    std::vector<Member> members;  // one for each image
    std::vector<Exposure> exposures;
    std::vector<OrientationAngles> boresights;  // degrees

    // Images within half a unit of the map belong to one exposure. There is a boresight for each image, or else for
    // each camera.
    static Rig of(std::span<const RigImage> images, bool boresightPerImage);
};

}  // namespace vexa
