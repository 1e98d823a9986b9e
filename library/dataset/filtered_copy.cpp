/*
 * Clones the raster, gathers the filters in their order in a new collection and sets that on the
 * clone. The clone's own filter has to be fetched before, as null entries stand for it and the
 * collection takes its place.
 */
#include "dataset/filtered_copy.h"

#include "platform/com/activation.h"
#include "platform/core/clone.h"

namespace vexa {

Ref<IRaster> filteredCopy(IRaster* raster, std::span<const Ref<IPixelFilter>> filters) {
    const auto original = queryAs<IClone>(raster);
    Ref<IClone> copy;
    if (!original) fail(E_NOINTERFACE, "The raster can't be copied.");
    check(original->Clone(copy.out()));
    const auto operation = copy.query<IPixelOperation>();
    const auto filteredRaster = copy.query<IRaster>();
    if (!operation || !filteredRaster) fail(E_NOINTERFACE, "The raster takes no filter.");
    Ref<IPixelFilter> own;
    check(operation->get_PixelFilter(own.out()));
    const auto chain = create<IPixelFilterCollection>(classes::PixelFilterCollection);
    // A null entry is left out when the raster has no filter of its own.
    for (const Ref<IPixelFilter>& filter : filters)
        if (filter || own) check(chain->Add(filter ? filter.get() : own.get()));
    int32_t count = 0;
    check(chain->get_Count(&count));
    // With nothing collected, the clone keeps the state that it was cloned with.
    if (count > 0) check(operation->putref_PixelFilter(chain.query<IPixelFilter>().get()));
    return filteredRaster;
}

}  // namespace vexa
