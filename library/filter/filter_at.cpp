/*
 * Runs a pixel filter on a block at a known place in a raster. Filters that have IFilterAt and
 * aren't serial get place and block in one call; others are told the place, if they can take it,
 * before Filter runs.
 */
#include "filter/filter_at.h"

#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"

namespace vexa {

// A filter without IFilterAt counts as serial, a null filter doesn't.
bool isSerial(IPixelFilter* filter) {
    const auto own = queryAs<IFilterAt>(filter);
    return filter && (!own || own->IsSerial());
}

void filterAt(IPixelFilter* filter, const BlockPlace& place, IPixelBlock* block) {
    const auto own = queryAs<IFilterAt>(filter);
    if (own && !own->IsSerial()) {
        check(own->FilterAt(place, block), "A pixel filter failed.");
        return;
    }
    if (const auto told = queryAs<IPixelFilter2>(filter)) {
        const BlockShape shape = shapeOf(block);
        const Ref<IEnvelope> extent = newEnvelope(place.raster.extent(), newReference(place.reference).get());
        check(told->PrepareRaster(place.raster.columns, place.raster.rows, extent.get()));
        check(told->PrepareBlock(newPnt(place.column, place.row).get(), shape.width, shape.height));
    }
    const auto counting = queryAs<IFilterMargin>(filter);
    if (counting) check(counting->put_Margin(place.margin));
    const HRESULT result = filter->Filter(block);
    // The margin is reset before the result is checked, so a failed Filter doesn't leave it set
    // for the next block.
    if (counting) check(counting->put_Margin({}));
    check(result, "A pixel filter failed.");
}

}  // namespace vexa
