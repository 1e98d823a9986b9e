#pragma once
// Common functions of the fast marching rules.
//
// The front takes cells in the order of their values, and every offer is higher than the value of the cell that makes
// it. So no flags are needed: a cell with a lower value than the current one has been taken, a cell with a higher value
// is open, and offers only concern the latter.

#include "distance_engine/frame/run_state.h"

namespace vexa::fmm {

// The cell that was taken last.
struct Taken {
    CellIndex cell;
    double value;
    std::uint32_t source;
    const SourceCharacteristicsEntry& characteristics;

    // Whether another cell was taken earlier and belongs to the same front, which then runs as a straight line between
    // both cells. Fronts of different sources never form such a line, as it would reach other cells before either front
    // does.
    bool isFrontWith(const Cell& other, CellIndex place) const {
        return other.source == source && (other.value < value || (other.value == value && place < cell)) &&
               other.value != closed;
    }
};

// Returns which of two cells of the front passes its source location on to the target. Both may have been reached from
// different places of one source, such as points of a road. It is the cell nearer to the crossing. But if both places
// are closer to each other than to the target, it is the one whose place is nearer to the target; otherwise the
// location would lag behind along the road.
inline CellIndex ancestor(const Tiles& tiles, CellIndex target, CellIndex nearer, CellIndex otherCell) {
    if (!tiles.sourceLocation || tiles.sourceLocation[nearer] == tiles.sourceLocation[otherCell]) return nearer;
    const DistanceSettings& settings = tiles.settings();
    double width = settings.cellWidth;
    if (settings.inDegrees) {  // columns become narrower towards the poles
        const GeocentricPoint& at = tiles.surfacePoint[target];
        width *= std::hypot(at.x, at.y) / std::hypot(at.x, at.y, at.z);
    }
    const auto apart = [&](Position a, Position b) {
        const double columns = b.column - a.column;
        return std::hypot((settings.wrapAround ? std::remainder(columns, settings.raster.width) : columns) * width,
                          (b.row - a.row) * settings.cellHeight);
    };
    const Position place = unpackLocation(tiles.sourceLocation[nearer]),
                   next = unpackLocation(tiles.sourceLocation[otherCell]), own = tiles.positionOf(target);
    const double distance = apart(place, own), diagonal = std::hypot(width, settings.cellHeight);
    return apart(next, own) < distance && apart(place, next) <= std::max(distance, diagonal) ? otherCell : nearer;
}

// The cost of a cell. Cells without a positive cost are free, with a warning.
inline double costOf(const Cell& cell, bool& valueWarning) {
    if (cell.cost > 0) return cell.cost;
    valueWarning = true;
    return 0;
}

}  // namespace vexa::fmm
