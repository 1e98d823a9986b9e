/*
 * Hides the pixels on one side of an area by taking away their validity. A read first fetches the
 * pixels through source_, then draws the area into a mask at the resolution of the read, and
 * lastly joins this mask with that of each plane. Cells that are invalid in the source stay so on
 * both sides of the area.
 */
#include "platform/function_rasters/clipped_source.h"

#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/polygon_rasterizer.h"
#include "platform/raster_core/seen_cells.h"
#include "platform/raster_store/filled_windows.h"

namespace vexa {
namespace {

class ClippedSource final : public DerivedSource, public PartlyFilled {
public:
    ClippedSource(SourceShape shape, const Pixels& source, Shape area, bool keepsInside)
        : DerivedSource(std::move(shape), {source}),
          source_(source, *shape_),
          area_(std::move(area)),
          keepsInside_(keepsInside) {}
    std::optional<std::vector<CellWindow>> filledWindows() const override {
        return filledWindowsIn(shape_->grid, inputs_);
    }
    bool keepsFractions() const override { return true; }

private:
    SourceBands keptBand(int32_t band) const override { return {inputs_[0], band, 1}; }
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        source_.read(firstBand, area, planes, resampling);
        // Starts as the opposite of what fillInside writes: to keep the inside, all cells begin
        // invalid and the area is marked valid.
        const OwnedMask kept(planes[0].size(), !keepsInside_);
        fillInside(kept, shape_->grid, area, planes[0].width, planes[0].height, area_, keepsInside_);
        for (const Plane& plane : planes) plane.mask.keepCommon(kept);
    }

    const SourceBelow source_;
    const Shape area_;
    const bool keepsInside_;
};

}  // namespace

void fillInside(const BitMask& cells, const GridGeometry& raster, const CellArea& part, int32_t columns, int32_t rows,
                const Shape& area, bool valid) {
    const auto [grid, window] = SeenCells(raster, part, columns, rows);
    PolygonRasterizer inside(grid, window);
    inside.add(area);
    // Both ends belong to a run. With a window of 100 columns from row 10 and column 20, a run in
    // row 12 from column 25 to 30 fills 6 cells from 2 * 100 + 5 = 205.
    for (PolygonRasterizer::Run run; inside.nextRun(run);)
        cells.fill(static_cast<size_t>((run.row - window.row) * window.columns + run.firstColumn - window.column),
                   static_cast<size_t>(run.lastColumn - run.firstColumn + 1), valid);
}

Pixels clippedSource(const Pixels& source, const GridGeometry& grid, Shape area, bool keepsInside) {
    SourceShape shape = *source->shape();
    shape.grid = grid;
    return std::make_shared<ClippedSource>(std::move(shape), source, std::move(area), keepsInside);
}

}  // namespace vexa
