/*
 * Cuts boxes of cells against each other: subtraction finds the common part first and then splits
 * the rest around it.
 */
#include "distance_engine/frame/grid.h"

#include <algorithm>

namespace vexa::fmm {

Box intersection(const Box& a, const Box& b) {
    const int column = std::max(a.column, b.column), row = std::max(a.row, b.row);
    const Box common{column, row, std::min(a.endColumn(), b.endColumn()) - column,
                     std::min(a.endRow(), b.endRow()) - row};
    return common.empty() ? Box{} : common;
}

std::vector<Box> SubtractBoxInto(const Box& a, const Box& b) {
    const Box hole = intersection(a, b);
    if (hole.empty()) return a.empty() ? std::vector<Box>{} : std::vector<Box>{a};
    // The strips above and below take the full width and those beside only the hole's rows, so no
    // cell is in two. A 2 by 2 hole inside a 4 by 4 box leaves 4, 4, 2 and 2 cells.
    std::vector<Box> rest = {
        {a.column, a.row, a.width, hole.row - a.row},
        {a.column, hole.endRow(), a.width, a.endRow() - hole.endRow()},
        {a.column, hole.row, hole.column - a.column, hole.height},
        {hole.endColumn(), hole.row, a.endColumn() - hole.endColumn(), hole.height},
    };
    std::erase_if(rest, [](const Box& box) { return box.empty(); });
    return rest;
}

}  // namespace vexa::fmm
