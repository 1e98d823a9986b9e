#pragma once
// The ways that open when the front takes a cell A.
//
//      . T .       A straight way leads from A into each open neighbour. But the front is a line, and the best way into a
//      A b .       cell may cross it between two of its cells. So A forms a segment with each neighbour b that also lies on
//      o o o       the front, and offers it to the open cells beside the line through both, up to three cells further on
//                  either side: a shallow angle often beats the steep ones that touching cells allow.
//
// A cell that the front touches for the first time has missed the segments that were formed before. It looks for them
// along its eight rays, one cell aside.

#include "distance_engine/fastmarch/offers.h"

#include <array>
#include <cstdint>

namespace vexa::fmm {

/// A cell near the one that was taken, with its columns and rows from there.
struct Spot {
    CellIndex cell;
    int column, row;
};

/// From one cell to another nearby.
struct Offset {
    std::int8_t columns, rows;
    int squared() const { return columns * columns + rows * rows; }
};
inline Offset operator-(const Spot& to, const Spot& from) {
    return {static_cast<std::int8_t>(to.column - from.column), static_cast<std::int8_t>(to.row - from.row)};
}

/// A way into an open cell across the segment a-b, or straight from a when both are the same.
struct Way {
    Way(const Spot& target, const Spot& a, const Spot& b, double above)
        : target(target.cell), a(a.cell), b(b.cell), toA(a - target), toB(b - target), above(above) {}

    CellIndex target, a, b;
    Offset toA, toB;  // from the target
    double above;  // the value of the cell that opened it: it leads to none below
    double least = closed;  // a value that no crossing undercuts, see LeastPrice
};

class Surroundings {
public:
    /// Cells that the search for ways looks at, in any direction.
    static constexpr int reach = 6;

    Surroundings(const Tiles& tiles, const Taken& taken)
        : cells_(tiles.cells.data()), steps_(tiles.steps()), taken_(taken), here_{taken.cell, 0, 0} {}

    const Spot& here() const { return here_; }
    Spot next(const Spot& from, Direction d, int times = 1) const {
        return {from.cell + times * steps_[d & 7], from.column + times * columnStep[d & 7], from.row + times * rowStep[d & 7]};
    }

    bool isClosed(const Spot& spot) const { return valueOf(spot) == closed; }
    bool isOpen(const Spot& spot) const {
        return valueOf(spot) > taken_.value || (valueOf(spot) == taken_.value && spot.cell > taken_.cell);
    }
    bool isTaken(const Spot& spot) const { return !isClosed(spot) && !isOpen(spot); }
    /// Taken, with open ground beside it.
    bool isFront(const Spot& spot) const { return isTaken(spot) && touches(spot, &Surroundings::isOpen); }
    bool sameSource(const Spot& a, const Spot& b) const { return cells_[a.cell].source == cells_[b.cell].source; }

    /// Calls `way(target, a, b)` for every segment a-b and every open cell that it is offered to.
    template <class Way>
    void forEachSegment(Way way) const {
        for (Direction d = 0; d < directions; ++d) {
            const Spot neighbour = next(here_, d);
            if (isOpen(neighbour))
                findEarlierSegments(neighbour, d, way);
        }
        for (Direction d = 0; d < directions; ++d) {
            const Spot neighbour = next(here_, d);
            if (isFront(neighbour) && sameSource(here_, neighbour)) {
                offerAlong(neighbour, d, neighbour, way);
                offerAlong(neighbour, d + 4, here_, way);
            }
        }
    }

private:
    double valueOf(const Spot& spot) const { return cells_[spot.cell].value; }

    bool touches(const Spot& spot, bool (Surroundings::*is)(const Spot&) const) const {
        for (Direction d = 0; d < directions; ++d)
            if ((this->*is)(next(spot, d)))
                return true;
        return false;
    }

    /// Offers the segment from the taken cell to `neighbour` to the cells on both sides of its line, from one of its ends
    /// outwards in direction d, until the ground is closed.
    template <class Way>
    void offerAlong(const Spot& neighbour, Direction d, Spot along, Way way) const {
        // Beside a diagonal line lie the cells that share a side with it.
        const int turn = isDiagonal(d) ? 3 : 2;
        const bool offeredFromOtherEnd = isDiagonal(d) && along.cell == here_.cell;
        std::array<bool, 2> reachable = {true, true};
        for (int k = 0; k < 3 && !isClosed(along); ++k, along = next(along, d))
            for (int side = 0; side < 2; ++side) {
                const Spot target = next(along, d + (side == 0 ? turn : -turn));
                reachable[side] = reachable[side] && !isClosed(target);
                if (reachable[side] && isOpen(target) && !(k == 0 && offeredFromOtherEnd) && (isTaken(along) || isNear(target)))
                    way(target, here_, neighbour);
            }
    }

    /// Open cells count once the front has touched them.
    bool isNear(const Spot& open) const { return touches(open, &Surroundings::isTaken); }

    /// For an open neighbour in direction `d` that no other taken cell touches.
    template <class Way>
    void findEarlierSegments(const Spot& target, Direction d, Way way) const {
        for (Direction n = 0; n < directions; ++n)
            if (n != opposite(d) && isTaken(next(target, n)))
                return;
        for (Direction ray = 0; ray < directions; ++ray) {
            if (ray == opposite(d) || isClosed(next(target, ray)) || isClosed(next(target, ray, 2)))
                continue;
            for (const int side : {-1, 1}) {
                // The line beside the ray; the segment nearest to the target would contain the taken cell.
                const Spot start = next(target, ray + side), a = next(start, ray), b = next(a, ray);
                if (!isTaken(b) || isClosed(start) || isClosed(a) || !isFront(b))
                    continue;
                if (isFront(a) && sameSource(a, b))
                    way(target, a, b);
                const Spot c = next(b, ray);
                if (isOpen(next(target, ray, 2)) && !isClosed(next(target, ray, 3)) && isFront(c) && sameSource(b, c))
                    way(target, b, c);
            }
        }
    }

    const Cell* cells_;
    const std::array<CellIndex, directions>& steps_;
    const Taken& taken_;
    Spot here_;
};

}  // namespace vexa::fmm
