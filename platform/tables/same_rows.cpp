#include "platform/tables/same_rows.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

namespace vexa {
namespace {

// Pairs rows with equal hashes so that their order is the same before and now, and as many as possible are paired. This
// is the longest increasing subsequence, found by patience sorting. `surely`: uses only hashes that are equally
// frequent before and now, so none of their rows was deleted.
std::vector<size_t> alikeInOrder(std::span<const RowMarks> oldRows, std::span<const RowMarks> newRows, size_t mark,
                                 bool surely) {
    // Rows with the same hash are paired in their order.
    struct Alike {
        size_t nextRow = newRow, oldCount = 0, newCount = 0;
    };
    std::unordered_map<size_t, Alike> alikeRows;
    std::vector<size_t> following(oldRows.size());
    for (size_t i = oldRows.size(); i-- > 0;) {
        Alike& same = alikeRows[oldRows[i][mark]];
        following[i] = std::exchange(same.nextRow, i);
        ++same.oldCount;
    }
    for (const RowMarks& row : newRows) ++alikeRows[row[mark]].newCount;
    std::vector<size_t> partners(newRows.size(), newRow);
    for (size_t i = 0; i < newRows.size(); ++i)
        if (Alike& same = alikeRows[newRows[i][mark]];
            same.nextRow != newRow && (!surely || same.oldCount == same.newCount))
            partners[i] = std::exchange(same.nextRow, following[same.nextRow]);

    // For each length of a subsequence, its last row, chosen to have the smallest index before.
    std::vector<size_t> ends;
    std::vector<size_t> predecessors(newRows.size(), newRow), places(newRows.size(), newRow);
    for (size_t i = 0; i < newRows.size(); ++i) {
        if (partners[i] == newRow) continue;
        const auto end = std::ranges::lower_bound(ends, partners[i], {}, [&](size_t row) { return partners[row]; });
        if (end != ends.begin()) predecessors[i] = *std::prev(end);
        if (end == ends.end()) ends.push_back(i);
        else *end = i;
    }
    for (size_t i = ends.empty() ? newRow : ends.back(); i != newRow; i = predecessors[i]) places[i] = partners[i];
    return places;
}

// Pairs rows in steps of decreasing certainty, each between the pairs found so far. The most certain pairs come first,
// since otherwise a deleted row could be mistaken for a similar one further on.
std::vector<size_t> placesBefore(std::span<const RowMarks> oldRows, std::span<const RowMarks> newRows, size_t step,
                                 bool isEnd) {
    std::vector<size_t> places(newRows.size(), newRow);
    if (step == 2 * RowMarks().size()) {
        if (newRows.size() == oldRows.size() || (isEnd && newRows.size() > oldRows.size()))
            for (size_t i = 0; i < oldRows.size(); ++i) places[i] = i;
        return places;
    }
    places = alikeInOrder(oldRows, newRows, step / 2, step % 2 == 0);
    size_t start = 0, oldStart = 0;  // start of the unpaired rows since the last pair
    for (size_t i = 0; i <= newRows.size(); ++i) {
        if (i < newRows.size() && places[i] == newRow) continue;
        const size_t end = i < newRows.size() ? places[i] : oldRows.size();
        if (i > start) {
            const std::vector<size_t> between =
                placesBefore(oldRows.subspan(oldStart, end - oldStart), newRows.subspan(start, i - start), step + 1,
                             isEnd && i == newRows.size());
            for (size_t k = 0; k < between.size(); ++k)
                if (between[k] != newRow) places[start + k] = oldStart + between[k];
        }
        start = i + 1;
        oldStart = end + 1;
    }
    return places;
}

}  // namespace

std::vector<size_t> placesBefore(std::span<const RowMarks> before, std::span<const RowMarks> now) {
    return placesBefore(before, now, 0, true);
}

}  // namespace vexa
