// The transformation from the cells of a source to the map and back: a geodata transform if there is one, then a
// projection into the map's reference. Extents, cell sizes and the places of pixels are all computed by it.
//
// Longitudes are periodic: -170 and 190 are the same place. Projections accept any turn of 360 degrees, but transforms
// that shift, rotate or bend a plane lead to the cells from one turn only, the one in which they show the source. The
// way back to the cells is therefore divided into stretches, each of which begins behind a projection or in the map. At
// the beginning of a stretch, longitudes are moved into the source's turn.
#pragma once

#include <vexa/ref.h>
#include <vexa/xform.h>

#include "pixel/coordinate_chain.h"
#include "platform/raster_core/grid_geometry.h"

#include <optional>

namespace vexa {

class MapWay {
public:
    // `grid` has its coordinates in `own`. If `own` or `map` is unknown, both are taken to be the same.
    // `transformations`, if given, are preferred between datums.
    MapWay(const GridGeometry& grid, const SpatialReference& own, Ref<IGeodataXform> xform, const SpatialReference& map,
           Ref<IGeoTransformationOperationSet> transformations = nullptr);
    MapWay(const SpatialReference& own, Ref<IGeodataXform> xform, const SpatialReference& map,
           Ref<IGeoTransformationOperationSet> transformations = nullptr)  // for sources that aren't grids
        : MapWay(GridGeometry(), own, std::move(xform), map, std::move(transformations)) {}

    bool isStraight() const { return !xform_ && !toSource_; }  // the source's coordinates are map coordinates
    // False when the transform depends on elevations. Hills and houses may lie between two places, so that nothing
    // between them can be interpolated.
    bool isSmooth() const { return smooth_; }

    // Replaces map coordinates by columns and rows of the source, counted from its upper left corner; by not-a-number
    // where nothing leads there. Columns lie in the turn that has the source in its middle.
    void toCells(std::span<Coord> places) const { toTransform(places), throughTransform(places); }
    // The same in two steps: a projection into the reference of the transform, if that isn't the map's, and the rest.
    bool isProjected() const { return toSource_.has_value(); }
    void toTransform(std::span<Coord> places) const;
    void throughTransform(std::span<Coord> places) const;
    // The number of cells in a whole turn of longitude. 0: the source isn't periodic, or not along its rows.
    double turn() const { return rise_ == 0 ? turn_ : 0; }
    // Moves a column into the turn that has the source in its middle. `column` may be off by one turn at most.
    double inTurn(double column) const {
        const double first = grid_.columns / 2.0 - turn_ / 2;
        return column < first ? column + turn_ : column >= first + turn_ ? column - turn_ : column;
    }
    bool isInside(Coord cells) const {
        return cells.x >= 0 && cells.y >= 0 && cells.x < grid_.columns && cells.y < grid_.rows;
    }

    // The extent of an area of the source in the map; empty when nothing of it can be projected.
    Box2 toMap(const Box2& area) const;
    // The size in the map of cells that have the given size in the source.
    std::pair<double, double> toMap(double cellWidth, double cellHeight, const Box2& area) const;

private:
    struct Stretch {
        std::vector<Ref<IGeodataXform>> steps;  // in order, beginning at the cells
        // A turn of 360 degrees in the unit of the coordinates behind the last step; 0 if any turn is accepted.
        double turn = 0;
        Coord middle;                    // the middle of the source, in the coordinates at its end
        std::optional<ReturnTest> test;  // for the first step, if that is a projection
        void toCells(std::span<Coord> places) const;
    };
    void divide();
    void findTurn();

    const GridGeometry grid_;
    SpatialReference side_;  // the reference on the map side of the transform
    const SpatialReference map_;
    const Ref<IGeodataXform> xform_;
    const Ref<IGeoTransformationOperationSet> transformations_;
    std::optional<CoordinateChain> toSource_;
    std::optional<ReturnTest> test_;  // for the projection in toSource_
    std::vector<Stretch> stretches_;  // in order, beginning at the cells
    bool smooth_ = true;
    double turn_ = 0, rise_ = 0;  // columns and rows in a whole turn of longitude
};

// The reference of the coordinates that a transform gives.
SpatialReference referenceBehind(IGeodataXform* xform, const SpatialReference& own);

}  // namespace vexa
