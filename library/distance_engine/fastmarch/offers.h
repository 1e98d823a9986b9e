#pragma once
// What the rules of fast marching have in common.
//
// The front takes cells in the order of their values, and every offer lies above the value of the cell that it comes
// from. So a cell needs no mark to tell that it has been taken: cheaper than the one at hand means taken, dearer means
// open, and offers need only look at dearer cells.

#include "distance_engine/frame/run_state.h"

namespace vexa::fmm {

// What a rule needs to know of the cell that was taken last.
struct Taken {
    CellIndex cell;
    double value;
    std::uint32_t source;
    const SourceCharacteristicsEntry& characteristics;

    // Whether another cell was taken earlier and belongs to the same front: between two such cells it is a line. Fronts of
    // different sources only touch; a line between them would come to cells before either does.
    bool isFrontWith(const Cell& other, CellIndex place) const {
        return other.source == source && (other.value < value || (other.value == value && place < cell)) &&
               other.value != closed;
    }
};

// Between two cells the front is a line, and they may owe their values to different places of one source, such as a road. A
// target behind them takes after the one that its way came through nearer to. But where both places are nearer to each other
// than to the target, the nearer one counts: otherwise it would fall behind along the road.
inline CellIndex ancestor(const Tiles& tiles, CellIndex target, CellIndex nearer, CellIndex other) {
    if (!tiles.sourceLocation || tiles.sourceLocation[nearer] == tiles.sourceLocation[other]) return nearer;
    const DistanceSettings& settings = tiles.settings();
    double width = settings.cellWidth;
    if (settings.inDegrees) {  // they get narrower towards the poles
        const GeocentricPoint& at = tiles.surfacePoint[target];
        width *= std::hypot(at.x, at.y) / std::hypot(at.x, at.y, at.z);
    }
    const auto apart = [&](Position a, Position b) {
        const double columns = b.column - a.column;
        return std::hypot((settings.wrapAround ? std::remainder(columns, settings.raster.width) : columns) * width,
                          (b.row - a.row) * settings.cellHeight);
    };
    const Position place = unpackLocation(tiles.sourceLocation[nearer]),
                   next = unpackLocation(tiles.sourceLocation[other]), own = tiles.positionOf(target);
    const double distance = apart(place, own), diagonal = std::hypot(width, settings.cellHeight);
    return apart(next, own) < distance && apart(place, next) <= std::max(distance, diagonal) ? other : nearer;
}

// The cost of a cell. A way through a cell of no cost is free, with a warning.
inline double costOf(const Cell& cell, bool& warned) {
    if (cell.cost > 0) return cell.cost;
    warned = true;
    return 0;
}

}  // namespace vexa::fmm
