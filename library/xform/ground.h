// The elevations of a part of the map, read once from an elevation raster and then used by many threads.
#pragma once

#include <vexa/raster.h>

#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/owned_plane.h"
#include "xform/through.h"

#include <condition_variable>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <thread>

namespace vexa {

// How the raster's values become heights. If no factor is set here, scale and units come from the raster's file and
// reference.
struct GroundScale {
    double factor = 1, offset = 0;
    bool aboveSea = false;  // heights count from the geoid; transforms use the ellipsoid
    double unit = 1;        // metres for each unit in which the transform measures heights
    bool operator==(const GroundScale&) const = default;
};

class Ground {
public:
    // Reads the area in the reference of `map`. `cell` is the pixel size for which the heights are needed (0: the
    // raster's own); very large areas get larger cells.
    static std::shared_ptr<const Ground> readArea(IRaster* dem, const Box2& area, CellSize cell, ISpatialReference* map,
                                                  const GroundScale& scale);

    // The height, interpolated between the centres of cells, so that images aren't torn at the edges of cells.
    double heightAt(Coord place) const;       // noHeight outside of the area and for NoData
    double nearestHeight(Coord place) const;  // there, an estimate from the nearest cells
    // Sets points without a height to the ground below them. Points where there is no ground become not-a-number.
    void lift(std::span<WKSPointZ> points) const;
    double minHeight() const { return minHeight_; }  // noHeight when no cell has a height
    double maxHeight() const { return maxHeight_; }
    // For an area beside the raster, the height at the place in the raster that is nearest to it; otherwise noHeight.
    double heightBeside() const { return heightBeside_; }
    std::pair<double, double> heightsIn(const Box2& area) const;  // the lowest and the highest cell
    const GridGeometry& grid() const { return grid_; }
    bool reaches(const Box2& area) const;  // the raster has no more data for the area than were read
    // Whether the area is covered by cells as small as if it had been read for this area alone. If `cell` is 0, any
    // size will do.
    bool covers(const Box2& area, CellSize cell) const;
    // The area to read next when a neighbouring one is needed: up to twice the size of this one, as long as reading
    // stays fast.
    Box2 nextFor(const Box2& area, CellSize cell) const;

private:
    double interpolatedHeight(Coord cell,
                              bool withEstimates) const;  // interpolates between the centres of the cells around
    Box2 partOf(const Box2& area) const;                  // the part that the raster may cover

    GridGeometry grid_;
    std::unique_ptr<const OwnedPlane> plane_;
    PlaneView<float> heights_{};  // of plane_; invalid cells have an estimate for rays
    double minHeight_ = noHeight, maxHeight_ = noHeight, heightBeside_ = noHeight;
    CellSize rasterCell_{}, finestCell_{};  // cell size of the raster, and the smallest that any area gets
    Box2 rasterExtent_;                     // extent of the raster; empty if it isn't known in this reference
    bool isRound_ = false;                  // the extent is in degrees
};

// A cache of the areas that were read last. Threads that read different parts of an image each find their own part
// again.
class Grounds {
public:
    using Read = std::function<std::shared_ptr<const Ground>(const Box2& area)>;
    // The ground for an area. If none covers it, it is read, often for a larger area.
    std::shared_ptr<const Ground> groundFor(const Box2& area, CellSize cell, const Read& readGround);
    bool has(const Box2& area, CellSize cell);
    void clear();

private:
    static constexpr size_t maxGrounds = 16;
    std::shared_ptr<const Ground> find(const Box2& area, CellSize cell);

    std::mutex mutex_;
    std::condition_variable changeSignal_;
    std::vector<std::shared_ptr<const Ground>> recent_;  // most recently used first
    struct Reading {
        Box2 area;
        std::thread::id thread;
    };
    std::list<Reading> underway_;  // what threads are reading now
};

// Adds 360 to negative longitudes if the points span more than 180 degrees: otherwise a scene across the date line
// would be as wide as the world.
template<class Point> void joinOverDateLine(std::span<Point> places) {
    double west = INFINITY, east = -INFINITY;
    for (const Point& p : places)
        if (std::isfinite(p.x)) {
            west = std::min(west, p.x);
            east = std::max(east, p.x);
        }
    if (!(east - west > 180)) return;
    for (Point& p : places)
        if (p.x < 0) p.x += 360;
}

// Moves image points to where their rays meet the ground. Points with a height are moved to the point of their ray at
// that height, which is what `toHeight` does. Returns the area beyond `ground` that was needed: if it isn't empty, the
// points must be moved again with more ground. `sensorHeight` matters for sensors below the highest ground, whose rays
// may rise.
Box2 followToGround(std::span<WKSPointZ> points, const Ground& ground,
                    const std::function<void(std::span<WKSPointZ>)>& toHeight, double sensorHeight = INFINITY);

}  // namespace vexa
