// Sources that are made of other sources, and what they share.
#pragma once

#include "platform/function_rasters/chain_input.h"

namespace vexa {

class DerivedSource : public PixelSource {
public:
    DerivedSource(SourceShape shape, std::vector<Pixels> inputs)
        : inputs_(std::move(inputs)), shape_(std::make_shared<const SourceShape>(std::move(shape))) {}

    std::shared_ptr<const SourceShape> shape() const final { return shape_; }
    uint64_t revision() const final;

protected:
    const std::vector<Pixels> inputs_;
    const std::shared_ptr<const SourceShape> shape_;
};

// A source as it lies below another grid in the same reference; areas count cells of that grid.
class SourceBelow {
public:
    SourceBelow(Pixels source, const SourceShape& target);
    void read(int32_t first, const CellArea& area, std::span<const Plane> planes, Resampling resampling) const;

private:
    Pixels source_;
    double column_, row_, across_, down_;  // where the grid begins in the source, and the size of its cells there
};

GridGeometry partOf(const GridGeometry& grid, const CellWindow& window);  // raises E_FAIL when the two don't meet

Pixels selectBands(const Pixels& source, const std::vector<int32_t>& bands);  // from 1
Pixels inPixelType(const Pixels& source, rstPixelType type);                  // -1: as it is

}  // namespace vexa
