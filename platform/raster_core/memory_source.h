// A raster in memory. Fill its planes first; then it can be read like any other source.
//
//     const auto source = std::make_shared<MemorySource>(SourceShape{grid, reference, {{PT_F32}, {PT_F32}}});
//     source->plane(1).as<float>().at(3, 4) = 5;
#pragma once

#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/owned_plane.h"

namespace vexa {

class MemorySource final : public CellSource {
public:
    explicit MemorySource(SourceShape shape);  // zeros, all valid

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t) const override { return {}; }
    const Plane& plane(int32_t band) const { return planes_.at(static_cast<size_t>(band - 1)).plane(); }

private:
    void readCells(int32_t firstBand, const CellWindow& window, std::span<const Plane> planes) const override;

    const std::shared_ptr<const SourceShape> shape_;
    std::vector<OwnedPlane> planes_;
};

}  // namespace vexa
