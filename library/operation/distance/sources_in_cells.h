// Sources that lie in smaller cells than the results have: a cell is a source when one of them lies inside of it, not only
// when its middle does. Of several the one nearest to the middle counts, and of equally near ones the first, row by row.
#pragma once

#include "platform/raster_core/cell_source.h"

namespace vexa {

class SourcesInCells final : public CellSource {
public:
    // Both in one reference.
    SourcesInCells(std::shared_ptr<const PixelSource> fine, const GridGeometry& cells);

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    bool isSerial() const override { return fine_->isSerial(); }
    bool isCostly() const override { return fine_->isCostly(); }
    uint64_t revision() const override { return fine_->revision(); }

private:
    void readCells(int32_t first, const CellWindow& window, std::span<const Plane> planes) const override;

    std::shared_ptr<const PixelSource> fine_;
    GridGeometry grid_;  // of the smaller cells
    std::shared_ptr<const SourceShape> shape_;
};

}  // namespace vexa
