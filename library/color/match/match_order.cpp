/*
 * Decides which images are matched to which, and in what order. `neighboursOf` turns the overlaps
 * into a graph: the extents pick the candidates, and the footprints give the length of a step.
 * `matchOrder` walks this graph along shortest paths, so that an image is reached over several
 * large overlaps rather than directly over a sliver. Both use the position in `images` as index.
 */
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
    Neighbours neighbours{std::vector<std::vector<size_t>>(images.size()),
                          std::vector<std::vector<double>>(images.size()), std::vector<double>(images.size())};
    for (size_t i = 0; i < images.size(); ++i)
        for (const size_t other : overlaps.areasNear(images[i].extent)) {
            const Box2 both = images[i].extent.intersection(images[other].extent);
            if (other == i || !(both.width() > cellSize) || !(both.height() > cellSize)) continue;
            const double common = areaOf(intersectionOf(footprints[i], footprints[other]));
            const double share = common / std::min(areaOf(footprints[i]), areaOf(footprints[other]));
            neighbours.of[i].push_back(other);
            // If a quarter of the smaller footprint is shared, the step is 4. Without common area
            // the pair stays, with a step of 1,000,000. Two empty footprints give NaN, which fails
            // the comparison and ends there too. The upper limit keeps steps from falling below 1,
            // which `matchedLevels` counts on.
            neighbours.steps[i].push_back(1 / (share > leastShare ? std::min(share, 1.0) : leastShare));
            neighbours.commonArea[i] += common;
        }
    return neighbours;
}

std::vector<size_t> matchOrder(const Neighbours& neighbours, std::vector<size_t> firstImages) {
    const auto weightOf = [&](size_t i) { return std::pair(neighbours.of[i].size(), neighbours.commonArea[i]); };
    if (firstImages.empty()) {
        firstImages.push_back(0);
        for (size_t i = 1; i < neighbours.of.size(); ++i)
            if (weightOf(i) > weightOf(firstImages[0])) firstImages[0] = i;
    }
    std::vector<double> lengths(neighbours.of.size(), INFINITY);  // of the shortest path to each image
    std::set<std::pair<double, size_t>> imagesByDistance;
    const auto reach = [&](size_t image, double length) {
        if (!(length < lengths[image])) return;
        // The old entry must go before `lengths` changes, as its key contains the old length. An
        // image that was taken from the set never returns, since steps are positive.
        imagesByDistance.erase({lengths[image], image});
        imagesByDistance.emplace(lengths[image] = length, image);
    };
    for (const size_t image : firstImages) reach(image, 0);
    std::vector<size_t> order;
    while (!imagesByDistance.empty()) {
        const auto [length, image] = *imagesByDistance.begin();
        imagesByDistance.erase(imagesByDistance.begin());
        order.push_back(image);
        for (size_t i = 0; i < neighbours.of[image].size(); ++i)
            reach(neighbours.of[image][i], length + neighbours.steps[image][i]);
    }
    return order;
}

}  // namespace vexa
