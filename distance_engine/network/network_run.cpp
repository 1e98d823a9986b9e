/*
 * Spreads accumulated cost from cell to cell over the eight neighbours, cheapest cell first. For
 * each cell popped, MoveCosts works out the step cost of all open directions together, and
 * spread() turns these into offers that replace dearer values in the neighbours. Because an offer
 * is not meant to fall below the value it starts from, a cell that has been popped is final.
 */
#include "distance_engine/network/network_run.h"

#include "distance_engine/network/move_cost.h"

namespace vexa::fmm {

namespace {

/// The moves of a run with factors or a surface. The laws are chosen once, as functions over all eight moves.
class MoveCosts {
public:
    // As the laws are picked here, the rasters and the kinds of law must not change during the
    // run. The object keeps references to the tiles and their settings.
    explicit MoveCosts(const Tiles& tiles) : tiles_(tiles), settings_(tiles.settings()) {
        if (tiles.horizontal)
            weigh_ = std::visit([](const auto& law) -> Weigh {
                using Law = std::decay_t<decltype(law)>;
                // A null pointer makes operator() skip the step altogether, so a raster without a
                // law costs no work per move.
                if constexpr (std::is_same_v<Law, HfNone>)
                    return nullptr;
                else
                    return [](const HorizontalFactor& f, Moves& m, bool& refused) { weigh(std::get<Law>(f), m, refused); };
            }, settings_.horizontalFactor);
        if (tiles.vertical)
            slope_ = std::visit([](const auto& law) -> Slope {
                using Law = std::decay_t<decltype(law)>;
                if constexpr (std::is_same_v<Law, VfNone>)
                    return nullptr;
                else
                    return [](const VerticalFactor& f, double size, Moves& m, bool& refused) {
                        slope(std::get<Law>(f), size, m, refused);
                    };
            }, settings_.verticalFactor);
    }

    // The caller sets moves.open beforehand, since the last step visits only open directions.
    // Gathering has to come first because the later steps work on the values it copies.
    void operator()(CellIndex cell, Moves& moves, bool& refused) const {
        gather(cell, moves);
        addCosts(moves, refused);
        if (weigh_)
            weigh_(settings_.horizontalFactor, moves, refused);
        if (slope_)
            slope_(settings_.verticalFactor, settings_.cellSize(), moves, refused);
        if (tiles_.surface)
            stretch(settings_.cellSize(), moves);
        moves.forEachOpen([&](Direction d) { moves.step[d] *= halfLength(d); });
    }

private:
    using Weigh = void (*)(const HorizontalFactor&, Moves&, bool&);
    using Slope = void (*)(const VerticalFactor&, double, Moves&, bool&);

    void gather(CellIndex cell, Moves& moves) const {
        const auto read = [&](const CellPlane<double>& plane, double& own, std::array<double, directions>& others) {
            // Without a raster the fields keep what they held; the steps that need them are
            // skipped as well.
            if (!plane)
                return;
            own = plane[cell];
            for (Direction d = 0; d < directions; ++d)
                others[d] = plane[cell + tiles_.steps()[d]];
        };
        moves.cost0 = tiles_.cells[cell].cost;
        for (Direction d = 0; d < directions; ++d)
            moves.cost[d] = tiles_.cells[cell + tiles_.steps()[d]].cost;
        read(tiles_.horizontal, moves.horizontal0, moves.horizontal);
        read(tiles_.vertical, moves.vertical0, moves.vertical);
        read(tiles_.surface, moves.surface0, moves.surface);
    }

    const Tiles& tiles_;
    const DistanceSettings& settings_;
    Weigh weigh_ = nullptr;
    Slope slope_ = nullptr;
};

/// The least-cost search. Each cell that is taken has its final value and offers its neighbours a way on.
void spread(FmmRunState& run, const MoveCosts& costs) {
    Tiles& tiles = run.tiles;
    const double cellSize = tiles.settings().cellSize();
    bool warned = false;
    while (run.PopCheapest()) {
        const CellIndex cell = run.cell;
        // Has to precede any look at the neighbours. One cell around is enough, as nothing here
        // reads further away.
        tiles.LoadAround(cell, 1);
        const double value = tiles.cells[cell].value;
        const SourceCharacteristicsEntry& source = *tiles.sources[tiles.cells[cell].source].characteristics;
        // The capacity itself is still allowed, here and for offers: only a greater value is
        // refused. Such a source is reset and makes no offers.
        if (value > source.capacity) {  // only a source can start out like this
            tiles.cells[cell].value = notReached;
            tiles.markChanged(cell);
            continue;
        }

        // An offer is never below the cell's own value, so only dearer neighbours are worth looking at.
        Moves moves;
        moves.towardsSource = source.towardsSource;
        // Bit d stands for direction d. If only the neighbours in directions 0 and 3 are dearer,
        // the mask is 1 + 8 = 9.
        for (Direction d = 0; d < directions; ++d)
            moves.open |= static_cast<unsigned>(tiles.cells[cell + tiles.steps()[d]].value > value) << d;
        costs(cell, moves, warned);

        // A resistance rate of 0.1 gives a growth of 1.1 per move. After a first move of cost 10,
        // a second of cost 20 makes 10 * 1.1 + 20 = 31 towards the source, but 20 * 1.1 + 10 = 32
        // away from it, where grown is 1.1 by then.
        const double growth = 1 + source.resistanceRate, grown = tiles.growth ? tiles.growth[cell] : 1;
        moves.forEachOpen([&](Direction d) {
            const double cost = cellSize * source.costMultiplier * moves.step[d];
            // A cost of exactly zero makes no offer, rather than a free move.
            if (cost == 0)
                return;
            // Resistance grows with every move: seen from the source the later moves weigh more, seen from the
            // traveller the earlier ones.
            double offer = source.towardsSource ? value * growth + cost : cost * grown + value;
            // Done before the comparisons, so that the capacity and the neighbour are tested
            // against the very number that gets stored.
            offer = raisedAbove(value, offer, warned);
            const CellIndex neighbour = cell + tiles.steps()[d];
            // Strictly dearer: of two equal offers the earlier one keeps its link, and the cell is
            // not improved again for nothing.
            if (offer <= source.capacity && tiles.cells[neighbour].value > offer) {
                // The direction is seen from the neighbour, pointing back to this cell. An azimuth
                // of 0 is passed on as 360.
                const double back = DirectionAzimuth[opposite(d)];
                run.improve(neighbour, cell, offer,
                            {static_cast<float>(back == 0 ? 360 : back), static_cast<std::uint8_t>(backLink(d)),
                             grown * growth});
            }
        });
    }
    // Set only when needed, so a warning raised earlier in the run is not cleared.
    if (warned)
        run.valueWarning = true;
}

}  // namespace

void PropagateNetworkDistance(FmmRunState& run) { spread(run, MoveCosts(run.tiles)); }

}  // namespace vexa::fmm
