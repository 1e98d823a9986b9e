/*
 * Sorts images into groups that each get one target. `targetGroups` first offers each image to the
 * stored targets and picks the one whose area grows least, within a limit on cells. Images that
 * fit none form a new group, which `divide` cuts at wide gaps if the target is a grid. Groups
 * without images are dropped, and new ones get numbers after all stored ones.
 */
#include "color/balance/target_groups.h"

#include "color/measure_image.h"
#include "raster/band_place.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace vexa {
namespace {

constexpr int64_t mostCells = 1 << 20, mostValues = 1 << 24;  // limits for a stored target that grows with new images

// Splits the images recursively at the widest gap between them, until the cells of each group's grid are small enough.
void divide(const MosaicColors& mosaic, std::span<const ImageColors> images, TargetGroup group,
            std::vector<TargetGroup>& groups) {
    for (const size_t image : group.images) group.extent.add(images[image].extent);
    const double cell = leastCell(group.extent);
    // Already fine enough: the cell limit allows the wished detail, so both axes are skipped and
    // the group stays whole.
    const bool isFine = cell <= wishedCell(mosaic, images, group.images);
    std::vector<size_t> order;  // of the images, sorted along one axis
    size_t cutIndex = 0;
    double largestGain = 0;
    for (const auto& [least, greatest] : {std::pair(&Box2::xMin, &Box2::xMax), {&Box2::yMin, &Box2::yMax}}) {
        if (isFine) break;
        std::vector<size_t> sortedImages = group.images;
        std::ranges::sort(sortedImages, {}, [&](size_t image) { return images[image].extent.*least; });
        double end = images[sortedImages[0]].extent.*greatest;
        const double gainBefore = largestGain;
        for (size_t i = 1; i < sortedImages.size(); ++i) {
            const Box2& extent = images[sortedImages[i]].extent;
            // Measured from the furthest end of all images before, not of the last one: after 0 to
            // 10 and 2 to 5, an image from 30 to 40 leaves a room of 20, not 25.
            const double room = extent.*least - end;
            // Cells across a narrow gap would influence each other, so a gap has to be two cells wide. Cuts into equal
            // halves are preferred, as they need fewer steps.
            if (const double gain = room * static_cast<double>(std::min(i, sortedImages.size() - i));
                room > 2 * cell && gain > largestGain) {
                largestGain = gain;
                cutIndex = i;
            }
            end = std::max(end, extent.*greatest);
        }
        // `cutIndex` counts in this axis's order, so the order is replaced only together with it.
        if (largestGain > gainBefore) order = std::move(sortedImages);
    }
    // Without a wide enough gap the group stays whole, even if its cells are larger than wished.
    if (largestGain == 0) return groups.push_back(std::move(group));
    const auto middle = order.begin() + static_cast<ptrdiff_t>(cutIndex);
    // Both halves have at least one image, so the recursion ends. Their extents start anew and are
    // smaller, which allows finer cells.
    TargetGroup one, other;
    one.images.assign(order.begin(), middle);
    other.images.assign(middle, order.end());
    divide(mosaic, images, std::move(one), groups);
    divide(mosaic, images, std::move(other), groups);
}

}  // namespace

double leastCell(const Box2& extent) {  // by area, as flights may be long and narrow
    // An extent of 25.6 km by 25.6 km gives 25600 / 256 = 100 m.
    return std::sqrt(extent.width() * extent.height() / mostCellsOfNew);
}

double wishedCell(const MosaicColors& mosaic, std::span<const ImageColors> images, const std::vector<size_t>& places) {
    double cell = 0;
    // The mean over the images; an empty list gives 0.
    for (const size_t image : places)
        cell += surroundingsOf(images[image].extent, mosaic.cellSize) / 2 / static_cast<double>(places.size());
    return cell;
}

bool canExtendTarget(const TargetSurface& stored, const MosaicColors& mosaic) {
    return stored.isGrid() && stored.bands() == mosaic.bands() && !moves(stored.values.reference, mosaic.reference);
}

std::vector<TargetGroup> targetGroups(const MosaicColors& mosaic, std::span<const ImageColors> images,
                                      const std::vector<size_t>& wanted, std::vector<CorrectionRow> stored,
                                      bool isGrid) {
    std::vector<TargetGroup> groups;
    std::vector<std::optional<GridGeometry>> grids;  // none: a target that can't grow and applies wherever images lie
    int32_t nextSubset = 0;
    for (CorrectionRow& row : stored) {
        // Has to be read before the row is moved into its group.
        const TargetSurface target = targetOf(row, {})->surface;
        grids.push_back(canExtendTarget(target, mosaic) ? std::optional(target.values.grid) : std::nullopt);
        // Above all stored numbers, even those of groups that are dropped below, so no stored
        // target's number is used again.
        nextSubset = std::max(nextSubset, row.subset + 1);
        groups.push_back({row.subset, std::move(row), grids.back() ? grids.back()->extent() : mosaic.extent, {}});
    }
    TargetGroup newGroup;
    for (const size_t image : wanted) {
        // Points into `groups`, which therefore mustn't grow in this loop.
        TargetGroup* nearestGroup = &newGroup;
        double leastGrowth = std::numeric_limits<double>::infinity();
        for (size_t i = 0; i < grids.size(); ++i) {
            Box2 all = groups[i].extent;
            all.add(images[image].extent);
            const CellWindow cells = grids[i] ? grids[i]->window(all) : CellWindow();
            // The area added to the target's box. The limit below depends on the bands: with 3, a
            // cell has 7 values and the number of cells decides; from 8 on, with 17 values, the
            // number of values does.
            const double more = all.width() * all.height() - groups[i].extent.width() * groups[i].extent.height();
            if (more < leastGrowth &&
                cells.columns * cells.rows <= std::min(mostCells, mostValues / (2 * mosaic.bands() + 1))) {
                nearestGroup = &groups[i];
                leastGrowth = more;
            }
        }
        nearestGroup->images.push_back(image);
        // Grows at once, so the next images are compared with the larger area, and their order can
        // matter.
        nearestGroup->extent.add(images[image].extent);
    }
    // Only now, as `grids` and `groups` share their indices above.
    std::erase_if(groups, [](const TargetGroup& group) { return group.images.empty(); });
    const size_t known = groups.size();
    if (isGrid && !newGroup.images.empty()) divide(mosaic, images, std::move(newGroup), groups);
    else if (!newGroup.images.empty()) groups.push_back(std::move(newGroup));
    for (size_t i = known; i < groups.size(); ++i) groups[i].subset = nextSubset++;
    return groups;
}

}  // namespace vexa
