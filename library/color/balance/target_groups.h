// Which images of a mosaic aim at one target. Those far from all others have their own: a single one over all of them would have
// cells so large that woods were told to be as bright as the fields beside them.
#pragma once

#include "color/correction_table.h"
#include "color/image_colors.h"

#include <optional>
#include <span>
#include <vector>

namespace vexa {

struct TargetGroup {
    int32_t subset = 0;                   // of the stored corrections
    std::optional<CorrectionRow> stored;  // what other images aim at already
    Box2 extent;                          // that the target covers
    std::vector<size_t> images;           // their places
};

constexpr double mostCellsOfNew = 65536;  // of the grid of a target
double leastCell(const Box2& extent);     // that such a grid can have there
// As values change evenly from one cell to the next, half of the surroundings of places in the images says as much.
double wishedCell(const MosaicColors& mosaic, std::span<const ImageColors> images, const std::vector<size_t>& places);
bool canGoOn(const TargetSurface& stored, const MosaicColors& mosaic);  // where more images show anything

// Of the images at the places `wanted`. Stored targets take those that they can grow to.
std::vector<TargetGroup> targetGroups(const MosaicColors& mosaic, std::span<const ImageColors> images,
                                      const std::vector<size_t>& wanted, std::vector<CorrectionRow> stored,
                                      bool isGrid);

}  // namespace vexa
