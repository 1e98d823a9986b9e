// The ground that cameras look at: a window of a DEM as triangles between its posts, which rays meet in a microsecond.
//
//     const std::shared_ptr<const TerrainHelper> ground = GetTerrainHelper(dem, area);   // terrain_service.h
//     const double distance = ground->Intersect(camera, direction);
//     if (std::isfinite(distance)) ...
//     ground->GetHeights(places, heights);
//
// Places are longitudes and latitudes in degrees, heights are metres above the WGS 84 ellipsoid, points in space are
// metres from the earth's centre (geodesy.h). Where there is no ground, the answer isn't finite: test that, and nothing
// else. Nothing changes once it is built: any number of threads may ask.
#pragma once

#include "elevation/image_ground.h"
#include "elevation/terrain_tree.h"

#include <limits>
#include <memory>
#include <string>

namespace vexa {

// What heights are those of: a band of a file, which any number of rasters may show as it is, or whatever else gives them.
struct DemIdentity {
    std::string location;  // of the file
    int32_t band = 1;
    std::shared_ptr<const void>
        source;            // where there is more than a file: a filter, say. It lives as long as the terrain
    int64_t revision = 0;  // of either
    int32_t reference = 0;
    bool operator==(const DemIdentity&) const = default;
};

// A window of a DEM, of which a terrain is built.
struct ElevationSource {
    TerrainPosts posts;
    std::pair<float, float> range;  // the lowest and the highest height, as the DEM counts them
    bool finest = true;             // the posts are the DEM's own: there is no more to see of a part of them
    DemIdentity dem;
};

class TerrainHelper {
public:
    static constexpr double unlimited = std::numeric_limits<double>::infinity();

    explicit TerrainHelper(ElevationSource source)
        : posts_(std::move(source.posts)),
          tree_(posts_),
          range_(source.range),
          finest_(source.finest),
          dem_(std::move(source.dem)) {}

    double GetHeight(Coord place) const { return posts_.heightAt(place); }
    void GetHeights(std::span<const Coord> places, double* heights) const;
    Geocentric GetSurfacePoint(Coord place) const;  // not-a-number where there is no ground

    // How far away the nearest ground is, in lengths of the direction; `maxDistance` when there is none before it.
    double Intersect(const Geocentric& origin, const Geocentric& direction, double maxDistance = unlimited) const {
        return tree_.nearest(posts_.toLocal(origin), posts_.turned(direction), maxDistance);
    }
    // Whether there is any: takes less time.
    bool IsOccluded(const Geocentric& origin, const Geocentric& direction, double maxDistance = unlimited) const {
        return tree_.meetsAny(posts_.toLocal(origin), posts_.turned(direction), maxDistance);
    }
    bool IsBelowTerrain(const Geocentric& point) const { return IsOccluded(point, point); }

    // What an image shows of it, up to that distance. The terrain has to outlive the answer.
    ImageGround groundIn(const ImageRays& image, double maxDistance = unlimited) const;

    std::pair<float, float> GetElevationRange() const { return range_; }  // as the DEM counts heights
    Box2 extent() const { return posts_.grid().extent(); }                // in the DEM's coordinates
    const DemIdentity& dem() const { return dem_; }
    bool isFinest() const { return finest_; }

private:
    const TerrainPosts posts_;
    const TerrainTree tree_;
    const std::pair<float, float> range_;
    const bool finest_;
    const DemIdentity dem_;
};

}  // namespace vexa
