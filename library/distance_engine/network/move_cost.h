#pragma once
// What a move to a neighbouring cell costs, for the moves in all eight directions at once:
//
//     step = (cost_a * horizontal_a + cost_b * horizontal_b) * vertical * surface * half the length of the move
//
// The sum of the two costs over half the length is the mean cost over all of it. Each function below adds one term and
// takes the moves away that it forbids. A cost or factor that is not positive forbids a move with a warning, an
// infinite one without: it says on purpose that there is no way.

#include "distance_engine/frame/factor_rules.h"
#include "distance_engine/frame/grid.h"

#include <array>
#include <bit>

namespace vexa::fmm {

// One cell and its eight neighbours. Plain numbers, so that every rule can be tested without a block around it.
struct Moves {
    unsigned open = 0;           // bit d: the move in direction d is still possible
    bool towardsSource = false;  // a move is judged as made from the neighbour to the cell
    double cost0 = 1, horizontal0 = -1, vertical0 = 0, surface0 = 0;     // of the cell
    std::array<double, directions> cost, horizontal, vertical, surface;  // of its neighbours
    std::array<double, directions> step{};

    template<class Use> void forEachOpen(Use use) {
        for (unsigned left = open; left != 0; left &= left - 1) use(std::countr_zero(left));
    }
    void forbid(Direction d) { open &= ~(1u << d); }
};

inline bool isPositive(double factor) { return !(static_cast<float>(factor) <= 0); }

// Costs alone.
inline void addCosts(Moves& moves, bool& refused) {
    moves.forEachOpen([&](Direction d) {
        moves.step[d] = moves.cost0 + moves.cost[d];
        if (!isPositive(moves.cost0) || !isPositive(moves.cost[d])) {
            refused = true;
            moves.forbid(d);
        }
    });
}

// Costs weighted by how each of the two cells lies to the direction of travel. For moves that addCosts left open.
template<AngleLaw Law> void weigh(const Law& law, const MoveTable& table, Moves& moves, bool& refused) {
    moves.forEachOpen([&](Direction d) {
        const double azimuth = table.azimuth[moves.towardsSource ? opposite(d) : d];
        const double factor0 = EvaluateHorizontalFactor(law, moves.horizontal0, azimuth);
        const double factor = EvaluateHorizontalFactor(law, moves.horizontal[d], azimuth);
        moves.step[d] = moves.cost0 * factor0 + moves.cost[d] * factor;
        if (!isPositive(factor0) || !isPositive(factor)) {
            refused = true;
            moves.forbid(d);
        }
    });
}

// The slope of the vertical raster. Lengths have the unit of its heights.
template<SlopeLaw Law> void slope(const Law& law, const MoveTable& table, Moves& moves, bool& refused) {
    moves.forEachOpen([&](Direction d) {
        const double climb = moves.vertical[d] - moves.vertical0;
        const double factor = law(moves.towardsSource ? -climb : climb, table.length[d]);
        moves.step[d] *= factor;
        if (!isPositive(factor)) {
            refused = true;
            moves.forbid(d);
        }
    });
}

// The way over the surface is longer than the way on the map. It never counts as a slope.
inline void stretch(const MoveTable& table, Moves& moves) {
    moves.forEachOpen([&](Direction d) {
        const double rise = (moves.surface[d] - moves.surface0) / table.length[d];
        moves.step[d] *= std::sqrt(rise * rise + 1);
    });
}

}  // namespace vexa::fmm
