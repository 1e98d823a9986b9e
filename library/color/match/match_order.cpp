#include "color/match/match_order.h"

#include "platform/geometry/shape_algebra.h"
#include "registration/base/overlaps.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace vexa {

Neighbours neighboursOf(std::span<const ImageColors> images, std::span<const Shape> footprints, double cellSize) {
    constexpr double leastShare = 1e-6;
    std::vector<Shape> extents;
    for (const ImageColors& image : images) extents.push_back(polygonOf(image.extent));
    const Overlaps overlaps(std::move(extents));
    Neighbours found{std::vector<std::vector<int32_t>>(images.size()), std::vector<std::vector<double>>(images.size()),
                     std::vector<double>(images.size())};
    for (size_t i = 0; i < images.size(); ++i)
        for (const size_t other : overlaps.near(images[i].extent)) {
            const Box2 both = images[i].extent.common(images[other].extent);
            if (other == i || !(both.width() > cellSize) || !(both.height() > cellSize)) continue;
            const double common = areaOf(intersectionOf(footprints[i], footprints[other]));
            const double share = common / std::min(areaOf(footprints[i]), areaOf(footprints[other]));
            found.of[i].push_back(static_cast<int32_t>(other));
            found.steps[i].push_back(1 / (share > leastShare ? std::min(share, 1.0) : leastShare));
            found.common[i] += common;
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
    std::vector<double> ways(neighbours.of.size(), INFINITY);
    std::set<std::pair<double, int32_t>> next;
    const auto reach = [&](int32_t image, double way) {
        double& known = ways[static_cast<size_t>(image)];
        if (!(way < known)) return;
        next.erase({known, image});
        next.emplace(known = way, image);
    };
    for (const int32_t image : first) reach(image, 0);
    std::vector<int32_t> order;
    while (!next.empty()) {
        const auto [way, image] = *next.begin();
        next.erase(next.begin());
        order.push_back(image);
        const auto at = static_cast<size_t>(image);
        for (size_t i = 0; i < neighbours.of[at].size(); ++i)
            reach(neighbours.of[at][i], way + neighbours.steps[at][i]);
    }
    return order;
}

}  // namespace vexa
