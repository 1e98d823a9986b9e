/*
 * Widens an area of points to what the images around it show, and gives that wider area heights.
 * Each image contributes its catalogued footprint and, where its sensor model can tell, the
 * corners projected onto ground at the lowest height. The border points then carry the heights of
 * the nearest given points outwards.
 */
#include "registration/surfaces/beyond_points.h"

#include "platform/com/error.h"
#include "platform/core/still_wanted.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/shape_algebra.h"
#include "registration/base/ground_units.h"

#include <algorithm>

namespace vexa {
namespace {

// Empty if the image's file can't be read.
SensorView viewOf(const CatalogImage& image, const SpatialReference& map) {
    try {
        return SensorView(image.dataset().get(), map);
    } catch (const Failure&) {
        // A view without columns stands for an unreadable image; cornersOf then returns nothing,
        // so that only the footprint counts.
        return {};
    }
}

// The corners of what an image shows of ground at this height; none if its sensor model can't tell.
std::vector<Coord> cornersOf(const SensorView& view, double height) {
    if (view.columns() == 0) return {};
    // Whole numbers are the centres of pixels, so 100 columns reach from -0.5 to 99.5.
    const double right = view.columns() - 0.5, low = view.rows() - 0.5;
    std::vector<Coord> corners;
    try {
        for (const Coord corner : {Coord{-0.5, -0.5}, {right, -0.5}, {right, low}, {-0.5, low}}) {
            const WKSPointZ place = view.groundAt(corner, height);
            corners.push_back({place.x, place.y});
        }
    } catch (const Failure&) {  // the footprint is known all the same
    }
    return corners;
}

}  // namespace

Box2 extentWithImages(const Box2& extent, const SpatialReference& map, const CatalogImages& images, double lowest) {
    const Projection toMap(images.reference(), map);
    Box2 extentOfAll = extent;
    for (const CatalogImage& image : images) {
        checkWanted();
        Box2 shownArea = projected(extentOf(image.footprint), toMap);
        // Images in the middle needn't be opened, and large flights have thousands.
        if (extent.holds(shownArea.grown(shownArea.width() / 2, shownArea.height() / 2))) continue;
        for (const Coord corner : cornersOf(viewOf(image, map), lowest)) shownArea.add(corner);
        extentOfAll.add(shownArea);
    }
    // However far a projected corner lies, the result stays within the extent grown by half its
    // width and height.
    return extentOfAll.intersection(extent.grown(extent.width() / 2, extent.height() / 2));
}

Shape areaWithImages(const Shape& points, const SpatialReference& map, const CatalogImages& images, double lowest) {
    const Projection toMap(images.reference(), map);
    std::vector<Shape> areas{convexHullOf(points)};
    for (const CatalogImage& image : images) {
        checkWanted();
        const SensorView view = viewOf(image, map);
        if (view.columns() > 0 && !view.model()) continue;  // it lies in the map without heights
        Shape area = projected(image.footprint, toMap);
        const Coord middle = extentOf(area).centre();
        // Doubles the footprint about its middle: with the middle at 10, a corner at 13 moves to
        // 16. This also leaves a margin where the image gives no corners.
        for (Coord& p : area.points) p = {2 * p.x - middle.x, 2 * p.y - middle.y};
        Shape corners{.kind = ShapeKind::multipoint, .points = cornersOf(view, lowest)};
        corners.points.insert(corners.points.end(), area.points.begin(), area.points.end());
        areas.push_back(convexHullOf(corners));
    }
    return unionOf(areas);
}

void addPointsAround(Shape& points, const Box2& area, const SpatialReference& map) {
    // The count is taken before anything is added, so that new points never shape the heights of
    // later ones.
    const size_t count = points.points.size(), nearCount = std::min<size_t>(count, 16);
    // Without this return, nearCount - 1 below would wrap around.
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
        // Brings the nearest points to the front, in no particular order, which is enough for
        // their plain mean. The list is refilled for each place, since this shuffles it.
        std::ranges::nth_element(heights, heights.begin() + static_cast<ptrdiff_t>(nearCount - 1));
        double sum = 0;
        for (size_t i = 0; i < nearCount; ++i) sum += heights[i].second;
        points.points.push_back(place);
        points.z.push_back(sum / static_cast<double>(nearCount));
    };
    constexpr int32_t steps = 64;
    // Each side starts at its own corner and stops one step before the next, so that no corner is
    // added twice: 4 times 64 makes 256 points.
    for (int32_t i = 0; i < steps; ++i) {
        const double x = area.width() * i / steps, y = area.height() * i / steps;
        addPoint({area.xMin + x, area.yMin});
        addPoint({area.xMax, area.yMin + y});
        addPoint({area.xMax - x, area.yMax});
        addPoint({area.xMin, area.yMax - y});
    }
}

}  // namespace vexa
