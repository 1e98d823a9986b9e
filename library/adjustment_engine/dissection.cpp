#include "adjustment_engine/dissection.h"

#include <algorithm>
#include <numeric>

namespace vexa {
namespace {

constexpr size_t fewest = 16;  // up to so many groups are solved together, without a further cut

struct Halves {
    std::vector<int32_t> between, first, second;
};

class Dissection {
public:
    Dissection(const std::vector<std::vector<int32_t>>& near, const std::vector<Coord>& places)
        : near_(near), places_(places), half_(near.size()) {}

    // Cuts groups into parts. Returns those parts that don't belong to another one yet.
    std::vector<int32_t> take(std::vector<int32_t> groups) {
        if (groups.empty()) return {};
        Halves halves = groups.size() > fewest ? halve(groups) : Halves();
        if (halves.first.empty()) return {add(std::move(groups), {})};
        std::vector<int32_t> parts = take(std::move(halves.first)), others = take(std::move(halves.second));
        parts.insert(parts.end(), others.begin(), others.end());
        return halves.between.empty() ? parts : std::vector{add(std::move(halves.between), std::move(parts))};
    }
    int32_t add(std::vector<int32_t> groups, std::vector<int32_t> parts) {
        made.push_back({std::move(groups), std::move(parts)});
        return static_cast<int32_t>(made.size()) - 1;
    }

    std::vector<DissectedPart> made;

private:
    int& halfOf(int32_t group) { return half_[static_cast<size_t>(group)]; }

    // Cuts the groups in the middle along x or y, whichever leaves fewer groups between the halves. The result is empty
    // when the groups can't be separated.
    Halves halve(std::vector<int32_t>& groups) {
        Halves best;
        for (const auto axis : {&Coord::x, &Coord::y}) {
            const auto middle = groups.begin() + static_cast<ptrdiff_t>(groups.size() / 2);
            std::ranges::nth_element(groups, middle, {}, [&](int32_t group) {
                return std::pair(places_[static_cast<size_t>(group)].*axis, group);
            });
            for (auto i = groups.begin(); i != groups.end(); ++i) halfOf(*i) = i < middle ? 1 : 2;
            for (const int side : {1, 2}) {
                Halves found;
                for (const int32_t group : groups) {
                    const bool touches = halfOf(group) == side &&
                                         std::ranges::any_of(near_[static_cast<size_t>(group)],
                                                             [&](int32_t other) { return halfOf(other) == 3 - side; });
                    (touches ? found.between : halfOf(group) == 1 ? found.first : found.second).push_back(group);
                }
                if (!found.first.empty() && !found.second.empty() &&
                    (best.first.empty() || found.between.size() < best.between.size()))
                    best = std::move(found);
            }
            for (const int32_t group : groups) halfOf(group) = 0;
        }
        return best;
    }

    const std::vector<std::vector<int32_t>>& near_;
    const std::vector<Coord>& places_;
    std::vector<int> half_;  // 1 or 2 while a group is in a half, else 0
};

}  // namespace

std::vector<DissectedPart> dissect(const std::vector<std::vector<int32_t>>& near, const std::vector<Coord>& places,
                                   size_t last) {
    std::vector<int32_t> all(near.size());
    std::iota(all.begin(), all.end(), 0);
    const auto end = all.end() - static_cast<ptrdiff_t>(last);
    Dissection dissection(near, places);
    const std::vector<int32_t> parts = dissection.take({all.begin(), end});
    dissection.add({end, all.end()}, parts);
    return std::move(dissection.made);
}

}  // namespace vexa
