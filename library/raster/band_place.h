// Where a band lies in the map, and areas as rasters put them together.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"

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
inline BandPlace placeOf(IRasterBand* band) {
    const auto geo = queryAs<IGeoDataset>(band);
    Ref<IEnvelope> extent;
    Ref<ISpatialReference> reference;
    check(geo->get_Extent(extent.out()));
    check(geo->get_SpatialReference(reference.out()));
    return {boxOf(extent.get()), systemOf(reference.get())};
}
inline bool moves(const SpatialReference& from, const SpatialReference& to) {
    return from.isKnown() && to.isKnown() && !from.sameAs(to);
}
inline bool isArea(const Box2& box) { return box.width() > 0 && box.height() > 0; }

}  // namespace vexa
