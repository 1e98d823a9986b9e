/*
 * Lays the uncommitted edits of one band over what the underlying source reads. A request first
 * fills the planes from the source; then edits are copied in directly if pixels and cells
 * coincide, or else the pixels near edited areas are sampled again from edited cells. The whole
 * pass is repeated when the journal was started anew meanwhile.
 */
#include "raster/edited_band.h"

#include "platform/raster_core/as_area.h"
#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/owned_plane.h"

#include <cmath>

namespace vexa {
namespace {

// The range of pixels that overlap the cells from `begin` to before `end`.
std::pair<int32_t, int32_t> pixelsOver(double begin, double end, double start, double step, int32_t size) {
    // For cells 10 to 13, start 8 and step 2 this gives 1 and 3, so pixels 1 and 2. Clamping comes
    // before the cast, which couldn't hold a very large quotient.
    return {static_cast<int32_t>(std::clamp<double>(std::floor((begin - start) / step), 0, size)),
            static_cast<int32_t>(std::clamp<double>(std::ceil((end - start) / step), 0, size))};
}

}  // namespace

// Example: columns 0-2, rows 0-2 and columns 5-7, rows 0-5 are separate. Columns 0-6, rows 4-6
// meet just the second, but their box covers rows 0-6 and now meets the first.
std::vector<EditedArea> separated(const std::vector<EditedArea>& areas) {
    std::vector<EditedArea> separateAreas;
    for (EditedArea area : areas) {
        for (size_t i = 0; i < separateAreas.size();) {
            if (area.intersection(separateAreas[i]).isEmpty()) {
                ++i;
                continue;
            }
            area = area.with(separateAreas[i]);
            separateAreas.erase(separateAreas.begin() + static_cast<ptrdiff_t>(i));
            i = 0;  // the grown area may overlap earlier ones now
        }
        separateAreas.push_back(area);
    }
    return separateAreas;
}

void EditedBand::readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                            Resampling resampling) const {
    // Edits may be committed between the read of the file and that of the journal, and would be missed: then both are
    // read again.
    uint64_t starts = 0;
    do {
        starts = edits_->starts();
        readOnce(firstBand, area, planes, resampling);
    } while (starts != edits_->starts());
}

void EditedBand::readOnce(int32_t first, const CellArea& area, std::span<const Plane> planes,
                          Resampling resampling) const {
    source_->read(first, area, planes, resampling);
    if (band_ < first || band_ - first >= static_cast<int32_t>(planes.size())) return;
    const Plane& plane = planes[static_cast<size_t>(band_ - first)];
    const double stepX = area.columns / plane.width, stepY = area.rows / plane.height;
    if (stepX == 1 && stepY == 1 && area.column == std::floor(area.column) && area.row == std::floor(area.row))
        return edits_->apply(static_cast<int32_t>(area.column), static_cast<int32_t>(area.row), plane);

    const bool picks = !isInterpolating(resampling);
    // The distance within which interpolation mixes cells.
    const double reach = picks ? 0 : std::ceil(2 * std::max({stepX, stepY, 1.0}));
    const GridGeometry grid = shape()->grid;
    for (const EditedArea& edited : separated(edits_->editedAreas())) {
        const auto [left, right] =
            pixelsOver(edited.left - reach, edited.right + reach, area.column, stepX, plane.width);
        const auto [top, bottom] = pixelsOver(edited.top - reach, edited.bottom + reach, area.row, stepY, plane.height);
        if (left >= right || top >= bottom) continue;
        const OwnedPlane part(right - left, bottom - top, plane.type);
        const CellArea cells{area.column + left * stepX, area.row + top * stepY, (right - left) * stepX,
                             (bottom - top) * stepY};
        // The callback reads through this object and not source_, so the cells to be mixed already
        // contain the edits. A window read at one pixel per cell ends in the apply branch above.
        sampleCells(grid.columns, grid.rows, cells, {&part.plane(), 1}, resampling,
                    [&](const CellWindow& window, std::span<const Plane> own) { read(band_, asArea(window), own); });
        copyPart(part.plane(), 0, 0, plane, left, top, right - left, bottom - top);
    }
}

}  // namespace vexa
