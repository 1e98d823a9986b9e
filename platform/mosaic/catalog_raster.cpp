#include "platform/mosaic/catalog_raster.h"

#include <vexa/mosaic_raster.h>
#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/item_source.h"
#include "platform/raster_store/computed_raster.h"

namespace vexa {
namespace {

Ref<IRaster> rasterOf(const RasterInfo& image) {
    const auto pixels = newItemSource(image);
    const auto dataset = create<IRasterDataset2>(classes::RasterDataset);
    check(dataset.query<IRasterDatasetPrivate>()->put_Registered(VARIANT_FALSE));
    check(dataset->OpenFromFile(Bstr(nameOf(pixels))));
    Ref<IRaster> raster;
    check(dataset->CreateFullRaster(raster.out()));
    return raster;
}

}  // namespace

Ref<IRaster> newCatalogRaster(const MosaicStore& store) {
    const Table catalog = store.catalog();
    const TableSchema& schema = catalog.schema();
    const std::string field = store.value("OrderField").value_or("");
    const bool isDescending = store.value("Ascending") == "0";
    Query query{.fields = "Raster", .where = "Category = 1 AND MaxPS > 0"};
    if (schema.find(field) >= 0) query.orderBy = field + (isDescending ? " DESC, " : ", ") + schema.idName;

    const auto whole = create<IRaster>(classes::MosaicRaster);
    const auto members = whole.query<IRasterCollection>();
    if (schema.reference.isKnown())
        check(whole.query<IRasterProps>()->put_SpatialReference(newReference(schema.reference).get()));
    check(whole.query<IMosaicRaster>()->put_MosaicOperatorType(
        static_cast<int32_t>(parseInteger(store.value("Operator").value_or("1")))));

    size_t bands = 0;
    Row row;
    const auto raster = static_cast<size_t>(schema.findRaster());
    for (Cursor rows = catalog.search(query); rows.next(row);) {
        const auto* bytes = std::get_if<Blob>(&row.values.at(raster));
        if (!bytes) continue;
        const ItemRecord item = ItemRecord::unpack(*bytes);
        if (bands == 0) bands = item.raster.bands.size();
        if (item.raster.bands.size() == bands) check(members->Append(rasterOf(item.raster).get()));
    }
    if (bands == 0) fail(E_FAIL, "The mosaic dataset " + store.name() + " has no image to show.");
    return whole;
}

}  // namespace vexa
