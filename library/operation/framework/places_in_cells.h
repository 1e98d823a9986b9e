// Resamples places, which are cells that mark the location of something: a well, a sink, a road, a wall. In another
// grid, a place marks the cell that contains its centre, however small it is. A place larger than the cells marks all
// cells whose centres it covers. If a cell contains several places, the one nearest to its centre is used; ties go to
// the first one, row by row.
#pragma once

#include "pixel/map_way.h"
#include "platform/raster_core/cell_source.h"

#include <functional>

namespace vexa {

class PlacesInCells final : public CellSource {
public:
    // `places` may have any grid and any reference. One of its bands is used.
    PlacesInCells(std::shared_ptr<const PixelSource> places, int32_t band, const GridGeometry& cells,
                  const SpatialReference& reference);

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t) const override { return {}; }
    bool isSerial() const override { return places_->isSerial(); }
    bool isCostly() const override { return true; }
    uint64_t revision() const override { return places_->revision(); }

private:
    struct Mark;
    void readCells(int32_t firstBand, const CellWindow& window, std::span<const Plane> planes) const override;
    void mark(const CellWindow& window, std::span<Mark> marks) const;

    const std::shared_ptr<const PixelSource> places_;
    const int32_t band_;
    const GridGeometry grid_;  // grid of the places
    const std::shared_ptr<const SourceShape> shape_;
    const MapWay toPlaces_, toCells_;
    const Coord placesACell_;
};

// Places with the same cells, but restricted to some of them or with other values.
class ChosenPlaces final : public CellSource {
public:
    // `keepChosen` and `values` are optional. `keepChosen` clears the mask of a plane of PT_F64 where places don't
    // count. `values` is a band with the same cells; where it has no data, a place gets the value 0.
    ChosenPlaces(std::shared_ptr<const PixelSource> places, int32_t band, std::function<void(const Plane&)> keepChosen,
                 std::shared_ptr<const PixelSource> values, int32_t valuesBand);

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t) const override { return {}; }
    bool isSerial() const override { return places_->isSerial() || (values_ && values_->isSerial()); }
    bool isCostly() const override { return places_->isCostly() || (values_ && values_->isCostly()); }
    uint64_t revision() const override {
        return std::max(places_->revision(), values_ ? values_->revision() : uint64_t{0});
    }

private:
    void readCells(int32_t firstBand, const CellWindow& window, std::span<const Plane> planes) const override;

    const std::shared_ptr<const PixelSource> places_, values_;
    const int32_t band_, valuesBand_;
    const std::function<void(const Plane&)> keepChosen_;
    const std::shared_ptr<const SourceShape> shape_;
};

}  // namespace vexa
