// Where a band lies in the map, and areas as rasters put them together.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"

#include <algorithm>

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
inline Box2 boxIn(const BandPlace& place, const SpatialReference& reference) {
    return moves(place.reference, reference) ? projected(place.extent, Projection(place.reference, reference))
                                             : place.extent;
}
inline Box2 common(const Box2& a, const Box2& b) {
    const Box2 box{std::max(a.xMin, b.xMin), std::max(a.yMin, b.yMin), std::min(a.xMax, b.xMax),
                   std::min(a.yMax, b.yMax)};
    return box.xMin <= box.xMax && box.yMin <= box.yMax ? box : Box2();
}
inline Box2 together(const Box2& a, const Box2& b) {
    if (a.isEmpty()) return b;
    if (b.isEmpty()) return a;
    return {std::min(a.xMin, b.xMin), std::min(a.yMin, b.yMin), std::max(a.xMax, b.xMax), std::max(a.yMax, b.yMax)};
}
inline bool isArea(const Box2& box) { return box.width() > 0 && box.height() > 0; }

}  // namespace vexa
