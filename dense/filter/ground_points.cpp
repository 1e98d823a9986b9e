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
        const Projection onMap(clouds_.reference(), wantedReference());
        if (clouds_.reference().isGeographic() || onMap.target().isGeographic())
            fail(E_INVALIDARG, "The reference is in degrees; points need one in metres or feet.");
        LasWriter out(task_.output, onMap.target(), projected(task_.extent, onMap), task_.cell);

        // Objects that are more than some 30 points wide may be taken for ground, and steps in the ground that are
        // narrower than two points are lost. So a few points find the large objects, and then more of them the steps.
        const double leastDistance = 2 * task_.cell;
        double distance = std::max(objectSize / 25, leastDistance);
        findGround(distance, objectSize);
        if (distance / 2 >= leastDistance) findGround(distance /= 2, objectSize / 2);
        write(out, onMap, 0.3 * distance * unit_);
        out.finish();
    }

private:
    // Heights keep their reference where the wanted one tells none.
    SpatialReference wantedReference() const {
        const SpatialReference told = referenceIn(objectIn(task_.json, "srs")), &own = clouds_.reference();
        if (!told.isKnown() || !own.isKnown()) return own;
        return told.verticalCode() != 0 ? told : told.withVertical(std::max(own.verticalCode(), 0));
    }

    WKSPointZ inMetres(const WKSPointZ& p) const {
        return {(p.x - task_.extent.xMin) * unit_, (p.y - task_.extent.yMin) * unit_, p.z * rise_};
    }

    // Lays the ground below low points that are about a `distance` apart, in the tile and some way beyond. Points on
    // objects that stick out of the ground as it was found before no longer count.
    void findGround(double distance, double beyond) {
        const SurfaceCells cells(task_.extent, distance);
        const CellWindow window =
            grownBy(cells.in(task_.extent), static_cast<int64_t>(std::ceil(beyond / distance)) + 1);
        std::vector<std::vector<WKSPointZ>> points(static_cast<size_t>(window.columns * window.rows));
        clouds_.read(cells, window, [&](const LasPoint& point, size_t cell, size_t) {
            points[cell].push_back(inMetres(point.place));
        });
        std::vector<WKSPointZ> lowPoints;
        for (std::vector<WKSPointZ>& all : points) {
            if (all.empty()) continue;
            const auto low = all.begin() + static_cast<ptrdiff_t>(all.size() / 10);  // the very lowest may be an error
            std::ranges::nth_element(all, low, {}, &WKSPointZ::z);
            const bool isOnObject = ground_ && ground_->heightAbove(*low) > 3 * distance * unit_;
            if (!isOnObject) lowPoints.push_back(*low);
            all = {};
        }
        ground_.emplace(lowPoints);
    }

    // `reach` is how far points of the ground may lie above or below it.
    void write(LasWriter& out, const Projection& onMap, double reach) {
        constexpr int32_t unclassified = 1;
        const double factor = metresPerHeight(clouds_.reference(), onMap.target()) / metresPerHeight(onMap.target());
        const SurfaceCells cells(task_.extent, task_.cell);
        clouds_.read(cells, cells.in(task_.extent), [&](LasPoint point, size_t, size_t) {
            const bool isGround = std::fabs(ground_->heightAbove(inMetres(point.place))) < reach;
            point.kind = isGround ? LasPoint::ground : unclassified;
            if (!onMap.isIdentity()) onMap.apply(&point.place.x, &point.place.y, &point.place.z, 1);
            point.place.z *= factor;
            out.add(point);
        });
    }

    const Task& task_;
    const TileClouds clouds_;
    const double unit_, rise_;  // of the map and of its heights, in metres
    std::optional<GroundSurface> ground_;
};

}  // namespace

void classifyGround(const Task& task) { GroundSearch(task).run(); }

}  // namespace vexa
