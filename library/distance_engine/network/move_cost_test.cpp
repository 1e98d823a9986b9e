/*
 * Follows moves through addCosts, weigh, slope and stretch in the order in which a step is built
 * up, since weigh replaces the sum of addCosts and the others multiply it. All tests start from
 * the same cell and change what they need.
 */
#include "distance_engine/network/move_cost.h"

#include <gtest/gtest.h>

namespace vexa::fmm {
namespace {

const MoveTable squares(10, 10);

// A cell with cost 1, surrounded by cells with cost 3.
Moves allMoves() {
    Moves moves;
    moves.openDirections = 0xFF;
    moves.cost.fill(3);
    moves.horizontal.fill(-1);
    moves.vertical.fill(0);
    moves.surface.fill(0);
    return moves;
}

TEST(MoveCost, TermsMultiplyInAllEightDirections) {
    bool refused = false;
    Moves moves = allMoves();
    moves.horizontal0 = 90;  // east; the neighbours have no direction
    moves.vertical0 = 2;
    moves.surface0 = 10;
    addCosts(moves, refused);
    EXPECT_EQ(moves.step[0], 4);
    weigh(HfForward{0.5, 2}, squares, moves, refused);
    slope(VfBinary{{-0.2, 0.2}, 3}, squares, moves, refused);
    stretch(squares, moves);
    const double s2 = std::sqrt(2), diagonal = std::sqrt(1.5);
    // Eastwards, the cell's cost of 1 is weighted with 0.5 and the neighbour's 3 with 1, which
    // gives 3.5; diagonally, 1 * 2 + 3 = 5. The fall of 2 over 10 lies on the limit of -0.2 and
    // still gets factor 3. The surface falls by 10 over 10, hence the root of 2.
    const double expected[] = {3.5 * 3 * s2, 5 * 3 * diagonal, 0, 0, 0, 0, 0, 5 * 3 * diagonal};
    for (const Direction d : {0, 1, 7}) EXPECT_DOUBLE_EQ(moves.step[d], expected[d]) << d;
    for (const Direction d : {2, 3, 4, 5, 6}) EXPECT_EQ(moves.step[d], impossible) << d;
    EXPECT_FALSE(refused);
}

TEST(MoveCost, TowardsTheSourceTheMoveIsReversed) {
    bool refused = false;
    Moves moves = allMoves();
    moves.towardsSource = true;
    moves.horizontal0 = 90;
    moves.vertical0 = 1;
    addCosts(moves, refused);
    weigh(HfForward{0.5, 2}, squares, moves, refused);
    // Only uphill moves are allowed, and here they lead from the neighbours to the cell.
    slope(VfBinary{{0, 1}, 1}, squares, moves, refused);
    EXPECT_EQ(moves.step[0], impossible);
    // Direction 4 is evaluated with the azimuth of direction 0, which is east, so the sum is 0.5 +
    // 3. The climb from 0 to 1 is allowed.
    EXPECT_EQ(moves.step[4], 3.5);
}

TEST(MoveCost, WhatIsNotPositiveInSinglePrecisionIsRefused) {
    const struct {
        double cost, horizontal, vertical;
        bool refused;
    } cases[] = {{1, 1, 1, false}, {0, 1, 1, true}, {-2, 1, 1, true},          {1e-50, 1, 1, true},
                 {1, 0, 1, true},  {1, 1, 0, true}, {1, impossible, 1, false}, {1, 1, impossible, false}};
    for (const auto& c : cases) {
        // The functions set the flag but don't clear it, so each case needs its own.
        bool refused = false;
        Moves moves = allMoves();
        // The cell itself keeps cost 1: one bad cost of the two is enough. 1e-50 becomes 0 as a
        // float.
        moves.cost.fill(c.cost);
        moves.horizontal.fill(0);
        addCosts(moves, refused);
        weigh(HfBinary{c.horizontal, 180}, squares, moves, refused);
        slope(VfBinary{{-1, 1}, c.vertical}, squares, moves, refused);
        EXPECT_EQ(refused, c.refused) << c.cost << ' ' << c.horizontal << ' ' << c.vertical;
        // An impossible factor leaves the moves open, with an infinite step.
        EXPECT_EQ(moves.openDirections, c.refused ? 0u : 0xFFu);
    }
}

}  // namespace
}  // namespace vexa::fmm
