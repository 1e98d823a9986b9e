#include "distance_engine/fastmarch/factor_rule.h"

namespace vexa::fmm {

void FactorRule::offer(FmmRunState& run, const Taken& taken, bool& warned) {
    const Surroundings around(tiles_, taken);
    straight_.clear();
    around.forEachStraightWay([&](const Way& way) { straight_.push_back(way); });
    std::array<Crossing, directions> found;
    search_.UpdateFromOnePoint(straight_, found.data(), warned);
    for (std::size_t i = 0; i < straight_.size(); ++i) make(run, straight_[i], found[i], warned);

    around.forEachWayAcross([&](Way way) {
        const double value = tiles_.cells[way.target].value;
        way.least = leastPrice_(way, value);
        if (way.least >= value) return;
        waiting_.push_back(way);
        due_ = std::min(due_, way.least);
    });
}

void FactorRule::searchAll(FmmRunState& run, bool& warned) {
    std::erase_if(waiting_, [&](const Way& way) { return way.least >= tiles_.cells[way.target].value; });
    found_.resize(waiting_.size());
    for (std::size_t i = 0; i < waiting_.size(); i += WaySearch::most) {
        const std::size_t count = std::min<std::size_t>(WaySearch::most, waiting_.size() - i);
        search_.UpdateFromTwoPoints({&waiting_[i], count}, &found_[i], warned);
    }
    for (std::size_t i = 0; i < waiting_.size(); ++i) make(run, waiting_[i], found_[i], warned);
    waiting_.clear();
    due_ = impossible;
}

void FactorRule::make(FmmRunState& run, const Way& way, const Crossing& crossing, bool& warned) {
    // A crossing behind a barrier would be a shortcut that doesn't exist. Its value is below that of the cell that
    // opened the way, so such values are refused.
    const double capacity = tiles_.sources[tiles_.cells[way.a].source].characteristics->capacity;
    // A way over cells without cost wouldn't raise the value. It may be the only way that the directions allow, so it
    // isn't refused, but gets the lowest permitted value.
    bool raised = crossing.raised;
    const double value =
        search_.isFree(way, crossing.t) ? raisedAbove(way.above, crossing.value, raised) : crossing.value;
    if (!(value > way.above) || !(value < tiles_.cells[way.target].value) || !(value < capacity) ||
        search_.isBarred(way, crossing.t))
        return;
    warned |= raised;
    const CellIndex from =
        crossing.t > 0.5 ? ancestor(tiles_, way.target, way.b, way.a) : ancestor(tiles_, way.target, way.a, way.b);
    run.improve(way.target, from, value,
                {tiles_.localDirection ? DirectionFromVector(search_.back(way, crossing.t)) : 0});
}

}  // namespace vexa::fmm
