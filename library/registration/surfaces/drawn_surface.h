// A raster of heights that triangles are drawn into. A cell has the height of the triangle at its centre. The raster
// may be larger than the main memory.
#pragma once

#include "platform/core/scratch_memory.h"
#include "platform/geometry/triangle_stream.h"
#include "platform/raster_core/cell_source.h"

namespace vexa {

class DrawnSurface final : public CellSource {
public:
    DrawnSurface(const GridGeometry& grid, const SpatialReference& map);
    void draw(const TriangleStream::Corners& corners);  // on one thread, before anybody reads

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t) const override { return {}; }

private:
    void askAtTimes();
    void readCells(int32_t, const CellWindow& window, std::span<const Plane> planes) const override;

    const std::shared_ptr<const SourceShape> shape_;
    const ScratchMemory memory_;
    const std::span<float> heights_;  // NaN between the triangles
    uint32_t rowsDone_ = 0;
};

}  // namespace vexa
