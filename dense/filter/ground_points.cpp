#include "dense/filter/ground_points.h"

#include "dense/las_writer.h"
#include "dense/tile_clouds.h"
#include "platform/com/error.h"
#include "platform/geometry/heights.h"
#include "platform/geometry/projection.h"
#include "platform/geometry/triangulation.h"
#include "registration/surfaces/bare_ground.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace vexa {
namespace {

// The ground below some points, as triangles between them. All lengths are in metres.
class GroundSurface {
public:
    explicit GroundSurface(std::span<const WKSPointZ> points)
        : triangles_(placesOf(points)), heights_(groundBelow(points)) {}

    // Not-a-number beyond the outermost points.
    double heightAbove(const WKSPointZ& point) {
        triangles_.linear({point.x, point.y}, shares_);
        return point.z - valueOf(shares_, heights_);
    }

private:
    static std::vector<Coord> placesOf(std::span<const WKSPointZ> points) {
        std::vector<Coord> places;
        for (const WKSPointZ& point : points) places.push_back({point.x, point.y});
        return places;
    }

    const Triangulation triangles_;
    const std::vector<double> heights_;
    Triangulation::Shares shares_;
};

class GroundSearch {
public:
    explicit GroundSearch(const Task& task)
        : task_(task),
          clouds_(task),
          unit_(clouds_.reference().isProjected() ? clouds_.reference().unitFactor() : 1),
          rise_(metresPerHeight(clouds_.reference())) {}

    void run() {
        const double objectSize = task_.number("objectSize", 50);
        if (!(objectSize > 0 && std::isfinite(objectSize)))
            fail(E_INVALIDARG, "The size of objects on the ground isn't above 0.");
        // Whatever is more than some 30 points wide may be taken for ground, and steps that are narrower than their
        // distance are lost. So few points find the large objects, and then more of them the shape of the ground.
        const double leastWidth = 2 * task_.cell;
        double width = std::max(objectSize / 25, leastWidth);
        findGround(width, objectSize);
        if (width / 2 >= leastWidth) findGround(width /= 2, objectSize / 2);

        const SpatialReference told = referenceIn(objectIn(task_.json, "srs")), &map = clouds_.reference();
        const SpatialReference wanted = told.isKnown() && map.isKnown() ? told : map;
        if (wanted.isGeographic())
            fail(E_INVALIDARG, "The reference is in degrees; points need one in metres or feet.");
        const Projection toWanted(map, wanted);
        const double factor = metresPerHeight(map, wanted) / metresPerHeight(wanted);
        LasWriter out(task_.output, wanted, projected(task_.extent, toWanted), task_.cell);
        const SurfaceCells cells(task_.extent, task_.cell);
        clouds_.read(cells, cells.in(task_.extent), [&](LasPoint point, size_t, size_t) {
            constexpr int32_t unclassified = 1;
            const bool isGround =
                ground_ && std::fabs(ground_->heightAbove(inMetres(point.place))) < 0.3 * width * unit_;
            point.kind = isGround ? LasPoint::ground : unclassified;
            if (!toWanted.isIdentity()) toWanted.apply(&point.place.x, &point.place.y, &point.place.z, 1);
            point.place.z *= factor;
            out.add(point);
        });
        out.finish();
    }

private:
    WKSPointZ inMetres(const WKSPointZ& p) const {
        return {(p.x - task_.extent.xMin) * unit_, (p.y - task_.extent.yMin) * unit_, p.z * rise_};
    }

    // Lays the ground below one low point for each cell of the given width, in the tile and some way beyond. Objects that
    // stick out of the ground as it was found before no longer count.
    void findGround(double width, double beyond) {
        const SurfaceCells cells(task_.extent, width);
        const CellWindow window = grownBy(cells.in(task_.extent), static_cast<int64_t>(std::ceil(beyond / width)) + 1);
        std::vector<std::vector<WKSPointZ>> points(static_cast<size_t>(window.columns * window.rows));
        clouds_.read(cells, window, [&](const LasPoint& point, size_t cell, size_t) {
            points[cell].push_back(inMetres(point.place));
        });
        std::vector<WKSPointZ> lowPoints;
        for (std::vector<WKSPointZ>& all : points) {
            if (all.empty()) continue;
            const auto low = all.begin() + static_cast<ptrdiff_t>(all.size() / 10);  // the very lowest may be an error
            std::ranges::nth_element(all, low, {}, &WKSPointZ::z);
            if (!ground_ || !(ground_->heightAbove(*low) > 3 * width * unit_)) lowPoints.push_back(*low);
            all = {};
        }
        ground_.emplace(lowPoints);
    }

    const Task& task_;
    const TileClouds clouds_;
    const double unit_, rise_;  // of the map and of its heights, in metres
    std::optional<GroundSurface> ground_;
};

}  // namespace

void classifyGround(const Task& task) { GroundSearch(task).run(); }

}  // namespace vexa
