#pragma once
// The cost of a move to a neighbouring cell, computed for all eight directions at once:
//
//     step = (cost_a * horizontal_a + cost_b * horizontal_b) * vertical * surface * half the length of the move
//
// The sum of both costs times half the length is the mean cost times the length. Each function below adds one term, and
// removes moves that it forbids. A cost or factor that isn't positive forbids the move with a warning. An infinite one,
// which means an intended barrier, forbids it without.

#include "distance_engine/frame/factor_rules.h"
#include "distance_engine/frame/grid.h"

#include <array>
#include <bit>

namespace vexa::fmm {

// A cell and its eight neighbours, as plain numbers, so that rules can be tested without a block.
struct Moves {
    unsigned openDirections = 0;  // bit d is set while the move in direction d is possible
    bool towardsSource = false;   // the move is evaluated as leading from the neighbour to the cell
    double cost0 = 1, horizontal0 = -1, vertical0 = 0, surface0 = 0;     // of the cell
    std::array<double, directions> cost, horizontal, vertical, surface;  // of its neighbours
    std::array<double, directions> step{};

    template<class Use> void forEachOpen(Use use) {
        for (unsigned left = openDirections; left != 0; left &= left - 1) use(std::countr_zero(left));
    }
    void forbid(Direction d) { openDirections &= ~(1u << d); }
};

inline bool isPositive(double factor) { return !(static_cast<float>(factor) <= 0); }

// The sum of both cells' costs.
inline void addCosts(Moves& moves, bool& valueWarning) {
    moves.forEachOpen([&](Direction d) {
        moves.step[d] = moves.cost0 + moves.cost[d];
        if (!isPositive(moves.cost0) || !isPositive(moves.cost[d])) {
            valueWarning = true;
            moves.forbid(d);
        }
    });
}

// Weights the cost of each cell with its horizontal factor. Only for moves that addCosts left open.
template<AngleLaw Law> void weigh(const Law& law, const MoveTable& table, Moves& moves, bool& valueWarning) {
    moves.forEachOpen([&](Direction d) {
        const double azimuth = table.azimuth[moves.towardsSource ? opposite(d) : d];
        const double factor0 = EvaluateHorizontalFactor(law, moves.horizontal0, azimuth);
        const double factor = EvaluateHorizontalFactor(law, moves.horizontal[d], azimuth);
        moves.step[d] = moves.cost0 * factor0 + moves.cost[d] * factor;
        if (!isPositive(factor0) || !isPositive(factor)) {
            valueWarning = true;
            moves.forbid(d);
        }
    });
}

// Applies the vertical factor. Lengths are in the unit of the heights.
template<SlopeLaw Law> void slope(const Law& law, const MoveTable& table, Moves& moves, bool& valueWarning) {
    moves.forEachOpen([&](Direction d) {
        const double climb = moves.vertical[d] - moves.vertical0;
        const double factor = law(moves.towardsSource ? -climb : climb, table.length[d]);
        moves.step[d] *= factor;
        if (!isPositive(factor)) {
            valueWarning = true;
            moves.forbid(d);
        }
    });
}

// Applies the additional length of the way over the surface. This isn't a slope factor.
inline void stretch(const MoveTable& table, Moves& moves) {
    moves.forEachOpen([&](Direction d) {
        const double rise = (moves.surface[d] - moves.surface0) / table.length[d];
        moves.step[d] *= std::sqrt(rise * rise + 1);
    });
}

}  // namespace vexa::fmm
