// Where a raster lies: what somebody said of it, and what follows from its bands for all that nobody said. It depends on
// these two alone, so that settings may come in any order.
#pragma once

#include "platform/raster_core/raster_settings.h"
#include "raster/band_place.h"

#include <functional>

namespace vexa {

struct RasterPlace {
    SpatialReference reference;
    Box2 extent;
    int32_t columns = 0, rows = 0;  // 0: nobody knows yet

    GridGeometry grid() const { return GridGeometry::divided(extent, columns, rows); }
    bool operator==(const RasterPlace&) const = default;
};

// What is placed: bands, or the images of a mosaic.
struct PlacedParts {
    SpatialReference reference;      // in which they show without anybody's wish
    std::optional<RasterPlace> own;  // all together as they lie, where they share a reference
    std::function<std::vector<Box2>(const SpatialReference&)> extentsIn;       // one that is empty can't be shown there
    std::function<std::pair<double, double>(const SpatialReference&)> cellIn;  // of the first
    std::vector<BandPlace> bands = {};                                         // of which all this was told

    bool isEmpty() const { return !extentsIn; }
    Box2 extentIn(const SpatialReference& reference) const;  // of all together
    RasterPlace fittedIn(const SpatialReference& reference) const;
};

// As many columns and rows as the parts have where they lie, whatever reference and extent the raster is given. Raises
// E_FAIL when the parts can't be shown as somebody wants.
RasterPlace placeOf(const PlacedParts& parts, const RasterSettings& said);
Box2 areaIn(const RasterSettings::Area& area, const SpatialReference& reference);

// From the cells of a band to the map.
struct BandWay {
    Ref<IGeodataXform> whole;          // null: the cells lie in the map
    Ref<IGeodataXform> xform;          // without a projection at its end, which bends no image
    SpatialReference side, reference;  // behind each of them
};
// Bands of one dataset share their way.
std::vector<BandWay> waysOf(const std::vector<Ref<IRasterBand>>& bands, const RasterSettings& said);
PlacedParts partsOf(const std::vector<Ref<IRasterBand>>& bands, const std::vector<BandWay>& ways,
                    const RasterSettings& said);
// The first with a known reference, else the first; -1 without bands.
int32_t referenceBandOf(const std::vector<BandWay>& ways);

// The way with the projection that leads into this reference, where it takes one.
Ref<IGeodataXform> wayInto(const SpatialReference& map, const BandWay& way,
                           IGeoTransformationOperationSet* transformations);

}  // namespace vexa
