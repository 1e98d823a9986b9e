/*
 * Plans the order in which sources start, and moves values out of a block and back between their
 * fronts. takeArrivals empties the block into a list, which turnsOf sorts and divides into turns,
 * and putArrival returns single entries of it. Since each round needs empty cells,
 * moveBetterStates sets the best values so far aside, and putBetterStates brings them back. None
 * of these functions touches a queue, so whoever puts values back has to push the cells as well.
 */
#include "distance_engine/frame/turns.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

namespace vexa::fmm {

namespace {

// The characteristics that determine how far a front spreads. Fronts that spread farthest come first.
using Manner = std::tuple<double, double, double, bool>;
// The capacity is negated so that the largest one sorts first. The start cost is left out: sources
// that differ only there share a turn.
Manner mannerOf(const SourceCharacteristicsEntry& source) {
    return {-source.capacity, source.costMultiplier, source.resistanceRate, source.towardsSource};
}
// Whether a front with characteristics `a` that has a lower value somewhere keeps it lower on all further ways, and
// spreads at least as far.
bool outdoes(const Manner& a, const Manner& b) {
    // Capacity 40 with multiplier 1 outdoes 10 with 2. Between 40 with 2 and 10 with 1, neither
    // outdoes the other, so they need separate rounds.
    return std::get<0>(a) <= std::get<0>(b) && std::get<1>(a) <= std::get<1>(b) && std::get<2>(a) <= std::get<2>(b) &&
           std::get<3>(a) == std::get<3>(b);
}

// Resets all cells with a value, after a call of `use` with their index.
template<class Use> void resetCells(Tiles& tiles, Use use) {
    tiles.passOver([&](CellIndex i) {
        Cell& cell = tiles.cells[i];
        if (cell.source == 0 || cell.value == closed) return;
        // Has to come before the reset, as the callers read the cell's state here.
        use(i);
        cell.value = notReached;
        cell.source = 0;
    });
}

}  // namespace

std::vector<Arrival> takeArrivals(Tiles& tiles) {
    std::vector<Arrival> arrivals;
    resetCells(tiles, [&](CellIndex i) { arrivals.push_back({tiles.stateOf(i), i}); });
    return arrivals;
}

bool putArrival(Tiles& tiles, const Arrival& arrival) {
    if (!(arrival.value < tiles.cells[arrival.cell].value)) return false;
    tiles.put(arrival.cell, arrival);
    return true;
}

void moveBetterStates(Tiles& tiles, const CellPlane<CellState>& bestStates) {
    resetCells(tiles, [&](CellIndex i) {
        CellState& best = bestStates[i];
        // A tie goes to the value in the cell, so the later round wins. The cell is emptied even
        // if the stored state is better.
        if (best.source == 0 || !(best.value < tiles.cells[i].value)) best = tiles.stateOf(i);
    });
}

void putBetterStates(Tiles& tiles, const CellPlane<CellState>& bestStates) {
    tiles.passOver([&](CellIndex i) {
        if (bestStates[i].source != 0) putArrival(tiles, {bestStates[i], i});
    });
}

std::vector<Turn> turnsOf(const Tiles& tiles, std::span<Arrival> sources) {
    std::map<Manner, std::size_t> rounds;
    std::vector<std::uint8_t> isKnownSource;  // by number of the source
    for (const Arrival& arrival : sources) {
        if (arrival.source >= isKnownSource.size()) isKnownSource.resize(arrival.source + std::size_t{1});
        if (!std::exchange(isKnownSource[arrival.source], 1))
            rounds[mannerOf(*tiles.sources[arrival.source].characteristics)] = 0;
    }
    std::vector<Manner> last;  // of each round
    // Manners come in ascending order, so one that outdoes another is visited before it. Each
    // joins the first round whose latest member outdoes it, which then holds for all earlier
    // members, too. With capacity and multiplier (40, 2), (20, 1), (10, 2), the second opens round
    // 1, and the third joins round 0.
    for (auto& [manner, round] : rounds) {
        const auto found = std::ranges::find_if(last, [&](const Manner& before) { return outdoes(before, manner); });
        round = static_cast<std::size_t>(found - last.begin());
        if (found == last.end()) last.push_back(manner);
        else *found = manner;
    }

    std::map<std::pair<std::size_t, Manner>, std::uint32_t> order;
    for (const auto& [manner, round] : rounds) order[{round, manner}] = 0;
    std::vector<std::size_t> roundOf;
    // The map is sorted by round and then by manner, so counting its entries numbers the turns in
    // starting order.
    for (auto& [place, turn] : order) {
        turn = static_cast<std::uint32_t>(roundOf.size());
        roundOf.push_back(place.first);
    }
    std::vector<std::uint32_t> turnOf(isKnownSource.size());
    for (std::uint32_t source = 0; source < isKnownSource.size(); ++source) {
        const Manner manner = mannerOf(*tiles.sources[source].characteristics);
        if (isKnownSource[source]) turnOf[source] = order[{rounds[manner], manner}];
    }
    // The cell as second key makes the order within a turn independent of how the arrivals were
    // listed.
    std::ranges::sort(sources, {}, [&](const Arrival& a) { return std::pair(turnOf[a.source], a.cell); });
    std::vector<Turn> turns;
    // Turns 0, 0, 1 give the spans [0, 2) and [2, 3). Without arrivals, there are no turns.
    for (std::size_t from = 0, to = 0; from < sources.size(); from = to) {
        const std::uint32_t turn = turnOf[sources[from].source];
        while (to < sources.size() && turnOf[sources[to].source] == turn) ++to;
        turns.push_back({roundOf[turn], sources.subspan(from, to - from)});
    }
    return turns;
}

}  // namespace vexa::fmm
