#include "distance_engine/fastmarch/factor_rule.h"

namespace vexa::fmm {

template<class PlaceOf>
void FactorRule::offer(FmmRunState& run, const Taken& taken, PlaceOf placeOf, bool& valueWarning) {
    const Surroundings surroundings(tiles_, taken, placeOf);
    straight_.clear();
    surroundings.forEachStraightWay([&](const Way& way) { straight_.push_back(way); });
    std::array<Crossing, directions> crossings;
    search_.UpdateFromOnePoint(straight_, crossings.data(), valueWarning);
    for (std::size_t i = 0; i < straight_.size(); ++i) make(run, straight_[i], crossings[i], valueWarning);

    surroundings.forEachWayAcross([&](Way way) {
        const double value = tiles_.cells[way.target].value;
        way.lowerBound = leastPrice_(way, value);
        if (way.lowerBound >= value) return;
        waysAcross_.push_back(way);
        due_ = std::min(due_, way.lowerBound);
    });
}

template void FactorRule::offer(FmmRunState&, const Taken&, CellOrder::Rows, bool&);
template void FactorRule::offer(FmmRunState&, const Taken&, CellOrder::Squares, bool&);

void FactorRule::searchAll(FmmRunState& run, bool& valueWarning) {
    std::erase_if(waysAcross_, [&](const Way& way) { return way.lowerBound >= tiles_.cells[way.target].value; });
    crossings_.resize(waysAcross_.size());
    for (std::size_t i = 0; i < waysAcross_.size(); i += WaySearch::maxWays) {
        const std::size_t count = std::min<std::size_t>(WaySearch::maxWays, waysAcross_.size() - i);
        search_.UpdateFromTwoPoints({&waysAcross_[i], count}, &crossings_[i], valueWarning);
    }
    for (std::size_t i = 0; i < waysAcross_.size(); ++i) make(run, waysAcross_[i], crossings_[i], valueWarning);
    waysAcross_.clear();
    due_ = impossible;
}

void FactorRule::make(FmmRunState& run, const Way& way, const Crossing& crossing, bool& valueWarning) {
    // A crossing behind a barrier would be a shortcut that doesn't exist. Its value is below that of the cell that
    // opened the way, so such values are refused.
    const double capacity = tiles_.sources[tiles_.cells[way.a].source].characteristics->capacity;
    // A way over cells without cost wouldn't raise the value. It may be the only way that the directions allow, so it
    // isn't refused, but gets the lowest permitted value.
    bool isRaised = crossing.isRaised;
    const double value =
        search_.isFree(way, crossing.t) ? raisedAbove(way.openingValue, crossing.value, isRaised) : crossing.value;
    if (!(value > way.openingValue) || !(value < tiles_.cells[way.target].value) || !(value < capacity) ||
        search_.isBarred(way, crossing.t))
        return;
    valueWarning |= isRaised;
    const CellIndex from =
        crossing.t > 0.5 ? ancestor(tiles_, way.target, way.b, way.a) : ancestor(tiles_, way.target, way.a, way.b);
    run.improve(way.target, from, value,
                {tiles_.localDirection ? DirectionFromVector(search_.vectorBack(way, crossing.t)) : 0});
}

}  // namespace vexa::fmm
