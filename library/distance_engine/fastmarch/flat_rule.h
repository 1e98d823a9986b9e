#pragma once
// Fast marching in the plane, where only the cost of the entered cell matters.
//
//      Q  T      A has just been taken, T is open. The front reaches T straight from A, or, when Q belongs to it too,
//      K  A      as a line through A and Q: T's value u then solves ((u - a) / TA)^2 + ((u - q) / TQ)^2 = cost^2.

#include "distance_engine/fastmarch/geometry.h"
#include "distance_engine/fastmarch/offers.h"

#include <algorithm>
#include <array>

namespace vexa::fmm {

class FlatRule {
public:
    explicit FlatRule(const Tiles& tiles)
        : lengths_(MoveTable(tiles.settings().cellWidth, tiles.settings().cellHeight).length) {
        const double east = lengths_[0] * lengths_[0], south = lengths_[2] * lengths_[2], both = east + south;
        squaredDiagonal_ = both;
        rootWeight_ = lengths_[0] * lengths_[2] / both;
        weight_ = {south / both, east / both};
    }

    void settle(FmmRunState&, bool&) const {}
    template<class PlaceOf>
    void offer(FmmRunState& run, const Taken& taken, PlaceOf placeOf, bool& valueWarning) const {
        const auto& steps = run.tiles.steps();
        const auto neighbour = [&](Direction d) -> const Cell& {
            return run.tiles.cells[placeOf(taken.cell + steps[d])];
        };
        const double multiplier = taken.characteristics.costMultiplier;

        // The four side neighbours of A, clockwise from the east, and behind each of them a corner cell that may belong
        // to the front.
        std::array<bool, 4> ground;
        std::array<double, 4> corner;
        for (int k = 0; k < 4; ++k) {
            ground[k] = neighbour(2 * k).value != closed;
            const Cell& q = neighbour(2 * k + 1);
            corner[k] = taken.isFrontWith(q, taken.cell + steps[2 * k + 1]) ? q.value : noLine;
        }

        for (int k = 0; k < 4; ++k) {
            const Cell& target = neighbour(2 * k);
            if (!(target.value > taken.value)) continue;
            const double cost = multiplier * costOf(target, valueWarning);
            // The cell K in the square of each line must be open, too. Otherwise the line would cut a corner of closed
            // ground.
            const int before = (k + 3) & 3, after = (k + 1) & 3;
            const double left = ground[before] ? corner[before] : noLine, right = ground[after] ? corner[k] : noLine;
            const double fromLeft = lineArrival(k, taken.value, left, cost);
            const double fromRight = lineArrival(k, taken.value, right, cost);
            Offer offer{fromLeft, fromLeft - left, -1};
            if (fromRight < fromLeft) offer = {fromRight, fromRight - right, 1};
            if (!(offer.value <= taken.characteristics.capacity)) offer = straight(taken, cost * lengths_[2 * k]);
            make(run, taken, 2 * k, offer, valueWarning);
        }
        for (Direction d = 1; d < directions; d += 2) {
            const Cell& target = neighbour(d);
            if (!(target.value > taken.value)) continue;
            const double cost = multiplier * costOf(target, valueWarning);
            make(run, taken, d, straight(taken, cost * lengths_[d]), valueWarning);
        }
    }

private:
    struct Offer {
        double value;
        double aboveCorner;  // difference from the value of the other cell of the line, if there is one
        int side;            // position of that cell as seen from A: left (-1) or right (1); 0: no line
        bool isRaised = false;
    };
    static Offer straight(const Taken& taken, double cost) {
        Offer offer{0, 0, 0};
        offer.value = raisedAbove(taken.value, taken.value + cost, offer.isRaised);
        return offer;
    }
    static constexpr double noLine = closed;

    // The value at which a front that passed A at `a` and Q at `q` reaches the cell beside both. `side` counts the
    // sides of A from the east, clockwise. The front must have passed A before, also when the results are rounded to
    // single precision.
    double lineArrival(int side, double a, double q, double cost) const {
        const double apart = a - q, root = squaredDiagonal_ * cost * cost - apart * apart;
        const double value =
            a * weight_[side & 1] + q * weight_[~side & 1] + std::sqrt(std::max(root, 0.0)) * rootWeight_;
        return root >= 0 && static_cast<float>(value) > static_cast<float>(a) ? value : impossible;
    }

    void make(FmmRunState& run, const Taken& taken, Direction d, const Offer& offer, bool& valueWarning) const {
        const CellIndex target = taken.cell + run.tiles.steps()[d];
        if (!(offer.value < run.tiles.cells[target].value) || !(offer.value <= taken.characteristics.capacity)) return;
        valueWarning |= offer.isRaised;
        CellIndex origin = taken.cell;
        if (offer.side != 0 && run.tiles.sourceLocation) {
            const CellIndex corner = taken.cell + run.tiles.steps()[(d + offer.side) & 7];
            const double length = lengths_[d], aside = lengths_[(d + 2) & 7];
            const bool isNearer = offer.aboveCorner / (aside * aside) > (offer.value - taken.value) / (length * length);
            origin =
                isNearer ? ancestor(run.tiles, target, corner, origin) : ancestor(run.tiles, target, origin, corner);
        }
        run.improve(target, origin, offer.value, {run.tiles.localDirection ? directionBack(taken, d, offer) : 0});
    }

    // The direction back to the source: the negative gradient of the values.
    float directionBack(const Taken& taken, Direction d, const Offer& offer) const {
        const double width = lengths_[0], height = lengths_[2];
        if (offer.side == 0) return DirectionFromVector({-width * columnStep[d], height * rowStep[d]});
        const Direction aside = (d + 2 * offer.side) & 7;
        const double aboveA = offer.value - taken.value;
        return DirectionFromVector({(columnStep[aside] * offer.aboveCorner - columnStep[d] * aboveA) / width,
                                    (rowStep[d] * aboveA - rowStep[aside] * offer.aboveCorner) / height});
    }

    std::array<double, directions> lengths_;
    double squaredDiagonal_, rootWeight_;  // squared length of a cell's diagonal; see lineArrival
    std::array<double, 2> weight_;         // weight of A for targets to the east or west, and to the north or south
};

}  // namespace vexa::fmm
