// Bands as a raster shows them: in its grid and its reference, through a geodata transform, resampled. A pixel shows what
// the bands have where its centre lies, and it is the same whatever block it is read with.
#pragma once

#include <vexa/raster.h>

#include "pixel/map_way.h"
#include "platform/raster_core/pixel_source_object.h"

#include <mutex>
#include <optional>

namespace vexa {

// Where a grid begins in a larger one.
struct GridPart {
    GridGeometry whole;
    int64_t column = 0, row = 0;
};

struct View {
    GridGeometry grid;
    SpatialReference reference;  // unknown: that of the bands
    Ref<IGeodataXform> xform;    // from the bands' own space to the map; null when that is the map already
    rstResamplingTypes method = ResampleNearest;
    Ref<IGeoTransformationOperationSet> transformations;  // between datums, where somebody prefers some
    bool ignoresPyramids = false;
    std::optional<GridPart> in =
        {};  // neighbours in one grid fit together: their pixels' places are the same to the last bit
};

class ViewedBands {
public:
    ViewedBands(SourceBands bands, const View& view);

    int32_t count() const { return bands_.count; }
    const SourceBands& bands() const { return bands_; }

    bool isStraight() const { return way_.isStraight() && !seesOtherTurn(); }  // nothing is projected

    // An area of the grid, or beyond it where the bands go on, at the size of the planes; bands count from 1. A view that
    // takes the nearest pixels leaves it to the reader to have them mixed.
    void read(int32_t first, const CellArea& area, std::span<const Plane> planes,
              Resampling wanted = Resampling::nearest) const;

private:
    struct Steps {
        Coord step;    // cells of the bands that are read as one
        Coord spread;  // of those, how many a pixel takes in
        rstResamplingTypes method;
    };
    Steps stepsFor(double scaleX, double scaleY, rstResamplingTypes method) const;
    bool seesOtherTurn() const;
    void readStraight(int32_t first, const CellArea& area, std::span<const Plane> planes, Resampling how) const;
    // Part of the grid, into the planes from a column and a row on.
    void warp(int32_t first, const GridGeometry& grid, const CellWindow& part, const Steps& steps,
              std::span<const Plane> planes, int32_t column, int32_t row) const;
    void resampleAt(int32_t first, std::vector<Coord>& places, const CellWindow& touched, int64_t columns, int64_t rows,
                    const CellWindow& part, const Steps& steps, std::span<const Plane> planes, int32_t column,
                    int32_t row) const;
    void readAround(int32_t first, const CellWindow& window, int64_t columns, const Steps& steps,
                    std::span<const Plane> planes) const;

    const SourceBands bands_;
    const View view_;
    const std::shared_ptr<const SourceShape> shape_;
    const MapWay way_;
    const SampleAxis x_, y_;  // where the grid lies in the bands when nothing is projected
    mutable std::once_flag measured_;
    mutable Coord cells_;  // of the bands, that a pixel of the grid takes in
};

}  // namespace vexa
