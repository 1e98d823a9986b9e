/*
 * Thins points to one mean for each occupied cell, without keeping all points. add() appends a
 * point as a sum of count 1 to one of 1024 groups of neighbouring columns, and merges a group's
 * list whenever it is full. Once the merged cells exceed the limit, store() moves all groups to
 * scratch memory, or the work fails. take() goes through the groups from left to right, joins the
 * stored sums of each with those in memory, and hands on the means. It empties the object, so all
 * points have to be added before.
 */
#include "registration/surfaces/cell_means.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"
#include "platform/core/in_order.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

bool isBefore(const WKSPointZ& a, const WKSPointZ& b) { return a.x != b.x ? a.x < b.x : a.y < b.y; }

}  // namespace

// An area 10,000 wide with cells 2 wide has 5000 columns: 5000 / 1024 is cut to 4, and 1 is added,
// so a group has 5 columns and the last ones fall into group 999. The added 1 also keeps the
// divisor in add() above zero for narrow areas.
CellMeans::CellMeans(const Box2& area, double cellWidth, double cellHeight, int64_t mostCells, Excess excess)
    : area_(area),
      cellWidth_(cellWidth),
      cellHeight_(cellHeight),
      mostCells_(mostCells),
      excess_(excess),
      columnsAGroup_(static_cast<int64_t>(std::clamp(area.width() / cellWidth, 1.0, 1e15)) / groupCount + 1) {}

void CellMeans::add(const WKSPointZ& point) {
    // Sums are relative to the corner of the area, because those of large map coordinates lose digits.
    const double x = point.x - area_.xMin, y = point.y - area_.yMin;
    const auto column = static_cast<int64_t>(x / cellWidth_), row = static_cast<int64_t>(y / cellHeight_);
    Group& group = groups_[static_cast<size_t>(std::min(column / columnsAGroup_, groupCount - 1))];
    group.sums.push_back({column, row, x, y, point.z, 1});
    if (group.sums.size() < group.maxSums) return;
    merge(group.sums);
    const size_t kept = group.sums.size();
    // At least as many new sums as were kept have to arrive before the next sort: 3000 kept cells
    // wait until 6000 sums, 1000 until 4096.
    group.maxSums = std::max(fewSums, 2 * kept);
    group.sums.reserve(group.maxSums);
    // Counts only the growth since the last merge: 3000 cells before and 3400 now add 400. Merging
    // never loses a cell, so the difference can't wrap below zero.
    cells_ += static_cast<int64_t>(kept - std::exchange(group.mergedCount, kept));
    if (cells_ <= mostCells_) return;
    if (excess_ == goesToFiles) return store();
    fail(E_OUTOFMEMORY, "The surface has more than " + numberText(cells_ / 1'000'000) +
                            " million cells with points, which need more memory than is free. Triangles need less, and "
                            "so do larger cells, or an extent with a part of them.");
}

void CellMeans::merge(std::vector<Sum>& sums) {
    const auto place = [](const Sum& sum) { return std::pair(sum.column, sum.row); };
    std::ranges::stable_sort(sums, {}, place);
    size_t mergedCount = 0;
    for (const Sum& sum : sums) {
        if (mergedCount == 0 || place(sums[mergedCount - 1]) != place(sum)) {
            // Writes never overtake reads, so the list can shrink in place.
            sums[mergedCount++] = sum;
            continue;
        }
        Sum& all = sums[mergedCount - 1];
        all.x += sum.x;
        all.y += sum.y;
        all.z += sum.z;
        all.count += sum.count;
    }
    sums.resize(mergedCount);
}

void CellMeans::store() {
    // Groups with 3, 0 and 5 sums give the starts 0, 3, 3, 8, so group i lies between starts[i]
    // and starts[i + 1].
    std::vector<size_t> starts{0};
    for (Group& group : groups_) {
        checkWanted();
        merge(group.sums);
        starts.push_back(starts.back() + group.sums.size());
    }
    ScratchMemory memory(starts.back() * sizeof(Sum));
    // The exchange frees each group once it is copied, and resets its merged count along with
    // `cells_`.
    for (size_t i = 0; i < groups_.size(); ++i)
        std::ranges::copy(std::exchange(groups_[i], {}).sums,
                          memory.as<Sum>().begin() + static_cast<ptrdiff_t>(starts[i]));
    storedSums_.push_back({std::move(memory), std::move(starts)});
    cells_ = 0;
}

// The means of a group, from left to right.
std::vector<WKSPointZ> CellMeans::meansOf(size_t index) {
    // A cell may have sums in several stored blocks and in memory. They are added up before the
    // division, so each point weighs the same in the mean.
    std::vector<Sum> groupSums;
    for (const auto& [memory, starts] : storedSums_) {
        const auto own = memory.as<Sum>().subspan(starts[index], starts[index + 1] - starts[index]);
        groupSums.insert(groupSums.end(), own.begin(), own.end());
    }
    const std::vector<Sum> latest = std::exchange(groups_[index], {}).sums;
    groupSums.insert(groupSums.end(), latest.begin(), latest.end());
    merge(groupSums);
    std::vector<WKSPointZ> means;
    for (const Sum& sum : groupSums)
        means.push_back({area_.xMin + sum.x / sum.count, area_.yMin + sum.y / sum.count, sum.z / sum.count});
    // The sums are in order of cells, but within a column of cells the means have any x.
    std::ranges::sort(means, isBefore);
    return means;
}

void CellMeans::take(const std::function<void(const WKSPointZ& mean)>& use) {
    std::vector<WKSPointZ> waitingMeans;
    const auto hand = [&](size_t index, const std::vector<WKSPointZ>& own) {
        // Rounding may move a mean across the border of its group. The means beside the border wait for the next group.
        const double columns = static_cast<double>((static_cast<int64_t>(index) + 1) * columnsAGroup_),
                     border = area_.xMin + (columns - 0.01) * cellWidth_;
        std::vector<WKSPointZ> means;
        std::ranges::merge(waitingMeans, own, std::back_inserter(means), isBefore);
        // With 5 columns of width 2, the border of group 0 lies 9.98 from the left edge: a mean at
        // 9.99 waits and is merged into the next group. After the last group, nothing may wait.
        const auto end = index + 1 == groups_.size()
                             ? means.end()
                             : std::ranges::find_if(means, [&](const WKSPointZ& mean) { return mean.x >= border; });
        std::for_each(means.begin(), end, use);
        waitingMeans.assign(end, means.end());
    };
    constexpr size_t threads = 2;  // the triangles between the points take longer than their means
    // Calls of meansOf() can overlap, since each empties only its own group and just reads the
    // stored sums. hand() shares the waiting means, and needs the groups in order.
    inOrder(
        groups_.size(), threads, [&](size_t index) { return meansOf(index); }, hand);
    storedSums_.clear();
    cells_ = 0;
}

}  // namespace vexa
