#include "platform/raster_core/stored_raster.h"

#include "platform/com/activation.h"
#include "platform/core/stand_in.h"

namespace vexa {
namespace {

// In whatever object a raster stands, a property set or a command: it travels with it.
const StandIns rasters([](IUnknown* object) -> Ref<IUnknown> {
    return storableRaster(queryAs<IRaster>(object).get());
});

}  // namespace

Ref<IRaster> storableRaster(IRaster* raster) {
    if (!raster || queryAs<IPersistStream>(raster)) return Ref(raster);
    const auto bands = queryAs<IRasterBandCollection>(raster);
    if (!bands) fail(E_FAIL, "This raster has no bands that could be stored by name.");
    const auto stored = create<IRaster>(classes::GenericRaster);
    check(stored.query<IRasterBandCollection>()->AppendBands(bands.get()));
    check(stored.query<IRasterImpl>()->CopyProperties(raster));
    const auto from = queryAs<IPixelOperation>(raster);
    Ref<IPixelFilter> filter;
    if (from) check(from->get_PixelFilter(filter.out()));
    if (filter) check(stored.query<IPixelOperation>()->putref_PixelFilter(filter.get()));
    return stored;
}

}  // namespace vexa
