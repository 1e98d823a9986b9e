// The extent and spatial reference of a band, and small helpers for areas.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/block_planes.h"

namespace vexa {

inline rstPixelType typeOf(IRasterBand* band) {
    rstPixelType type = PT_U8;
    check(queryAs<IRasterProps>(band)->get_PixelType(&type));
    return type;
}

struct BandPlace {
    Box2 extent;
    SpatialReference reference;
    bool operator==(const BandPlace&) const = default;
};
// Gives extent and reference in the coordinates of the band's own cells; a geodata transform may lie between them and
// the map.
inline BandPlace placeOf(IRasterBand* band) {
    Ref<IEnvelope> extent;
    Ref<ISpatialReference> reference;
    if (const auto own = queryAs<IGeoDataset2>(band)) {
        check(own->get_NativeExtent(extent.out()));
        check(own->get_NativeSpatialReference(reference.out()));
    } else {
        const auto geo = queryAs<IGeoDataset>(band);
        check(geo->get_Extent(extent.out()));
        check(geo->get_SpatialReference(reference.out()));
    }
    return {boxOf(extent.get()), systemOf(reference.get())};
}
// The size of a cell in the coordinates of `placeOf`.
inline std::pair<double, double> cellOf(IRasterBand* band) {
    const auto props = queryAs<IRasterProps>(band);
    VARIANT_BOOL simple = VARIANT_TRUE;
    if (const auto ops = queryAs<IRasterGeometryOps>(band)) check(ops->get_IsPixelToMapSimple(&simple));
    if (simple) {
        Ref<IPnt> size;
        check(props->MeanCellSize(size.out()));
        return coordsOf(size.get());
    }
    int32_t columns = 0, rows = 0;
    check(props->get_Width(&columns));
    check(props->get_Height(&rows));
    const Box2 extent = placeOf(band).extent;
    return {extent.width() / columns, extent.height() / rows};
}
inline bool moves(const SpatialReference& from, const SpatialReference& to) {
    return from.isKnown() && to.isKnown() && !from.sameAs(to);
}
inline bool isArea(const Box2& box) { return box.width() > 0 && box.height() > 0; }

}  // namespace vexa
