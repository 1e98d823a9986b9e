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

// The cost of a cell. A way through a cell of no cost is free, with a warning.
inline double costOf(const Cell& cell, bool& warned) {
    if (cell.cost > 0) return cell.cost;
    warned = true;
    return 0;
}

}  // namespace vexa::fmm
