#include "color/match/match_order.h"

#include "color/image_index.h"

#include <algorithm>

namespace vexa {

Neighbours neighboursOf(std::span<const ImageColors> images, double cellSize) {
    std::vector<Box2> extents;
    for (const ImageColors& image : images) extents.push_back(image.extent);
    const ImageIndex index(extents);
    Neighbours found{std::vector<std::vector<int32_t>>(images.size()), std::vector<double>(images.size())};
    for (size_t i = 0; i < images.size(); ++i)
        for (const int32_t other : index.touching(extents[i])) {
            const Box2 common = extents[i].common(extents[static_cast<size_t>(other)]);
            if (static_cast<size_t>(other) == i || !(common.width() > cellSize) || !(common.height() > cellSize))
                continue;
            found.of[i].push_back(other);
            found.common[i] += common.width() * common.height();
        }
    return found;
}

std::vector<int32_t> matchOrder(const Neighbours& neighbours, std::vector<int32_t> first) {
    const auto weightOf = [&](size_t i) { return std::pair(neighbours.of[i].size(), neighbours.common[i]); };
    if (first.empty()) {
        size_t start = 0;
        for (size_t i = 1; i < neighbours.of.size(); ++i)
            if (weightOf(i) > weightOf(start)) start = i;
        first.push_back(static_cast<int32_t>(start));
    }
    std::vector<int32_t> order = std::move(first);
    std::vector<bool> isReached(neighbours.of.size());
    for (const int32_t image : order) isReached[static_cast<size_t>(image)] = true;
    for (size_t next = 0; next < order.size(); ++next)
        for (const int32_t other : neighbours.of[static_cast<size_t>(order[next])])
            if (!isReached[static_cast<size_t>(other)]) {
                isReached[static_cast<size_t>(other)] = true;
                order.push_back(other);
            }
    return order;
}

}  // namespace vexa
