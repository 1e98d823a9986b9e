#include "platform/tables/same_rows.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

namespace vexa {
namespace {

// Of the rows with the same mark as many as stand in one order. `surely`: only such as all are still there.
std::vector<size_t> alikeInOrder(std::span<const RowMarks> before, std::span<const RowMarks> now, size_t mark,
                                 bool surely) {
    // Where a mark comes more than once, its rows are taken one after the other.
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

    std::vector<size_t> ends;  // for each length, the last row of the sequence that ends earliest before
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

// With each step by less: first by what surely stayed, or a deleted row would be taken for one like it further on.
std::vector<size_t> placesBefore(std::span<const RowMarks> before, std::span<const RowMarks> now, size_t step,
                                 bool isEnd) {
    std::vector<size_t> places(now.size(), newRow);
    if (step == 2 * RowMarks().size()) {
        if (now.size() == before.size() || (isEnd && now.size() > before.size()))
            for (size_t i = 0; i < before.size(); ++i) places[i] = i;
        return places;
    }
    places = alikeInOrder(before, now, step / 2, step % 2 == 0);
    size_t from = 0, fromBefore = 0;  // of the rows since the last one that was found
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
        from = i + 1, fromBefore = end + 1;
    }
    return places;
}

}  // namespace

std::vector<size_t> placesBefore(std::span<const RowMarks> before, std::span<const RowMarks> now) {
    return placesBefore(before, now, 0, true);
}

}  // namespace vexa
