// Overlaps only tell how each image differs from its neighbours. Where all images show more contrast or a warmer tint on
// one side, as away from the sun, each seems to have more than the one before it. From one end of a map to the other this
// would add up to a lot. Real contrasts and tints differ from image to image by chance. So what grows steadily over the map
// is taken for something that all images have in common.
//
// Brightness may really grow over the map, as when half of it shows a brighter day. side_light.h finds out about that.
#pragma once

#include <Eigen/Core>

#include <cstdint>
#include <vector>

namespace vexa {

// Removes what grows steadily from `values`, which has one for each image. `middles` tells where the images lie, in units of
// half a side, and `groups` which of them are connected. Groups with images in `isFixed` stay as they are, because those
// tell the true values.
void removeDrift(std::vector<double>& values, const std::vector<Eigen::Vector2d>& middles,
                 const std::vector<int32_t>& groups, const std::vector<bool>& isFixed);

}  // namespace vexa
