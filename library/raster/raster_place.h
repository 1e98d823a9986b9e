// Computes the place of a raster from what callers have set and, for all else, from its bands. Nothing but these two
// counts, so settings may come in any order.
#pragma once

#include "platform/raster_core/raster_settings.h"
#include "raster/band_place.h"

#include <functional>

namespace vexa {

struct RasterPlace {
    SpatialReference reference;
    Box2 extent;
    int32_t columns = 0, rows = 0;  // 0: not known yet

    GridGeometry grid() const { return GridGeometry::divided(extent, columns, rows); }
    bool operator==(const RasterPlace&) const = default;

    // The extent with cells of about this size, at least one.
    static RasterPlace fittedTo(const SpatialReference& reference, const Box2& extent, double cellWidth,
                                double cellHeight);
};

// The parts that a raster is made of: bands, or the images of a mosaic.
struct PlacedParts {
    SpatialReference reference;           // in which they show by default
    std::optional<RasterPlace> ownPlace;  // the place of all together, if they share a reference
    // The extent of each part in a reference; empty for a part that can't be projected into it.
    std::function<std::vector<Box2>(const SpatialReference&)> extentsIn;
    std::function<std::pair<double, double>(const SpatialReference&)> cellIn;  // cell size of the first part
    // The bands from which the values above were computed.
    std::vector<BandPlace> bands = {};

    bool isEmpty() const { return !extentsIn; }
    Box2 extentIn(const SpatialReference& reference) const;  // of all together
    RasterPlace fittedIn(const SpatialReference& reference) const;
};

// The raster keeps the number of columns and rows that its parts have in their own reference, whatever reference and
// extent it is given. Raises E_FAIL when the parts can't be shown as the settings want.
RasterPlace placeOf(const PlacedParts& parts, const RasterSettings& settings);
Box2 areaIn(const RasterSettings::Area& area, const SpatialReference& reference);

// The transforms from the cells of a band to the map.
struct BandTransforms {
    Ref<IGeodataXform> wholeXform;     // null: the cells lie in map coordinates
    Ref<IGeodataXform> xform;          // `wholeXform` without a projection at its end
    SpatialReference side, reference;  // the references into which `xform` and `wholeXform` lead
};
// Bands of one dataset share their transforms.
std::vector<BandTransforms> transformsOfBands(const std::vector<Ref<IRasterBand>>& bands,
                                              const RasterSettings& settings);
PlacedParts partsOf(const std::vector<Ref<IRasterBand>>& bands, const std::vector<BandTransforms>& transforms,
                    const Ref<IGeoTransformationOperationSet>& transformations);
// The index of the first band with a known reference, else 0; -1 without bands.
int32_t referenceBandOf(const std::vector<BandTransforms>& transforms);

// The band's transform with a projection into `map` at its end, where one is needed.
Ref<IGeodataXform> transformInto(const SpatialReference& map, const BandTransforms& band,
                                 IGeoTransformationOperationSet* transformations);

}  // namespace vexa
