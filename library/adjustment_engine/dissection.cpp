/*
 * Orders groups by cutting them in two again and again by their places. take() gets two halves and
 * the separator between them from halve(), goes into both halves, and only then adds the
 * separator, so that a part's index is above those in its `parts`. dissect() keeps the last groups
 * out of this and adds them as the part that closes the list.
 */
#include "adjustment_engine/dissection.h"

#include <algorithm>
#include <numeric>

namespace vexa {
namespace {

constexpr size_t maxUncutGroups = 16;  // up to so many groups are solved together, without a further cut

struct Halves {
    std::vector<int32_t> separator, first, second;
};

class Dissection {
public:
    Dissection(const std::vector<std::vector<int32_t>>& near, const std::vector<Coord>& places)
        : linkedGroups_(near), places_(places), half_(near.size()) {}

    // Cuts groups into parts. Returns those parts that don't belong to another one yet.
    std::vector<int32_t> take(std::vector<int32_t> groups) {
        if (groups.empty()) return {};
        Halves halves = groups.size() > maxUncutGroups ? halve(groups) : Halves();
        // halve() has merely reordered `groups`, so they can still become one part as a whole.
        if (halves.first.empty()) return {add(std::move(groups), {})};
        std::vector<int32_t> parts = take(std::move(halves.first)), others = take(std::move(halves.second));
        parts.insert(parts.end(), others.begin(), others.end());
        // Without a separator the halves are independent, and their parts go up for the caller to
        // attach. Twenty groups in a row, each linked to its neighbours, give the parts 0 to 8, 10
        // to 19 and then 9, which has the other two as `parts`.
        return halves.separator.empty() ? parts : std::vector{add(std::move(halves.separator), std::move(parts))};
    }
    int32_t add(std::vector<int32_t> groups, std::vector<int32_t> parts) {
        dissectedParts.push_back({std::move(groups), std::move(parts)});
        return static_cast<int32_t>(dissectedParts.size()) - 1;
    }

    std::vector<DissectedPart> dissectedParts;

private:
    int& halfOf(int32_t group) { return half_[static_cast<size_t>(group)]; }

    // Cuts the groups in the middle along x or y, whichever leaves fewer groups between the halves. The result is empty
    // when the groups can't be separated.
    Halves halve(std::vector<int32_t>& groups) {
        Halves bestHalves;
        for (const auto axis : {&Coord::x, &Coord::y}) {
            const auto middle = groups.begin() + static_cast<ptrdiff_t>(groups.size() / 2);
            // The group's number breaks ties, so that equal coordinates still leave no doubt which
            // half a group belongs to.
            std::ranges::nth_element(groups, middle, {}, [&](int32_t group) {
                return std::pair(places_[static_cast<size_t>(group)].*axis, group);
            });
            for (auto i = groups.begin(); i != groups.end(); ++i) halfOf(*i) = i < middle ? 1 : 2;
            for (const int side : {1, 2}) {
                Halves halves;
                for (const int32_t group : groups) {
                    // Taking the touching groups out of one side is enough, provided that links
                    // are listed in both directions. The other side may have fewer of them, so
                    // both are tried.
                    const bool touches = halfOf(group) == side &&
                                         std::ranges::any_of(linkedGroups_[static_cast<size_t>(group)],
                                                             [&](int32_t other) { return halfOf(other) == 3 - side; });
                    (touches ? halves.separator : halfOf(group) == 1 ? halves.first : halves.second).push_back(group);
                }
                if (!halves.first.empty() && !halves.second.empty() &&
                    (bestHalves.first.empty() || halves.separator.size() < bestHalves.separator.size()))
                    bestHalves = std::move(halves);
            }
            // Marks left here would make later cuts count links to groups outside their own set.
            for (const int32_t group : groups) halfOf(group) = 0;
        }
        return bestHalves;
    }

    const std::vector<std::vector<int32_t>>& linkedGroups_;
    const std::vector<Coord>& places_;
    std::vector<int> half_;  // 1 or 2 while a group is in a half, else 0
};

}  // namespace

std::vector<DissectedPart> dissect(const std::vector<std::vector<int32_t>>& near, const std::vector<Coord>& places,
                                   size_t last) {
    std::vector<int32_t> all(near.size());
    std::iota(all.begin(), all.end(), 0);
    // The last groups would touch both halves of a cut. `last` mustn't exceed the number of
    // groups.
    const auto end = all.end() - static_cast<ptrdiff_t>(last);
    Dissection dissection(near, places);
    const std::vector<int32_t> parts = dissection.take({all.begin(), end});
    dissection.add({end, all.end()}, parts);
    return std::move(dissection.dissectedParts);
}

}  // namespace vexa
