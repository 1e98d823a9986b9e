#include "platform/tables/same_rows.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

namespace vexa {
namespace {

// Pairs rows with equal hashes so that their order is the same before and now, and as many as possible are paired. This
// is the longest increasing subsequence, found by patience sorting. `surely`: uses only hashes that are equally
// frequent before and now, so none of their rows was deleted.
std::vector<size_t> alikeInOrder(std::span<const RowMarks> before, std::span<const RowMarks> now, size_t mark,
                                 bool surely) {
    // Rows with the same hash are paired in their order.
    struct Alike {
        size_t next = newRow, before = 0, now = 0;
    };
    std::unordered_map<size_t, Alike> known;
    std::vector<size_t> following(before.size());
    for (size_t i = before.size(); i-- > 0;) {
        Alike& same = known[before[i][mark]];
        following[i] = std::exchange(same.next, i);
        ++same.before;
    }
    for (const RowMarks& row : now) ++known[row[mark]].now;
    std::vector<size_t> alike(now.size(), newRow);
    for (size_t i = 0; i < now.size(); ++i)
        if (Alike& same = known[now[i][mark]]; same.next != newRow && (!surely || same.before == same.now))
            alike[i] = std::exchange(same.next, following[same.next]);

    // For each length of a subsequence, its last row, chosen to have the smallest index before.
    std::vector<size_t> ends;
    std::vector<size_t> previous(now.size(), newRow), places(now.size(), newRow);
    for (size_t i = 0; i < now.size(); ++i) {
        if (alike[i] == newRow) continue;
        const auto end = std::ranges::lower_bound(ends, alike[i], {}, [&](size_t row) { return alike[row]; });
        if (end != ends.begin()) previous[i] = *std::prev(end);
        if (end == ends.end()) ends.push_back(i);
        else *end = i;
    }
    for (size_t i = ends.empty() ? newRow : ends.back(); i != newRow; i = previous[i]) places[i] = alike[i];
    return places;
}

// Pairs rows in steps of decreasing certainty, each between the pairs found so far. The most certain pairs come first,
// since otherwise a deleted row could be mistaken for a similar one further on.
std::vector<size_t> placesBefore(std::span<const RowMarks> before, std::span<const RowMarks> now, size_t step,
                                 bool isEnd) {
    std::vector<size_t> places(now.size(), newRow);
    if (step == 2 * RowMarks().size()) {
        if (now.size() == before.size() || (isEnd && now.size() > before.size()))
            for (size_t i = 0; i < before.size(); ++i) places[i] = i;
        return places;
    }
    places = alikeInOrder(before, now, step / 2, step % 2 == 0);
    size_t from = 0, fromBefore = 0;  // start of the unpaired rows since the last pair
    for (size_t i = 0; i <= now.size(); ++i) {
        if (i < now.size() && places[i] == newRow) continue;
        const size_t end = i < now.size() ? places[i] : before.size();
        if (i > from) {
            const std::vector<size_t> between =
                placesBefore(before.subspan(fromBefore, end - fromBefore), now.subspan(from, i - from), step + 1,
                             isEnd && i == now.size());
            for (size_t k = 0; k < between.size(); ++k)
                if (between[k] != newRow) places[from + k] = fromBefore + between[k];
        }
        from = i + 1;
        fromBefore = end + 1;
    }
    return places;
}

}  // namespace

std::vector<size_t> placesBefore(std::span<const RowMarks> before, std::span<const RowMarks> now) {
    return placesBefore(before, now, 0, true);
}

}  // namespace vexa
