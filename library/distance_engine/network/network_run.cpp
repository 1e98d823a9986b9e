/*
 * Spreads travel costs over a raster from the cells in the run's queue: the cheapest cell is
 * taken, its eight moves are priced, and neighbours that gain are offered a new value. A cost
 * object prices the moves and the search judges the offers, while `Moves` carries the steps, the
 * open directions and the sense of movement between them. The entry function picks the cost object
 * by the rasters that are bound, and the cell layout becomes a template argument, so the inner
 * loops decide neither.
 */
#include "distance_engine/network/network_run.h"

#include "distance_engine/network/move_cost.h"

namespace vexa::fmm {

namespace {

// Computes the moves for runs with factors or a surface. The laws are selected once, as functions over all eight moves.
template<class PlaceOf> class MoveCosts {
public:
    // Members are initialized in the order of their declaration, so `settings_` must stay above
    // `table_`, which takes the cell size from it.
    MoveCosts(const Tiles& tiles, PlaceOf placeOf)
        : tiles_(tiles),
          placeOf_(placeOf),
          settings_(tiles.settings()),
          table_(settings_.cellWidth, settings_.cellHeight) {
        // Without a horizontal raster the pointer stays null and the horizontal factor in the
        // settings is ignored. The vertical factor works the same way.
        if (tiles.horizontal)
            weigh_ = std::visit(
                []<class Law>(const Law&) -> Weigh {
                    // The lambda captures nothing, so it converts to a plain function pointer.
                    // `std::get` throws if the settings hold another law than the one visited
                    // here, so they must not change during a run.
                    return [](const HorizontalFactor& f, const MoveTable& table, Moves& m, bool& valueWarning) {
                        weigh(std::get<Law>(f), table, m, valueWarning);
                    };
                },
                settings_.horizontalFactor);
        if (tiles.vertical)
            slope_ = std::visit(
                []<class Law>(const Law&) -> Slope {
                    return [](const VerticalFactor& f, const MoveTable& table, Moves& m, bool& valueWarning) {
                        slope(std::get<Law>(f), table, m, valueWarning);
                    };
                },
                settings_.verticalFactor);
    }

    void operator()(CellIndex cell, Moves& moves, bool& valueWarning) const {
        // An offer is never below the cell's own value, so only moves to more expensive cells are computed.
        moves.openDirections = 0;
        // The shifted comparison sets bit d without a branch. Equal values leave the direction
        // closed.
        for (Direction d = 0; d < directions; ++d) {
            const double there = tiles_.cells[placeOf_(cell + tiles_.steps()[d])].value;
            moves.openDirections |= static_cast<unsigned>(there > tiles_.cells[placeOf_(cell)].value) << d;
        }
        // The laws have no access to the tiles, so what they read must be in `moves` before they
        // run.
        gather(cell, moves);
        addCosts(moves, valueWarning);
        if (weigh_) weigh_(settings_.horizontalFactor, table_, moves, valueWarning);
        if (slope_) slope_(settings_.verticalFactor, table_, moves, valueWarning);
        if (tiles_.surface) stretch(table_, moves);
        // Half the length turns the sum of two costs into their mean times the length: 1 and 3
        // over a length of 1 give 4 * 0.5 = 2.
        moves.forEachOpen([&](Direction d) { moves.step[d] *= table_.length[d] * 0.5; });
    }

private:
    using Weigh = void (*)(const HorizontalFactor&, const MoveTable&, Moves&, bool&);
    using Slope = void (*)(const VerticalFactor&, const MoveTable&, Moves&, bool&);

    void gather(CellIndex cell, Moves& moves) const {
        const auto read = [&](const CellPlane<double>& plane, double& own, std::array<double, directions>& others) {
            // An absent raster leaves its fields unset, so only code that runs under the same
            // condition may read them.
            if (!plane) return;
            own = plane[placeOf_(cell)];
            for (Direction d = 0; d < directions; ++d) others[d] = plane[placeOf_(cell + tiles_.steps()[d])];
        };
        moves.cost0 = tiles_.cells[placeOf_(cell)].cost;
        for (Direction d = 0; d < directions; ++d)
            moves.cost[d] = tiles_.cells[placeOf_(cell + tiles_.steps()[d])].cost;
        read(tiles_.horizontal, moves.horizontal0, moves.horizontal);
        read(tiles_.vertical, moves.vertical0, moves.vertical);
        read(tiles_.surface, moves.surface0, moves.surface);
    }

    const Tiles& tiles_;
    PlaceOf placeOf_;
    const DistanceSettings& settings_;
    MoveTable table_;
    Weigh weigh_ = nullptr;
    Slope slope_ = nullptr;
};

// Computes the moves for runs with a cost raster only, the most common case, without branches or calls.
template<class PlaceOf> class PlainCosts {
public:
    // A table for cells of half the size yields half the lengths: cells of 10 by 10 give 5 for a
    // straight move and about 7.07 for a diagonal one.
    PlainCosts(const Tiles& tiles, PlaceOf placeOf)
        : withRefusals_(tiles, placeOf),
          cells_(tiles.cells),
          placeOf_(placeOf),
          steps_(tiles.steps()),
          halfLengths_(MoveTable(tiles.settings().cellWidth / 2, tiles.settings().cellHeight / 2).length) {}

    void operator()(CellIndex cell, Moves& moves, bool& valueWarning) const {
        const float cost0 = cells_[placeOf_(cell)].cost;
        float lowestCost = cost0;
        for (Direction d = 0; d < directions; ++d) {
            const float cost = cells_[placeOf_(cell + steps_[d])].cost;
            lowestCost = std::min(lowestCost, cost);
            // Both costs are widened before they are added, so the sum isn't rounded to single
            // precision.
            moves.step[d] = (double{cost0} + double{cost}) * halfLengths_[d];
        }
        // Here the neighbours' values aren't compared; `spread` closes the directions that gain
        // nothing.
        moves.openDirections = 0xFF;
        // One test covers the cell and its eight neighbours, and its negated form also catches a
        // NaN in the cell itself. The general path then prices the moves again and decides anew
        // which directions are open.
        if (!(lowestCost > 0)) withRefusals_(cell, moves, valueWarning);
    }

private:
    MoveCosts<PlaceOf> withRefusals_;
    const CellPlane<Cell>& cells_;
    PlaceOf placeOf_;
    std::array<CellIndex, directions> steps_;
    std::array<double, directions> halfLengths_;
};

// Least-cost search (Dijkstra 1959). Each cell that is taken has its final value, and makes offers to its neighbours.
template<class Costs, class PlaceOf> void spread(FmmRunState& run, const Costs& costs, PlaceOf placeOf) {
    Tiles& tiles = run.tiles;
    // Cells are found through `placeOf`, whereas `tiles.growth` is indexed by the cell itself.
    const auto at = [&](CellIndex cell) -> const Cell& { return tiles.cells[placeOf(cell)]; };
    const std::array<CellIndex, directions> steps = tiles.steps();
    // The direction from a cell back to where a move began. North is 360.
    std::array<float, directions> wayBack;
    const MoveTable table(tiles.settings().cellWidth, tiles.settings().cellHeight);
    for (Direction d = 0; d < directions; ++d)
        wayBack[d] = d == 2 ? 360 : static_cast<float>(table.azimuth[opposite(d)]);
    bool valueWarning = false;

    while (run.PopCheapest()) {
        const CellIndex cell = run.cell;
        const double value = at(cell).value;
        const SourceCharacteristicsEntry& source = *tiles.sources[at(cell).source].characteristics;
        Moves moves;
        // This has to precede the pricing, since the laws learn the sense of movement only from
        // `moves`.
        moves.towardsSource = source.towardsSource;
        costs(cell, moves, valueWarning);

        // The cost grows with each move by the resistance rate. Seen from the source, later moves weigh more; for a
        // movement towards the source, earlier ones do.
        const double growth = 1 + source.resistanceRate, grown = tiles.growth ? tiles.growth[cell] : 1;
        // With a rate of 0.5 and moves of 1 and 2, the values from the source are 1 and 1 + 2 *
        // 1.5 = 4; towards it they are 1 and 1 * 1.5 + 2 = 3.5.
        const double weightOfWay = source.towardsSource ? growth : 1, weightOfMove = source.towardsSource ? 1 : grown;
        std::array<double, directions> offers;
        unsigned gains = 0;
        for (Direction d = 0; d < directions; ++d) {
            offers[d] = source.costMultiplier * moves.step[d] * weightOfMove + value * weightOfWay;
            gains |= static_cast<unsigned>(at(cell + steps[d]).value > offers[d]) << d;
        }
        moves.openDirections &= gains;
        moves.forEachOpen([&](Direction d) {
            const CellIndex neighbour = cell + steps[d];
            bool raised = false;
            const double offer = raisedAbove(value, offers[d], raised);
            // A zero step is refused here, because raising its offer would otherwise make it
            // passable. An offer equal to the capacity is accepted, a NaN is not. The neighbour is
            // compared again since raising may have cancelled the gain.
            if (source.costMultiplier * moves.step[d] == 0 || !(offer <= source.capacity) ||
                !(at(neighbour).value > offer))
                return;
            valueWarning |= raised;
            // The neighbour inherits the growth of the whole path: after two moves at a rate of
            // 0.5 it is 1.5 * 1.5 = 2.25.
            run.improve(neighbour, cell, offer, {wayBack[d], static_cast<std::uint8_t>(backLink(d)), grown * growth});
        });
    }
    run.valueWarning = valueWarning;
}

}  // namespace

void PropagateNetworkDistance(FmmRunState& run) {
    const Tiles& tiles = run.tiles;
    tiles.order().choose([&](auto placeOf) {
        // One of the three rasters is enough to need the general path, as the plain one reads
        // nothing but costs.
        if (tiles.horizontal || tiles.vertical || tiles.surface) spread(run, MoveCosts(tiles, placeOf), placeOf);
        else spread(run, PlainCosts(tiles, placeOf), placeOf);
    });
}

}  // namespace vexa::fmm
