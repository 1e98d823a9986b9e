/*
 * Subtracts a reference surface from another one, cell by cell, and sums the positive and negative
 * differences apart. Blocks of rows are computed in parallel, each with its own planes and sums,
 * and are then merged in row order. The sums are heights, so a volume needs the cell area as a
 * further factor. The other functions supply what this needs: heights read from a raster, and a
 * grid that covers an area.
 */
#include "elevation/cut_fill.h"

#include "platform/core/in_order.h"
#include "platform/core/usable_cores.h"
#include "platform/raster_core/owned_plane.h"

namespace vexa {

HeightsOf heightsOf(const SourceBands& raster) {
    // The source and its grid are captured by value, so the function can outlive the argument.
    return [raster, own = raster.source->shape()->grid](const GridGeometry& grid, const Plane& heights) {
        const Coord corner = own.cellsAt({grid.left, grid.top});
        // The size is converted to the raster's own cells: 100 columns of 2 units over cells of
        // 0.5 become 400.
        raster.read({corner.x, corner.y, grid.columns * grid.cellWidth / own.cellWidth,
                     grid.rows * grid.cellHeight / own.cellHeight},
                    {&heights, 1}, Resampling::bilinear);
    };
}

CutFill cutAndFill(const GridGeometry& grid, const HeightsOf& surface, const HeightsOf& reference,
                   const std::function<void(int32_t row, const Plane& differences)>& take) {
    constexpr int32_t rowsAtOnce = 128;
    struct Part {
        OwnedPlane differences;
        CutFill sums;
    };
    CutFill total;
    // Rounded up, so 300 rows give blocks of 128, 128 and 44.
    const auto parts = static_cast<size_t>((grid.rows + rowsAtOnce - 1) / rowsAtOnce);
    inOrder(
        parts, usableCores(),
        [&](size_t i) {
            GridGeometry part = grid;
            const int32_t first = static_cast<int32_t>(i) * rowsAtOnce;
            // The top decreases because y grows upwards while rows count downwards.
            part.top -= first * grid.cellHeight;
            part.rows = std::min(rowsAtOnce, grid.rows - first);
            Part partResult{{part.columns, part.rows, PT_F32}, {}};
            const OwnedPlane other(part.columns, part.rows, PT_F32);
            // Blocks run at the same time, so both functions must allow concurrent calls.
            surface(part, partResult.differences.plane());
            reference(part, other.plane());
            const auto heights = partResult.differences.plane().as<float>(), below = other.plane().as<float>();
            CutFill& sums = partResult.sums;
            for (size_t k = 0; k < heights.size(); ++k) {
                const bool valid = heights.mask.isValid(k) && below.mask.isValid(k);
                heights.mask.put(k, valid);
                // An invalid cell gets 0 and thus counts as neither cut nor fill.
                const float difference = heights.pixels[k] = valid ? heights.pixels[k] - below.pixels[k] : 0;
                sums.cells += valid;
                if (difference > 0) {
                    sums.cutSum += difference;
                    ++sums.cutCells;
                } else if (difference < 0) {
                    sums.fillSum += difference;
                    ++sums.fillCells;
                }
            }
            return partResult;
        },
        [&](size_t i, const Part& part) {
            // `total` has no lock and relies on the blocks being delivered one at a time.
            total.cutSum += part.sums.cutSum;
            total.fillSum += part.sums.fillSum;
            total.cells += part.sums.cells;
            total.cutCells += part.sums.cutCells;
            total.fillCells += part.sums.fillCells;
            if (take) take(static_cast<int32_t>(i) * rowsAtOnce, part.differences.plane());
        });
    return total;
}

GridGeometry cellsOver(const Box2& area, double cellWidth, double cellHeight, const std::optional<Coord>& corner) {
    // The negated comparisons also refuse NaN.
    if (!(cellWidth > 0) || !(cellHeight > 0)) fail(E_INVALIDARG, "The cells have no size.");
    Box2 box = area;
    if (corner) {
        const GridGeometry cells{corner->x, corner->y, cellWidth, cellHeight};
        box = cells.extentOf(cells.window(area));
    }
    // A width of 10.3 cells becomes 11 columns, one of 10.1 becomes 10.
    const double columns = std::floor(box.width() / cellWidth + 0.8),
                 rows = std::floor(box.height() / cellHeight + 0.8);
    // The limit is checked before the conversion, which would be undefined beyond the range of
    // `int32_t`.
    if (!(columns >= 1 && rows >= 1 && columns <= 1e9 && rows <= 1e9))
        fail(E_INVALIDARG, "The area can't be divided into cells of this size.");
    return {box.xMin, box.yMax, cellWidth, cellHeight, static_cast<int32_t>(columns), static_cast<int32_t>(rows)};
}

}  // namespace vexa
