// The heights of the ground under a part of the map, read from an elevation raster once and then asked by many threads.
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

namespace vexa {

// What a raster's values stand for. Its file and its reference may tell that, too, which counts unless a factor is told
// here.
struct GroundScale {
    double factor = 1, offset = 0;
    bool aboveSea = false;  // they count from the geoid, transforms from the ellipsoid
    double unit = 1;        // how many metres those are in which the transform counts heights
    bool operator==(const GroundScale&) const = default;
};

class Ground {
public:
    // In the reference of `map`, with a height for each cell of this size, as pixels of that size want it (0: the
    // raster's own); larger where the area is vast.
    static std::shared_ptr<const Ground> read(IRaster* dem, const Box2& area, CellSize cell, ISpatialReference* map,
                                              const GroundScale& scale);

    // Between the middles of cells heights change evenly, else images would be torn where cells meet.
    double at(Coord place) const;       // noHeight beyond the area and in holes
    double nearest(Coord place) const;  // beyond the area that of the closest cell
    // Gives points without a height that of the ground below them; where there is none they become not-a-number.
    void lift(std::span<WKSPointZ> points) const;
    double lowest() const { return lowest_; }  // noHeight when there are none at all
    double highest() const { return highest_; }
    std::pair<double, double> heightsIn(const Box2& area) const;  // the lowest and the highest, of whole cells
    const GridGeometry& grid() const { return grid_; }
    bool reaches(const Box2& area) const;  // there is no more to be read in it
    // With cells as small as if it were read for this area alone; of any size where none is asked for.
    bool covers(const Box2& area, CellSize cell) const;
    // An area beside this one is wanted by somebody who reads on: with it twice as much as here, as far as that is fast.
    Box2 nextFor(const Box2& area, CellSize cell) const;

private:
    Box2 partOf(const Box2& area) const { return whole_.isEmpty() ? area : whole_.common(area); }

    GridGeometry grid_;
    std::unique_ptr<const OwnedPlane> plane_;
    const float* heights_ = nullptr;  // in the plane
    double lowest_ = noHeight, highest_ = noHeight;
    CellSize own_{}, finest_{};  // of the raster, and those that any area gets
    Box2 whole_;                 // what the raster covers; empty where that isn't known
};

// The grounds that were read last. Threads read different parts of an image, and each comes back to its own.
class Grounds {
public:
    using Read = std::function<std::shared_ptr<const Ground>(const Box2& area)>;
    // One that covers the area; read when there is none, and then often for more than that.
    std::shared_ptr<const Ground> over(const Box2& area, CellSize cell, const Read& read);
    bool has(const Box2& area, CellSize cell);
    void clear();

private:
    static constexpr size_t most = 16;
    std::shared_ptr<const Ground> find(const Box2& area, CellSize cell);

    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::shared_ptr<const Ground>> recent_;  // the last one used comes first
    std::list<Box2> underway_;                           // what threads are reading now
};

// What a scene has east of the date line comes beyond 180 degrees, or else the scene would be as wide as the world.
template<class Point> void joinOverDateLine(std::span<Point> places) {
    double west = INFINITY, east = -INFINITY;
    for (const Point& p : places)
        if (std::isfinite(p.x)) west = std::min(west, p.x), east = std::max(east, p.x);
    if (!(east - west > 180)) return;
    for (Point& p : places)
        if (p.x < 0) p.x += 360;
}

// Moves image points to where their rays meet the ground; those with a height to where the ray has that height, which is
// what `toHeight` does for points that all have one. Answers where it had to look beyond the ground: then the points
// have to be moved again, over more of it. Rays from a sensor that isn't above all ground may rise: then its height counts.
Box2 followToGround(std::span<WKSPointZ> points, const Ground& ground,
                    const std::function<void(std::span<WKSPointZ>)>& toHeight, double sensorHeight = INFINITY);

}  // namespace vexa
