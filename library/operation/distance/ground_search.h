// The nearest source of any cell, measured along the ground. In space the nearest is found quickly, and what is nearest
// there is so on the ellipsoid too, but for a few that have to be measured. So there is no seam at 180 degrees, no pole,
// and no way from cell to cell on which something gets lost.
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
        double distance = -1;  // in units of the map, or metres where it counts in angles; below 0: there is none
        double direction = 0;  // in which the way to the source sets out on the map, clockwise; 0 to 360
    };

    // Not `seamless`: sources count where they lie on the map, not across the line at which it ends, as long as there are
    // others.
    explicit GroundSearch(const SourceShape& shape, bool seamless = true);
    ~GroundSearch();
    void clear() { sources_.clear(); }
    void add(std::span<const Source> sources);  // on any thread
    void prepare();                             // when all are there
    // For the cells of a row from `column` on, on any thread.
    void find(int32_t column, int32_t row, bool directed, std::span<Found> found) const;

private:
    struct Tree;
    std::vector<Coord> placesOf(std::span<const fmm::Position> cells) const;  // degrees
    double directionOf(Coord place, double azimuth) const;

    GridGeometry grid_;
    SpatialReference reference_;
    Projection toDegrees_;
    double degreesPerUnit_;
    double widest_;  // in columns, between a cell and the sources that it looks for first
    std::mutex mutex_;
    std::vector<Source> sources_;
    std::vector<Coord> places_;
    std::unique_ptr<Tree> tree_;
};

}  // namespace vexa
