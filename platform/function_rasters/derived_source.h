// Base class and parts of the sources that compute their pixels out of other sources.
#pragma once

#include "platform/function_rasters/chain_input.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/computed_raster.h"

namespace vexa {

class DerivedSource : public ColoredSource {
public:
    DerivedSource(SourceShape shape, std::vector<Pixels> inputs)
        : inputs_(std::move(inputs)), shape_(std::make_shared<const SourceShape>(std::move(shape))) {}

    std::shared_ptr<const SourceShape> shape() const final { return shape_; }
    uint64_t revision() const final;
    bool isSerial() const final;
    bool isCostly() const final { return true; }

    // Colours, role and descriptions come from the band that keptBand names. A description that all inputs agree on,
    // such as the date of acquisition, is kept as well.
    Colors colors(int32_t band) const override;
    int32_t colorRole(int32_t band) const override;
    std::vector<Description> descriptions() const override;

protected:
    // The input band whose values this band has unchanged; empty where values are computed. The meaning of values is
    // kept with them.
    virtual SourceBands keptBand(int32_t) const { return {}; }

    const std::vector<Pixels> inputs_;
    const std::shared_ptr<const SourceShape> shape_;
};

// A source read through another grid in the same reference: areas count cells of that grid.
class SourceBelow {
public:
    SourceBelow(Pixels source, const SourceShape& target);
    void read(int32_t first, const CellArea& area, std::span<const Plane> planes, Resampling resampling) const;

private:
    Pixels source_;
    SampleAxis x_, y_;  // the first cell of that grid, and its cell size, in cells of the source
};

// The floating-point type that holds all values of these bands: PT_F32, or PT_F64 where integers are longer than 16
// bits. Raises E_NOTIMPL for complex pixels.
rstPixelType workType(const SourceShape& shape);

GridGeometry partOf(const GridGeometry& grid, const CellWindow& window);  // raises E_FAIL when they don't overlap

Pixels selectBands(const Pixels& source, const std::vector<int32_t>& bands);  // counted from 1
Pixels joinBands(const std::vector<Pixels>& sources);  // all bands, in the grid of the first source
// `shape` must have as many cells and bands as the source.
Pixels withShape(const Pixels& source, SourceShape shape);
Pixels inPixelType(const Pixels& source, rstPixelType type);  // -1: as it is

}  // namespace vexa
