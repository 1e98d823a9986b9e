/*
 * Finds the lowest overflow level of each basin by spreading from basin 0, lowest level first, as
 * in Dijkstra's algorithm, but with the highest saddle on the way in place of a sum. For this, the
 * saddles are first grouped by basin in one flat array, each entered from both sides. A basin that
 * can't be reached stays infinite.
 */
#include "operation/hydrology/flood.h"

namespace vexa {

std::vector<double> basinLevels(size_t basins, const std::vector<Saddle>& saddles) {
    // Sorts the saddles by basin.
    std::vector<size_t> firstSaddle(basins + 1);
    for (const Saddle& saddle : saddles) {
        ++firstSaddle[static_cast<size_t>(saddle.a)];
        ++firstSaddle[static_cast<size_t>(saddle.b)];
    }
    size_t before = 0;
    // Turns the counts into start positions: 2, 1, 1, 0 become 0, 2, 3, 4, and `before` ends as
    // the total of 4.
    for (size_t& at : firstSaddle) before += std::exchange(at, before);
    std::vector<std::pair<int32_t, double>> neighbours(before);
    std::vector<size_t> next(firstSaddle.begin(), firstSaddle.end() - 1);
    for (const Saddle& saddle : saddles) {
        neighbours[next[static_cast<size_t>(saddle.a)]++] = {saddle.b, saddle.height};
        neighbours[next[static_cast<size_t>(saddle.b)]++] = {saddle.a, saddle.height};
    }

    constexpr double never = std::numeric_limits<double>::infinity();
    std::vector<double> levels(basins, never);
    MonotoneQueue<double, std::pair<double, int32_t>> queue;
    levels[0] = -never;
    queue.add(-never, {-never, 0});
    while (!queue.empty()) {
        const auto [level, basin] = queue.pop();
        // A lower level was found after this entry was queued, so it is out of date.
        if (level > levels[static_cast<size_t>(basin)]) continue;
        for (size_t i = firstSaddle[static_cast<size_t>(basin)]; i < firstSaddle[static_cast<size_t>(basin) + 1]; ++i) {
            const auto [other, height] = neighbours[i];
            const double reached = std::max(level, height);
            if (reached >= levels[static_cast<size_t>(other)]) continue;
            levels[static_cast<size_t>(other)] = reached;
            queue.add(reached, {reached, other});
        }
    }
    return levels;
}

}  // namespace vexa
