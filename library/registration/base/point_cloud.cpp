#include "registration/base/point_cloud.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

namespace vexa {
namespace {

constexpr size_t leastPoints = 81;
constexpr double farthest = 999999999;  // larger coordinates aren't places
constexpr double noSpacing = 1e-4;
constexpr double mostVoxels = 1 << 28;

struct Range {
    double low = 0, high = 0;
    double size() const { return high - low; }
    bool holds(double value) const { return value >= low && value < high; }
    Range grown(double by) const { return {low - by, high + by}; }
};
using Box = std::array<Range, 3>;
using Place = std::array<double, 3>;

// The range of values without thin tails at both ends, with a little room.
Range withoutTails(std::vector<double> values, double lowShare, double highShare, double step, size_t many) {
    const auto [least, greatest] = std::ranges::minmax(values);
    const Range all{least - step, greatest + step};
    if (!(greatest - least > 10 * step)) return all;
    const auto tail = [&](double share) {
        const auto count = static_cast<ptrdiff_t>(static_cast<double>(values.size()) * share);
        return count > 10 ? count : values.size() > many ? 11 : 5;
    };
    const auto low = values.begin() + tail(lowShare);
    std::ranges::nth_element(values, low);
    const double from = *low;
    const auto high = values.end() - 1 - tail(highShare);
    std::ranges::nth_element(values, high);
    return {std::max(all.low, from - 2 * step), std::min(all.high, *high + 2 * step)};
}

Box boundsOf(const std::vector<Place>& points) {
    Box box;
    for (size_t axis = 0; axis < 3; ++axis) {
        std::vector<double> values;
        for (const Place& p : points) values.push_back(p[axis]);
        const auto [least, greatest] = std::ranges::minmax(values);
        const double range = greatest - least;
        if (axis < 2)
            box[axis] = withoutTails(std::move(values), 1e-4, 1e-4, std::clamp(range / 10000, 0.1, 100.0), 2000);
        else box[axis] = withoutTails(std::move(values), 3e-4, 5e-4, std::min(range / 1000, 10.0), 1000);
    }
    return box;
}

// The mean distance in plan between neighbouring points, as a mean over the area, so that dense parts count no more
// than others.
double spacingOf(const std::vector<Place>& points, const Range& x, const Range& y) {
    constexpr size_t most = 2048, samples = 64;
    // Finds cells so small that the densest has few enough points to compare all with all.
    Range windowX = x, windowY = y;
    double cell = 0;
    size_t densest = 0;
    for (int round = 0; round < 12; ++round) {
        cell = std::max(windowX.size(), windowY.size()) / 4;
        if (!(cell > 0)) return 0;
        std::array<size_t, 16> counts{};
        for (const Place& p : points)
            if (windowX.holds(p[0]) && windowY.holds(p[1]))
                ++counts[static_cast<size_t>(std::min((p[1] - windowY.low) / cell, 3.0)) * 4 +
                         static_cast<size_t>(std::min((p[0] - windowX.low) / cell, 3.0))];
        const auto found = std::ranges::max_element(counts);
        densest = *found;
        if (densest <= most) break;
        const auto at = static_cast<double>(found - counts.begin());
        windowX.low += std::fmod(at, 4) * cell;
        windowX.high = windowX.low + cell;
        windowY.low += std::floor(at / 4) * cell;
        windowY.high = windowY.low + cell;
    }
    const double columns = std::ceil(x.size() / cell), rows = std::ceil(y.size() / cell);
    const auto stride = static_cast<uint64_t>(columns * rows / samples) + 1;
    std::vector<std::vector<const Place*>> cells(static_cast<size_t>(columns * rows) / stride + 1);
    for (const Place& p : points) {
        if (!x.holds(p[0]) || !y.holds(p[1])) continue;
        const auto number =
            static_cast<uint64_t>(std::floor((p[1] - y.low) / cell) * columns + std::floor((p[0] - x.low) / cell));
        if (number % stride == 0 && cells[number / stride].size() < most) cells[number / stride].push_back(&p);
    }
    double sum = 0, count = 0;
    for (const auto& inside : cells) {
        if (inside.size() < 2 || inside.size() < densest / 10) continue;
        double total = 0;
        for (const Place* a : inside) {
            double nearest = 2 * cell * cell;
            for (const Place* b : inside) {
                const double dx = (*a)[0] - (*b)[0], dy = (*a)[1] - (*b)[1], square = dx * dx + dy * dy;
                if (square > 0) nearest = std::min(nearest, square);
            }
            total += std::sqrt(nearest);
        }
        sum += total / static_cast<double>(inside.size());
        ++count;
    }
    return count > 0 ? sum / count : cell;
}

// Marks points in voxels that hold few others. Points beside a dense voxel stay.
void markLonely(const std::vector<Place>& points, std::vector<char>& marks, const Box& box, const Place& voxel,
                int least) {
    std::array<int64_t, 3> counts;
    double all = 1;
    for (size_t axis = 0; axis < 3; ++axis) {
        const double number = std::floor(box[axis].size() / voxel[axis]);
        if (!(number >= 2 && number < 10000)) return;  // too small an area to tell
        counts[axis] = static_cast<int64_t>(number) + 1;
        all *= number + 1;
    }
    if (all > mostVoxels) return;
    const auto numberOf = [&](const Place& p) {
        size_t number = 0;
        for (size_t axis = 3; axis-- > 0;)
            number = number * static_cast<size_t>(counts[axis]) +
                     static_cast<size_t>((p[axis] - box[axis].low) / voxel[axis]);
        return number;
    };
    std::vector<uint16_t> inside(static_cast<size_t>(all));
    std::vector<char> dense(inside.size());
    for (size_t i = 0; i < points.size(); ++i)
        if (!marks[i])
            if (uint16_t& count = inside[numberOf(points[i])]; count < UINT16_MAX) ++count;
    const int64_t nx = counts[0], ny = counts[1];
    const auto around = [&](int64_t x, int64_t y, int64_t z, auto&& work) {
        for (int64_t k = z - 1; k <= z + 1; ++k)
            for (int64_t j = y - 1; j <= y + 1; ++j)
                for (int64_t i = x - 1; i <= x + 1; ++i) work(static_cast<size_t>((k * ny + j) * nx + i));
    };
    for (int64_t z = 1; z + 1 < counts[2]; ++z)
        for (int64_t y = 1; y + 1 < ny; ++y)
            for (int64_t x = 1; x + 1 < nx; ++x) {
                int sum = 0;
                around(x, y, z, [&](size_t at) { sum += inside[at]; });
                if (sum > least) around(x, y, z, [&](size_t at) { dense[at] = 1; });
            }
    for (size_t i = 0; i < points.size(); ++i)
        if (!marks[i] && !dense[numberOf(points[i])]) marks[i] = 1;
}

}  // namespace

std::vector<char> farOffPoints(std::span<const WKSPointZ> points) {
    std::vector<char> marks(points.size());
    std::vector<Place> places;
    std::vector<size_t> numbers;
    for (size_t i = 0; i < points.size(); ++i) {
        const auto [x, y, z] = points[i];
        if (std::fabs(x) <= farthest && std::fabs(y) <= farthest && std::fabs(z) <= farthest) {
            places.push_back({x, y, z});
            numbers.push_back(i);
        } else marks[i] = 1;
    }
    if (places.size() < leastPoints) return std::vector<char>(points.size());
    Box box = boundsOf(places);
    const double spacing = spacingOf(places, box[0], box[1]);
    if (!(spacing >= noSpacing)) return std::vector<char>(points.size());
    box = {box[0].grown(2 * spacing), box[1].grown(2 * spacing), box[2].grown(8 * spacing)};
    const double rise = std::clamp(8 * spacing, box[2].size() / 500, box[2].size() / 200);

    std::vector<char> found(places.size());
    for (size_t i = 0; i < places.size(); ++i)
        for (size_t axis = 0; axis < 3; ++axis)
            if (!box[axis].holds(places[i][axis])) found[i] = 1;
    // Goes from large voxels to small ones. Each must hold a share of the points that an even cloud would have there.
    const Box wide{box[0].grown(2 * spacing), box[1].grown(2 * spacing), box[2].grown(rise)};
    for (const auto& [size, share] : {std::pair(8.0, 0.1), {4.0, 0.1}, {2.0, 0.2}, {1.0, 0.2}})
        markLonely(places, found, wide, {6 * spacing * size, 6 * spacing * size, 2 * rise * size},
                   std::max(static_cast<int>(size * size * 18 * share), 3));
    for (size_t i = 0; i < places.size(); ++i) marks[numbers[i]] = found[i];
    return marks;
}

}  // namespace vexa
