// Several cameras on one frame that expose together: which images belong to one exposure, and how each camera is turned against the
// one that looks straightest down.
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
    std::vector<Member> members;  // as the images
    std::vector<Exposure> exposures;
    std::vector<OrientationAngles> boresights;  // degrees

    // A boresight for each image, or else for each camera. Exposures are told apart by half a unit of the map.
    static Rig of(std::span<const RigImage> images, bool boresightPerImage);
};

}  // namespace vexa
