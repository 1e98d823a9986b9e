// Self-calibration: finds the interior orientation of cameras from the images, as far as these determine it. Photos
// that look straight down from one height, for example, fit any focal length.
#pragma once

#include "adjustment_engine/bundle.h"

#include <optional>

namespace vexa {

struct InteriorPart {
    const char* name;
    int begin, end;  // in BundleOptions::Interior
};
inline constexpr InteriorPart focalLengthPart{"focal length", BundleOptions::focalLength, BundleOptions::principalX},
    principalPointPart{"principal point", BundleOptions::principalX, BundleOptions::k1},
    lensPart{"lens", BundleOptions::k1, BundleOptions::interiorCount},
    radialPart{"lens", BundleOptions::k1, BundleOptions::p1};

// Frees a part of a camera's interior, by as much as a real camera may be off.
void release(const InteriorPart& part, const BlockCamera& camera, BundleOptions::Freedom& freedom);

// Many wrong sights can pull focal lengths far away, and the ground with them. Where one has moved by more than 5 %,
// this adjusts the block from its `start` with the told ones. Returns nothing where none has, or where sights, places or
// angles contradict the told ones by more than the change itself is unlikely.
std::optional<Block> withToldFocalLengths(const Block& adjusted, const Block& start, const BundleOptions& options,
                                          const std::vector<BlockCamera>& toldCameras);

struct Unsettled {
    size_t camera;
    const char* part;  // a part that has its first value again, and is fixed in the options now
};
// Adjusts the block, with the cameras that the options leave free. Earlier adjustments may have changed their values:
// `originalCameras` has the original ones. Where the images contradict the first focal length, the new one stays, however rough it
// is.
std::vector<Unsettled> calibrate(Block& block, BundleOptions& options, const std::vector<BlockCamera>& originalCameras);

}  // namespace vexa
