// Bands as a raster shows them: in its grid and reference, through a geodata transform, resampled. A pixel shows what
// the bands have at its centre, and is the same whatever block it is read with.
#pragma once

#include <vexa/raster.h>

#include "pixel/map_way.h"
#include "pixel/resampling_method.h"
#include "platform/raster_core/pixel_source_object.h"

#include <mutex>
#include <optional>

namespace vexa {

// The position of a grid within a larger one.
struct GridPart {
    GridGeometry fullGrid;
    int64_t column = 0, row = 0;
};

struct View {
    GridGeometry grid;
    SpatialReference reference;  // if unknown, that of the bands
    Ref<IGeodataXform> xform;    // from the bands' coordinates to the map; null when they are map coordinates
    rstResamplingTypes method = ResampleNearest;
    Ref<IGeoTransformationOperationSet> transformations;  // preferred between datums; may be null
    bool ignoresPyramids = false;
    // The larger grid of which this one is a part. Neighbouring parts then match exactly, to the last bit.
    std::optional<GridPart> parent = {};
};

class ViewedBands {
public:
    ViewedBands(SourceBands bands, const View& view);

    int32_t count() const { return bands_.count; }
    const SourceBands& bands() const { return bands_; }

    // True when nothing is projected or moved to another turn of longitude.
    bool isStraight() const { return way_.isStraight() && !reachesOtherTurn(); }

    // Reads an area of the grid, or beyond it where the bands continue, at the size of the planes. Bands count from 1.
    // `wanted` applies only if the view's own method is nearest neighbour.
    void read(int32_t first, const CellArea& area, std::span<const Plane> planes,
              Resampling wanted = Resampling::nearest) const;

    // See PartlyFilled. Unknown where a transform moves the bands.
    std::optional<std::vector<CellWindow>> filledWindows() const;

private:
    struct Steps {
        Coord step;    // how many cells of the bands are read as one
        Coord spread;  // how many of these a pixel covers
        const ResamplingMethod& method;
    };
    Steps stepsFor(double scaleX, double scaleY, const ResamplingMethod& method) const;
    bool reachesOtherTurn() const;
    void readStraight(int32_t first, const CellArea& area, std::span<const Plane> planes, Resampling how) const;
    // Resamples a part of the grid into the planes, from a column and a row on.
    void warp(int32_t first, const GridGeometry& grid, const CellWindow& part, const Steps& steps,
              std::span<const Plane> planes, int32_t column, int32_t row) const;
    void resampleAt(int32_t first, std::vector<Coord>& places, const CellWindow& touchedCells, int64_t columns,
                    int64_t rows, const CellWindow& part, const Steps& steps, std::span<const Plane> planes,
                    int32_t column, int32_t row) const;
    void readAround(int32_t first, const CellWindow& window, int64_t columns, const Steps& steps,
                    std::span<const Plane> planes) const;

    const SourceBands bands_;
    const View view_;
    const ResamplingMethod& method_;  // the nearest pixel if the view has an unknown code
    const std::shared_ptr<const SourceShape> shape_;
    const MapWay way_;
    const SampleAxis x_, y_;  // the grid in cells of the bands, when nothing is projected
    mutable std::once_flag measureOnce_;
    mutable Coord cells_;  // how many cells of the bands a pixel of the grid covers
};

}  // namespace vexa
