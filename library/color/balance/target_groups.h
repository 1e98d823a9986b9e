// Divides the images of a mosaic into groups that share a target. Images far away from all others get a target of their
// own: the cells of a single grid over all would be so large that forests got the brightness of the fields beside them.
#pragma once

#include "color/correction_table.h"
#include "color/image_colors.h"

#include <optional>
#include <span>
#include <vector>

namespace vexa {

struct TargetGroup {
    int32_t subset = 0;                         // number of the group among the stored corrections
    std::optional<CorrectionRow> storedTarget;  // the target that earlier images were adjusted to
    Box2 extent;                                // the area that the target covers
    std::vector<size_t> images;                 // indices in the survey
};

constexpr double mostCellsOfNew = 65536;  // the most cells in the grid of a new target
double leastCell(const Box2& extent);     // the smallest cell size with which such a grid covers the extent
// The cell size at which a target keeps the detail that images are measured with: half the width of their averaging
// window, as values are interpolated between cells.
double wishedCell(const MosaicColors& mosaic, std::span<const ImageColors> images, const std::vector<size_t>& places);
// Whether a stored target can be extended to new images.
bool canExtendTarget(const TargetSurface& stored, const MosaicColors& mosaic);

// Groups the images with the indices `wanted`. An image joins a stored target if that can grow far enough.
std::vector<TargetGroup> targetGroups(const MosaicColors& mosaic, std::span<const ImageColors> images,
                                      const std::vector<size_t>& wanted, std::vector<CorrectionRow> stored,
                                      bool isGrid);

}  // namespace vexa
