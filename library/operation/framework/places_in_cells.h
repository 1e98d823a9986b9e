// Places are cells with data that say where something is: a well, a sink, a road, a wall. In other cells each of them marks
// the one that its middle lies in, however small it is; and one that is larger marks all whose middles it covers. Of several
// in a cell the one nearest to its middle counts, and of equally near ones the first, row by row.
#pragma once

#include "pixel/map_way.h"
#include "platform/raster_core/cell_source.h"

#include <functional>

namespace vexa {

class PlacesInCells final : public CellSource {
public:
    // One band of places, in any cells and any reference.
    PlacesInCells(std::shared_ptr<const PixelSource> places, int32_t band, const GridGeometry& cells,
                  const SpatialReference& reference);

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t) const override { return {}; }
    bool isSerial() const override { return places_->isSerial(); }
    bool isCostly() const override { return true; }
    uint64_t revision() const override { return places_->revision(); }

private:
    struct Mark;
    void readCells(int32_t first, const CellWindow& window, std::span<const Plane> planes) const override;
    void mark(const CellWindow& window, std::span<Mark> marks) const;

    const std::shared_ptr<const PixelSource> places_;
    const int32_t band_;
    const GridGeometry grid_;  // of the places
    const std::shared_ptr<const SourceShape> shape_;
    const MapWay toPlaces_, toCells_;
    const Coord placesACell_;
};

// Places that are no others than before, but not all of them, or with other values.
class ChosenPlaces final : public CellSource {
public:
    // `counts` may be missing; so may `values`, a band of the same cells: where it has no data a place has the value 0.
    ChosenPlaces(std::shared_ptr<const PixelSource> places, int32_t band, std::function<bool(double)> counts,
                 std::shared_ptr<const PixelSource> values, int32_t valuesBand);

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t) const override { return {}; }
    bool isSerial() const override { return places_->isSerial() || (values_ && values_->isSerial()); }
    bool isCostly() const override { return places_->isCostly() || (values_ && values_->isCostly()); }
    uint64_t revision() const override {
        return std::max(places_->revision(), values_ ? values_->revision() : uint64_t{0});
    }

private:
    void readCells(int32_t first, const CellWindow& window, std::span<const Plane> planes) const override;

    const std::shared_ptr<const PixelSource> places_, values_;
    const int32_t band_, valuesBand_;
    const std::function<bool(double)> counts_;
    const std::shared_ptr<const SourceShape> shape_;
};

}  // namespace vexa
