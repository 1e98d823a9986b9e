// Finds the geodesically nearest source for each cell. An R-tree over geocentric coordinates finds candidates by their
// straight distance in space; only a few of them have to be measured on the ellipsoid. So the date line and the poles
// need no special treatment.
#pragma once

#include "distance_engine/frame/grid.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/pixel_source.h"

#include <memory>
#include <mutex>
#include <vector>

namespace vexa {

class GroundSearch {
public:
    struct Source {
        int32_t column = 0, row = 0;
        double value = 0;
    };
    struct Found {
        Source source;
        double distance = -1;  // in map units, or in metres for geographic references; below 0: no source
        double direction = 0;  // initial direction to the source on the map, in degrees clockwise from north, 0 to 360
    };

    // With `seamless` off, sources are preferred that lie on the same side of the map's edge; others are used only if
    // there are none.
    explicit GroundSearch(const SourceShape& shape, bool seamless = true);
    ~GroundSearch();
    void clear() { sources_.clear(); }
    void add(std::span<const Source> sources);  // thread-safe
    void prepare();                             // builds the index; call after the last add
    // Finds the nearest sources for a row of cells, beginning at `column`. Thread-safe.
    void find(int32_t column, int32_t row, bool withDirections, std::span<Found> results) const;

private:
    struct Tree;
    std::vector<Coord> placesOf(std::span<const fmm::Position> cells) const;  // in degrees
    double directionOf(Coord place, double azimuth) const;

    GridGeometry grid_;
    SpatialReference reference_;
    Projection toDegrees_;
    double degreesPerUnit_;
    double widest_;  // greatest difference in columns between a cell and the sources that are searched first
    std::mutex mutex_;
    std::vector<Source> sources_;
    std::vector<Coord> places_;
    std::unique_ptr<Tree> tree_;
};

}  // namespace vexa
