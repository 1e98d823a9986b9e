// The places on the ground where colours are compared: one for each cell of a grid over the map. It is a tie point if
// the cell has one, otherwise the cell's centre. Heights come from a height raster, or are interpolated between tie
// points.
#pragma once

#include <vexa/table.h>

#include "platform/geometry/inverse_distances.h"
#include "xform/ground.h"

#include <map>
#include <vector>

namespace vexa {

struct GroundHints {
    Ref<ITable> tiePoints;  // tie points, or the points of an adjustment with their residuals
    Ref<IRaster> heights;
    GroundScale scale;
};

class GroundPlaces {
public:
    using Cell = std::pair<int64_t, int64_t>;  // column and row
    struct Place {
        Cell cell;
        WKSPointZ position{};
        bool isTiePoint = false;
    };

    // `heightSpacing` may be larger than `spacing`, as heights can be coarser than the places.
    GroundPlaces(const Box2& area, double spacing, double heightSpacing, const SpatialReference& map,
                 const GroundHints& hints);
    std::vector<Place> placesIn(const Box2& area) const;  // row by row
    bool hasHeights() const { return ground_ || !tiePoints_.empty(); }

private:
    void takeTiePoints(ITable* table, const SpatialReference& map);
    double heightAt(Coord place) const;
    Coord middleOf(const Cell& cell) const {
        return {area_.xMin + (static_cast<double>(cell.first) + 0.5) * spacing_,
                area_.yMin + (static_cast<double>(cell.second) + 0.5) * spacing_};
    }

    const Box2 area_;
    const double spacing_;
    std::map<Cell, WKSPointZ> tiePoints_;
    std::shared_ptr<const Ground> ground_;
    std::optional<InverseDistances> heightsBetween_;
};

}  // namespace vexa
