// Sources that are made of other sources, and what they share.
#pragma once

#include "platform/function_rasters/chain_input.h"
#include "platform/raster_core/owned_plane.h"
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

    // A band that keeps the values of another one keeps what they mean; all that comes from one image was taken when it was.
    Colors colors(int32_t band) const override;
    int32_t colorRole(int32_t band) const override;
    std::vector<Description> descriptions() const override;

protected:
    // The band of an input whose values this one has; none where they are others.
    virtual SourceBands keptBand(int32_t) const { return {}; }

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
    SampleAxis x_, y_;  // where the grid lies in the source
};

// The type of floats in which pixels of these types can be worked on: 32 bits hold short integers, too. Raises E_NOTIMPL
// for what isn't a real number.
rstPixelType workType(const SourceShape& shape);

// Planes of another type beside those that are to be filled.
class WorkPlanes {
public:
    WorkPlanes(std::span<const Plane> like, rstPixelType type);
    std::span<const Plane> planes() const { return planes_; }
    void convertTo(std::span<const Plane> targets) const;

private:
    std::vector<OwnedPlane> owned_;
    std::vector<Plane> planes_;
};

GridGeometry partOf(const GridGeometry& grid, const CellWindow& window);  // raises E_FAIL when the two don't meet

Pixels selectBands(const Pixels& source, const std::vector<int32_t>& bands);  // from 1
Pixels withShape(const Pixels& source, SourceShape shape);                    // of as many cells and bands
Pixels inPixelType(const Pixels& source, rstPixelType type);                  // -1: as it is

}  // namespace vexa
