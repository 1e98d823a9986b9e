#include "operation/hydrology/flood.h"

namespace vexa {

std::vector<double> basinLevels(size_t basins, const std::vector<Saddle>& saddles) {
    // Sorts the saddles by basin.
    std::vector<size_t> first(basins + 1);
    for (const Saddle& saddle : saddles) {
        ++first[static_cast<size_t>(saddle.a)];
        ++first[static_cast<size_t>(saddle.b)];
    }
    size_t before = 0;
    for (size_t& at : first) before += std::exchange(at, before);
    std::vector<std::pair<int32_t, double>> beside(before);
    std::vector<size_t> next(first.begin(), first.end() - 1);
    for (const Saddle& saddle : saddles) {
        beside[next[static_cast<size_t>(saddle.a)]++] = {saddle.b, saddle.height};
        beside[next[static_cast<size_t>(saddle.b)]++] = {saddle.a, saddle.height};
    }

    constexpr double never = std::numeric_limits<double>::infinity();
    std::vector<double> levels(basins, never);
    MonotoneQueue<double, std::pair<double, int32_t>> queue;
    levels[0] = -never;
    queue.add(-never, {-never, 0});
    while (!queue.empty()) {
        const auto [level, basin] = queue.take();
        if (level > levels[static_cast<size_t>(basin)]) continue;
        for (size_t i = first[static_cast<size_t>(basin)]; i < first[static_cast<size_t>(basin) + 1]; ++i) {
            const auto [other, height] = beside[i];
            const double reached = std::max(level, height);
            if (reached >= levels[static_cast<size_t>(other)]) continue;
            levels[static_cast<size_t>(other)] = reached;
            queue.add(reached, {reached, other});
        }
    }
    return levels;
}

}  // namespace vexa
