// A terrain model for sensor models: a part of a DEM as triangles between its posts, with ray intersection in about a
// microsecond.
//
//     const std::shared_ptr<const TerrainHelper> ground = GetTerrainHelper(dem, area);   // terrain_service.h
//     const double distance = ground->Intersect(camera, direction);
//     if (std::isfinite(distance)) ...
//
// Places are longitude and latitude in degrees, heights are metres above the WGS 84 ellipsoid, and points in space are
// geocentric in metres (geodesy.h). Where there is no ground the result isn't finite; test for just that. A terrain is
// immutable, so any number of threads may use it.
#pragma once

#include "elevation/image_ground.h"
#include "elevation/terrain_tree.h"

#include <limits>
#include <memory>
#include <string>

namespace vexa {

// Identifies the source of a terrain's heights: a band of a file, which several rasters may share, or any other source
// in memory.
struct DemIdentity {
    std::string location;  // path of the file
    int32_t band = 1;
    // Set if there is more than a file, for example a filter; kept alive by the terrain.
    std::shared_ptr<const void> source;
    int64_t revision = 0;  // of the file or the source
    int32_t reference = 0;
    bool operator==(const DemIdentity&) const = default;
};

// A part of a DEM from which a terrain is built.
struct ElevationSource {
    TerrainPosts posts;
    std::pair<float, float> range;  // lowest and highest value in the DEM's own height system
    // Whether the posts have the DEM's full resolution, so that a smaller area would show no more detail.
    bool isFinest = true;
    DemIdentity dem;
    Box2 extent{};  // the area that the posts were read for; they enclose it as far as the DEM reaches
};

class TerrainHelper {
public:
    static constexpr double anyDistance = std::numeric_limits<double>::infinity();

    explicit TerrainHelper(ElevationSource source)
        : posts_(std::move(source.posts)),
          tree_(posts_),
          range_(source.range),
          isFinest_(source.isFinest),
          dem_(std::move(source.dem)),
          extent_(source.extent) {}

    double GetHeight(Coord place) const { return posts_.heightAt(place); }
    Geocentric GetSurfacePoint(Coord place) const;  // not-a-number where there is no ground

    // The distance to the nearest ground along the ray, in multiples of `direction`'s length; `maxDistance` if there is
    // none before.
    double Intersect(const Geocentric& origin, const Geocentric& direction, double maxDistance = anyDistance) const {
        return tree_.nearestDistance(posts_.toLocal(origin), posts_.inLocalFrame(direction), maxDistance);
    }
    // Whether the ray meets any ground, which is quicker to determine.
    bool IsOccluded(const Geocentric& origin, const Geocentric& direction, double maxDistance = anyDistance) const {
        return tree_.meetsAny(posts_.toLocal(origin), posts_.inLocalFrame(direction), maxDistance);
    }
    bool IsBelowTerrain(const Geocentric& point) const { return IsOccluded(point, point); }

    // The ground that an image shows, up to `maxDistance`. The terrain must outlive the result.
    ImageGround groundIn(const ImageRays& image, double maxDistance = anyDistance) const;

    std::pair<float, float> GetElevationRange() const { return range_; }  // in the DEM's own height system
    const Box2& extent() const { return extent_; }                        // in the DEM's coordinates
    const DemIdentity& dem() const { return dem_; }
    bool isFinest() const { return isFinest_; }

private:
    const TerrainPosts posts_;
    const TerrainTree tree_;
    const std::pair<float, float> range_;
    const bool isFinest_;
    const DemIdentity dem_;
    const Box2 extent_;
};

}  // namespace vexa
