/*
 * Keeps one plane for each band, and answers reads of whole cells by copying rectangles out of
 * these planes.
 */
#include "platform/raster_core/memory_source.h"

namespace vexa {

MemorySource::MemorySource(SourceShape shape) : shape_(std::make_shared<const SourceShape>(std::move(shape))) {
    for (const SourceBand& band : shape_->bands) {
        const Plane& plane = planes_.emplace_back(shape_->grid.columns, shape_->grid.rows, band.type).plane();
        clearPlane(plane);
        // Has to follow clearPlane, which also makes all pixels invalid.
        plane.mask.setAll();
    }
}

void MemorySource::readCells(int32_t firstBand, const CellWindow& window, std::span<const Plane> planes) const {
    // Band numbers start at 1, the planes at index 0.
    for (size_t i = 0; i < planes.size(); ++i)
        copyPart(planes_[static_cast<size_t>(firstBand - 1) + i].plane(), static_cast<int32_t>(window.column),
                 static_cast<int32_t>(window.row), planes[i], 0, 0, planes[i].width, planes[i].height);
}

}  // namespace vexa
