// The one way from the cells of a source to the map and back: through a geodata transform where there is one, then into
// the map's reference. Extents, cell sizes and the places of pixels all follow it.
//
// Longitudes go round: the same place lies at -170 and at 190. Projections answer in any turn, but transforms that shift,
// tilt or bend a plane lead from one of them to the cells, the one in which they show the source. So the way back to the
// cells is walked in stretches that begin behind a projection, or in the map: there, places come into the source's turn.
#pragma once

#include <vexa/ref.h>
#include <vexa/xform.h>

#include "pixel/coordinate_chain.h"
#include "platform/raster_core/grid_geometry.h"

#include <optional>

namespace vexa {

class MapWay {
public:
    // `grid` has its coordinates in `own`. A reference that isn't known is the one on its other side. Between datums
    // `transformations` are preferred, where there are some.
    MapWay(const GridGeometry& grid, const SpatialReference& own, Ref<IGeodataXform> xform, const SpatialReference& map,
           Ref<IGeoTransformationOperationSet> transformations = nullptr);
    MapWay(const SpatialReference& own, Ref<IGeodataXform> xform, const SpatialReference& map,
           Ref<IGeoTransformationOperationSet> transformations = nullptr)  // for what isn't cells
        : MapWay(GridGeometry(), own, std::move(xform), map, std::move(transformations)) {}

    bool isStraight() const { return !xform_ && !toSource_; }  // the source's coordinates are the map's
    // Nothing on the way changes from one place to the next, as heights do: hills and houses lie between two places that tell nothing of
    // them.
    bool isSmooth() const { return smooth_; }

    // Columns and rows in the source, counted from its upper left corner; not-a-number where none leads there. Columns
    // lie in the turn that has the source in its middle.
    void toCells(std::span<Coord> places) const;
    // Cells in a whole turn of longitudes; 0: the source's don't go round, or not along its rows.
    double turn() const { return rise_ == 0 ? turn_ : 0; }
    // A column in the turn that has the source in its middle; it is out by one turn at most.
    double inTurn(double column) const {
        const double first = grid_.columns / 2.0 - turn_ / 2;
        return column < first ? column + turn_ : column >= first + turn_ ? column - turn_ : column;
    }
    bool isInside(Coord cells) const {
        return cells.x >= 0 && cells.y >= 0 && cells.x < grid_.columns && cells.y < grid_.rows;
    }

    // An area in the source's coordinates; empty when nothing of it can be shown in the map.
    Box2 toMap(const Box2& area) const;
    std::pair<double, double> toMap(double cellWidth, double cellHeight, const Box2& area) const;  // of cells there

private:
    struct Stretch {
        std::vector<Ref<IGeodataXform>> steps;  // from the cells on
        double turn = 0;                        // of the longitudes in which it ends; 0: they may lie in any
        Coord middle;                           // of the source there
        std::optional<ReturnTest> test;         // of the first step, where that is a projection
        void toCells(std::span<Coord> places) const;
    };
    void divide();
    void findTurn();

    const GridGeometry grid_;
    SpatialReference side_;  // of the map's side of the transform
    const SpatialReference map_;
    const Ref<IGeodataXform> xform_;
    const Ref<IGeoTransformationOperationSet> transformations_;
    std::optional<CoordinateChain> toSource_;
    std::optional<ReturnTest> test_;  // of that projection
    std::vector<Stretch> stretches_;  // from the cells on
    bool smooth_ = true;
    double turn_ = 0, rise_ = 0;  // columns and rows in a whole turn
};

// The reference in which a transform shows a source.
SpatialReference referenceBehind(IGeodataXform* xform, const SpatialReference& own);

}  // namespace vexa
