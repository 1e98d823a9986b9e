#include "platform/raster_core/stored_raster.h"

#include "platform/com/activation.h"
#include "platform/core/stand_in.h"
#include "platform/raster_core/raster_settings.h"

#include <vexa/dataset.h>

namespace vexa {
namespace {

// Lets rasters and open datasets be stored in any object, such as a property set or a command. A dataset is stored as
// its name.
const StandIns rasters([](IUnknown* object) -> Ref<IUnknown> {
    if (const auto raster = queryAs<IRaster>(object)) return storableRaster(raster.get());
    Ref<IName> name;
    if (const auto dataset = queryAs<IDataset>(object)) check(dataset->get_FullName(name.out()));
    return name;
});

}  // namespace

Ref<IRaster> storableRaster(IRaster* raster) {
    // Null comes back as null, not as a failure.
    if (!raster || queryAs<IPersistStream>(raster)) return Ref(raster);
    const auto bands = queryAs<IRasterBandCollection>(raster);
    if (!bands) fail(E_FAIL, "This raster has no bands that could be stored by name.");
    const auto result = create<IRaster>(classes::GenericRaster);
    check(result.query<IRasterBandCollection>()->AppendBands(bands.get()));
    // The settings keep apart what was set and what follows from the bands; for rasters without
    // them the properties are copied instead.
    if (const auto own = queryAs<IRasterSettings>(raster)) {
        RasterSettings said;
        check(own->GetSettings(&said));
        check(result.query<IRasterSettings>()->PutSettings(said));
    } else {
        check(result.query<IRasterImpl>()->CopyProperties(raster));
    }
    const auto from = queryAs<IPixelOperation>(raster);
    Ref<IPixelFilter> filter;
    if (from) check(from->get_PixelFilter(filter.out()));
    if (filter) check(result.query<IPixelOperation>()->putref_PixelFilter(filter.get()));
    return result;
}

}  // namespace vexa
