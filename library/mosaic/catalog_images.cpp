#include "mosaic/catalog_images.h"

#include "mosaic/member_filters.h"
#include "platform/com/text.h"
#include "platform/com/variant.h"
#include "platform/mosaic/item_record.h"
#include "platform/mosaic/item_source.h"
#include "platform/tables/connection.h"
#include "platform/tables/objects.h"
#include "platform/tables/raster_field.h"

namespace vexa {
namespace {

Ref<IRaster> rasterOf(const Ref<IRasterDataset>& dataset) {
    const auto more = dataset.query<IRasterDataset2>();
    VARIANT_BOOL isEmpty = VARIANT_FALSE;
    if (more) check(more->get_IsEmpty(&isEmpty));
    Ref<IRaster> raster;
    if (more && !isEmpty) check(more->CreateFullRaster(raster.out()));
    return raster;
}

// Without pixels when the row has no image.
CatalogImage imageIn(const Ref<IRow>& row, int32_t field) {
    CatalogImage image;
    Variant value;
    check(row->get_OID(&image.id));
    check(row->get_Value(field, value.out()));
    const auto kept = value.object<IKeptInRow>();
    ItemRecord item = kept ? ItemRecord::unpack(kept->bytes()) : ItemRecord();
    if (kept && item.xform.empty()) {  // one that was moved opens at once, as its dataset knows the way
        for (const BandInfo& band : item.raster.bands) image.colorRoles.push_back(band.colorRole);
        image.pixels = {newItemSource(std::move(item)), 1, static_cast<int32_t>(image.colorRoles.size())};
        return image;
    }
    Ref<IRasterDataset> dataset;
    if (const auto item = row.query<IRasterCatalogItem>()) check(item->get_RasterDataset(dataset.out()));
    if (const Ref<IRaster> raster = rasterOf(dataset))
        image.pixels = pixelsOf(raster.get()), image.colorRoles = colorRolesOf(raster.get());
    return image;
}

}  // namespace

std::vector<CatalogImage> ImageCatalog::images() const {
    std::vector<CatalogImage> all = items ? itemsOfSource() : rowsOfTable();
    if (all.empty()) fail(E_FAIL, "The catalog has no image to show.");
    if (all[0].pixels.count < 1) fail(E_FAIL, "The catalog's first image has no bands.");
    std::erase_if(all,
                  [count = all[0].pixels.count](const CatalogImage& image) { return image.pixels.count != count; });
    return all;
}

std::vector<CatalogImage> ImageCatalog::rowsOfTable() const {
    const auto catalog = table.query<IRasterCatalog>();
    if (!catalog) fail(E_FAIL, "The table has no field of rasters.");
    Bstr raster, shape, id;
    int32_t field = -1;
    check(catalog->get_RasterFieldName(raster.out()));
    check(catalog->get_RasterFieldIndex(&field));
    std::string fields = raster.str();
    if (const auto features = table.query<IFeatureClass>()) {
        check(features->get_ShapeFieldName(shape.out()));
        fields += ", " + shape.str();
    }
    std::string order;
    if (!orderField.empty()) {  // rows that are alike there keep their order, whatever the database does
        check(table->get_OIDFieldName(id.out()));
        order = "ORDER BY " + quotedName(orderField) + (isAscending ? ", " : " DESC, ") + id.str();
    }
    Ref<ICursor> rows;
    check(table->Search(newQueryFilter(where, order, fields).get(), rows.out()));
    std::vector<CatalogImage> all;
    for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK;) {
        CatalogImage image = imageIn(row, field);
        if (!image.pixels.source) continue;
        if (const auto feature = row.query<IFeature>()) check(feature->get_Shape(image.footprint.out()));
        all.push_back(std::move(image));
    }
    return all;
}

std::vector<CatalogImage> ImageCatalog::itemsOfSource() const {
    int32_t count = 0;
    check(items->get_Count(&count));
    std::vector<CatalogImage> all;
    for (int32_t i = 0; i < count; ++i) {
        int32_t id = 0;
        CatalogImage image;
        check(items->get_ID(i, &id));
        const Ref<IRaster> raster = this->raster(id);
        if (!raster) continue;
        image.id = id;
        image.pixels = pixelsOf(raster.get());
        image.colorRoles = colorRolesOf(raster.get());
        check(items->GetFootprint(id, image.footprint.out()));
        all.push_back(std::move(image));
    }
    return all;
}

Ref<IRaster> ImageCatalog::raster(int64_t id) const {
    Ref<IRasterDataset> dataset;
    if (items) check(items->GetItem(static_cast<int32_t>(id), dataset.out()));
    else check(table.query<IRasterCatalog>()->GetRasterDataset(id, dataset.out()));
    return rasterOf(dataset);
}

}  // namespace vexa
