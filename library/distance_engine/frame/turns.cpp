#include "distance_engine/frame/turns.h"

#include <algorithm>
#include <map>
#include <tuple>

namespace vexa::fmm {

namespace {

// What decides how a front goes on from a cell with some value. Those that go on for longest come first.
using Manner = std::tuple<double, double, double, bool>;
Manner mannerOf(const SourceCharacteristicsEntry& source) {
    return {-source.capacity, source.costMultiplier, source.resistanceRate, source.towardsSource};
}
// Whether a front that is cheaper somewhere stays so all the way on, and ends no sooner.
bool outdoes(const Manner& a, const Manner& b) {
    return std::get<0>(a) <= std::get<0>(b) && std::get<1>(a) <= std::get<1>(b) && std::get<2>(a) <= std::get<2>(b) &&
           std::get<3>(a) == std::get<3>(b);
}

}  // namespace

std::vector<Arrival> takeArrivals(Tiles& tiles) {
    tiles.LoadBox(tiles.box());
    std::vector<Arrival> arrivals;
    tiles.forEachCell(tiles.box(), [&](CellIndex i, std::int64_t, Position) {
        Cell& cell = tiles.cells[i];
        if (cell.source == 0 || cell.value == closed) return;
        Arrival arrival{.cell = i, .value = cell.value, .source = cell.source};
        if (tiles.backLink) arrival.backLink = tiles.backLink[i];
        if (tiles.localDirection) arrival.localDirection = tiles.localDirection[i];
        if (tiles.sourceLocation) arrival.sourceLocation = tiles.sourceLocation[i];
        if (tiles.growth) arrival.growth = tiles.growth[i];
        arrivals.push_back(arrival);
        cell.value = notReached;
        cell.source = 0;
    });
    return arrivals;
}

bool putArrival(Tiles& tiles, const Arrival& arrival) {
    Cell& cell = tiles.cells[arrival.cell];
    if (!(arrival.value < cell.value)) return false;
    cell.value = arrival.value;
    cell.source = arrival.source;
    if (tiles.backLink) tiles.backLink[arrival.cell] = arrival.backLink;
    if (tiles.localDirection) tiles.localDirection[arrival.cell] = arrival.localDirection;
    if (tiles.sourceLocation) tiles.sourceLocation[arrival.cell] = arrival.sourceLocation;
    if (tiles.growth) tiles.growth[arrival.cell] = arrival.growth;
    tiles.markChanged(arrival.cell);
    return true;
}

std::vector<std::vector<Turn>> turnsOf(const Tiles& tiles, std::vector<Arrival> sources) {
    std::map<Manner, Turn> byManner;
    for (const Arrival& source : sources)
        byManner[mannerOf(*tiles.sources[source.source].characteristics)].push_back(source);
    std::vector<std::vector<Turn>> rounds;
    std::vector<Manner> last;  // of each round
    for (auto& [manner, turn] : byManner) {
        const auto found = std::ranges::find_if(last, [&](const Manner& before) { return outdoes(before, manner); });
        const auto round = static_cast<std::size_t>(found - last.begin());
        if (found == last.end()) rounds.emplace_back(), last.push_back(manner);
        last[round] = manner;
        rounds[round].push_back(std::move(turn));
    }
    return rounds;
}

}  // namespace vexa::fmm
