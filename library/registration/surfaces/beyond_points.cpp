#include "registration/surfaces/beyond_points.h"

#include "platform/com/error.h"
#include "platform/core/still_wanted.h"
#include "platform/geometry/projection.h"
#include "registration/base/ground_units.h"

#include <algorithm>

namespace vexa {

Box2 extentWithImages(const Box2& extent, const SpatialReference& map, const CatalogImages& images, double lowest) {
    const Projection toMap(images.reference(), map);
    Box2 extentOfAll = extent;
    for (const CatalogImage& image : images) {
        checkWanted();
        Box2 shownArea = projected(extentOf(image.footprint), toMap);
        // Images in the middle needn't be opened, and large flights have thousands.
        if (extent.holds(shownArea.grown(shownArea.width() / 2, shownArea.height() / 2))) continue;
        try {
            const SensorView view(image.dataset().get(), map);
            const double right = view.columns() - 0.5, low = view.rows() - 0.5;
            for (const Coord corner : {Coord{-0.5, -0.5}, {right, -0.5}, {-0.5, low}, {right, low}}) {
                const WKSPointZ place = view.groundAt(corner, lowest);
                shownArea.add(Coord{place.x, place.y});
            }
        } catch (const Failure&) {  // the footprint is known even if the image's file can't be read
        }
        extentOfAll.add(shownArea);
    }
    return extentOfAll.intersection(extent.grown(extent.width() / 2, extent.height() / 2));
}

void addPointsAround(Shape& points, const Box2& area, const SpatialReference& map) {
    const size_t count = points.points.size(), nearCount = std::min<size_t>(count, 16);
    if (count == 0) return;
    const Coord unit = groundUnits(map, area.centre());
    std::vector<std::pair<double, double>> heights(count);  // behind the squares of their distances
    const auto addPoint = [&](Coord place) {
        checkWanted();
        for (size_t i = 0; i < count; ++i) {
            const double east = (points.points[i].x - place.x) * unit.x,
                         north = (points.points[i].y - place.y) * unit.y;
            heights[i] = {east * east + north * north, points.z[i]};
        }
        std::ranges::nth_element(heights, heights.begin() + static_cast<ptrdiff_t>(nearCount - 1));
        double sum = 0;
        for (size_t i = 0; i < nearCount; ++i) sum += heights[i].second;
        points.points.push_back(place);
        points.z.push_back(sum / static_cast<double>(nearCount));
    };
    constexpr int32_t steps = 64;
    for (int32_t i = 0; i < steps; ++i) {
        const double x = area.width() * i / steps, y = area.height() * i / steps;
        addPoint({area.xMin + x, area.yMin});
        addPoint({area.xMax, area.yMin + y});
        addPoint({area.xMax - x, area.yMax});
        addPoint({area.xMin, area.yMax - y});
    }
}

}  // namespace vexa
