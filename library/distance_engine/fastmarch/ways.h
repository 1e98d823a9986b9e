#pragma once
// Enumerates the ways that open when the front takes a cell A.
//
//      t t t t t t     A straight way leads from A into each open neighbour. But the front is a line, and the best
//      . . A b . .     way into a cell may cross it between two of its cells. So A forms a segment with each neighbour
//      t t t t t t     b that also lies on the front, and offers it to the open cells t beside the line through both:
//                      a shallow angle often beats the steep ones that touching cells allow.
//
// A cell that the front touches for the first time has missed the segments that were formed earlier. They are searched
// along its eight rays, one cell to the side.

#include "distance_engine/fastmarch/offers.h"

#include <array>
#include <cstdint>

namespace vexa::fmm {

// The offset between two nearby cells.
struct Offset {
    int columns = 0, rows = 0;
    Offset operator+(const Offset& o) const { return {columns + o.columns, rows + o.rows}; }
    Offset operator-() const { return {-columns, -rows}; }
    friend Offset operator*(int times, const Offset& o) { return {times * o.columns, times * o.rows}; }
};
inline Offset offsetTo(Direction d) { return {columnStep[d & 7], rowStep[d & 7]}; }

// A way into an open cell across the segment a-b, or straight from a when both are the same.
struct Way {
    CellIndex target, a, b;
    Offset toA, toB;             // relative to the target
    Direction segmentDirection;  // from a to b
    double openingValue;         // value of the cell that opened the way; the target's value must be higher
    double lowerBound = closed;  // lower bound for the value at the target, see LeastPrice
};

// The distance, in cells, up to which the search for ways looks in any direction.
inline constexpr int reachOfWays = 6;

// For `placeOf`, see CellOrder::choose.
template<class PlaceOf> class Surroundings {
public:
    Surroundings(const Tiles& tiles, const Taken& taken, PlaceOf placeOf)
        : cells_(tiles.cells), placeOf_(placeOf), steps_(tiles.steps()), value_(taken.value), takenCell_(taken.cell) {}

    template<class Use> void forEachStraightWay(Use use) const {
        for (const Direction d : {5, 6, 7, 4, 0, 3, 2, 1})
            if (const CellIndex target = takenCell_ + steps_[d]; isOpen(target))
                use(Way{target, takenCell_, takenCell_, -offsetTo(d), -offsetTo(d), 0, value_});
    }

    template<class Use> void forEachWayAcross(Use use) const {
        for (Direction d = 0; d < directions; ++d)
            if (isOpen(takenCell_ + steps_[d])) findEarlierSegments(takenCell_ + steps_[d], d, use);
        for (Direction d = 0; d < directions; ++d) {
            const CellIndex neighbour = takenCell_ + steps_[d];
            if (ofOneFront(neighbour, takenCell_) && isFront(neighbour)) {
                offerAlong(neighbour, d, true, use);
                offerAlong(neighbour, d, false, use);
            }
        }
    }

private:
    const Cell& at(CellIndex cell) const { return cells_[placeOf_(cell)]; }
    bool ofOneFront(CellIndex a, CellIndex b) const { return at(a).source == at(b).source; }
    bool isClosed(CellIndex cell) const { return at(cell).value == closed; }
    bool isOpen(CellIndex cell) const {
        return at(cell).value > value_ || (at(cell).value == value_ && cell > takenCell_);
    }
    bool isTaken(CellIndex cell) const { return !isOpen(cell) && !isClosed(cell); }
    // Whether the cell was taken and has an open neighbour.
    bool isFront(CellIndex cell) const {
        if (!isTaken(cell)) return false;
        for (const CellIndex step : steps_)
            if (isOpen(cell + step)) return true;
        return false;
    }
    bool touchesTaken(CellIndex cell) const {
        for (const CellIndex step : steps_)
            if (isTaken(cell + step)) return true;
        return false;
    }

    // Offers the segment between the taken cell and its neighbour in direction `d` to the cells on both sides of its
    // line. Starts at one end of the segment and proceeds outwards until it meets closed ground.
    template<class Use> void offerAlong(CellIndex neighbour, Direction d, bool beyondNeighbour, Use use) const {
        const Direction outwards = beyondNeighbour ? d : opposite(d);
        CellIndex lineCell = beyondNeighbour ? neighbour : takenCell_;
        Offset offsetFromTaken = beyondNeighbour ? offsetTo(d) : Offset{};
        // Beside a diagonal line, the relevant cells are those that share a side with its cells. Two of them lie
        // between the ends of the segment.
        const int turn = isDiagonal(d) ? 3 : 2;
        const bool offeredFromOtherEnd = isDiagonal(d) && !beyondNeighbour;
        bool reachable[2] = {true, true};
        for (int k = 0; k < 3;
             ++k, lineCell += steps_[outwards], offsetFromTaken = offsetFromTaken + offsetTo(outwards)) {
            const bool ends = isClosed(lineCell);
            // The cells beside the taken one can still be reached from the segment.
            if (ends && (k != 1 || beyondNeighbour)) break;
            for (int side = 0; side < 2; ++side) {
                const Direction sideDirection = (outwards + (side == 0 ? turn : -turn)) & 7;
                const CellIndex target = lineCell + steps_[sideDirection];
                reachable[side] = reachable[side] && !isClosed(target);
                // Open cells that the front hasn't touched yet are considered later.
                if (!reachable[side] || !isOpen(target) || (k == 0 && offeredFromOtherEnd) ||
                    !(isTaken(lineCell) || touchesTaken(target)))
                    continue;
                const Offset toHere = -(offsetFromTaken + offsetTo(sideDirection));
                use(Way{target, takenCell_, neighbour, toHere, toHere + offsetTo(d), d, value_});
            }
            if (ends) break;
        }
    }

    // Finds segments for an open neighbour in direction `d` that the front touches for the first time, or that none of
    // its taken neighbours could reach, because their directions were forbidden.
    template<class Use> void findEarlierSegments(CellIndex target, Direction d, Use use) const {
        if (at(target).value != notReached)
            for (Direction n = 0; n < directions; ++n)
                if (n != opposite(d) && isTaken(target + steps_[n])) return;
        for (Direction ray = 0; ray < directions; ++ray)
            for (const int side : {-1, 1}) {
                // The line to the side of the ray. Its first segment, nearest to the target, would contain the taken
                // cell.
                const CellIndex start = target + steps_[(ray + side) & 7], step = steps_[ray];
                const CellIndex a = start + step, b = a + step, c = b + step;
                if (!isTaken(b) || ray == opposite(d) || isClosed(start) || isClosed(a) || isClosed(target + step) ||
                    isClosed(target + 2 * step) || !isFront(b))
                    continue;
                const Offset toB = offsetTo(ray + side) + 2 * offsetTo(ray);
                if (ofOneFront(a, b) && isFront(a)) use(Way{target, a, b, toB + -offsetTo(ray), toB, ray, value_});
                if (ofOneFront(b, c) && isOpen(target + 2 * step) && !isClosed(target + 3 * step) && isFront(c))
                    use(Way{target, b, c, toB, toB + offsetTo(ray), ray, value_});
            }
    }

    const CellPlane<Cell>& cells_;
    PlaceOf placeOf_;
    const std::array<CellIndex, directions>& steps_;
    double value_;
    CellIndex takenCell_;
};

}  // namespace vexa::fmm
