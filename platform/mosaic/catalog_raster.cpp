#include "platform/mosaic/catalog_raster.h"

#include <vexa/function_raster.h>
#include <vexa/mosaic_raster.h>
#include <vexa/raster_dataset.h>
#include <vexa/xform.h>

#include "platform/com/activation.h"
#include "platform/core/pack.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/item_source.h"
#include "platform/mosaic/mosaic_definition.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/tables/objects.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

Ref<IRaster> fullRasterOf(const Ref<IRasterDataset2>& dataset) {
    Ref<IRaster> raster;
    check(dataset->CreateFullRaster(raster.out()));
    return raster;
}

Ref<IRaster> rasterOf(const ItemRecord& image) {
    const auto pixels = newItemSource(image.raster);
    const auto dataset = create<IRasterDataset2>(classes::RasterDataset);
    check(dataset.query<IRasterDatasetPrivate>()->put_Registered(VARIANT_FALSE));
    check(dataset->OpenFromFile(Bstr(nameOf(pixels))));
    Ref<IRaster> raster = fullRasterOf(dataset);
    if (const auto xform = UnpackObject(image.xform).query<IGeodataXform>())
        check(raster.query<IRaster2>()->put_GeodataXform(xform.get()));
    return raster;
}

Ref<IRaster> clipped(const Ref<IRaster>& raster, const Ref<IGeometry>& area) {
    const auto arguments = create<IClipFunctionArguments>(classes::ClipFunctionArguments);
    check(arguments->putref_Raster(raster.get()));
    check(arguments->putref_ClippingGeometry(area.get()));
    const auto function = create<IRasterFunction>(classes::ClipFunction);
    const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(dataset->Init(function.get(), arguments.get()));
    return fullRasterOf(dataset.query<IRasterDataset2>());
}

struct Order {
    explicit Order(const MosaicStore& store)
        : field(store.value(definition::orderField).value_or("")),
          isDescending(definition::number(store, definition::ascending, 1) == 0) {
        const auto text = store.value(definition::orderBaseValue);
        if (text && !text->empty()) base = parseNumber(*text);
    }
    // With a base value by the distance from it; rows without any come last.
    Cursor search(const Table& catalog, const std::string& fields) const {
        const TableSchema& schema = catalog.schema();
        const int place = schema.find(field);
        if (!base || place < 0)
            return catalog.search({.fields = fields, .where = shownImages, .orderBy = clause(schema)});
        std::vector<std::pair<double, int64_t>> found;
        Cursor rows = catalog.search({.fields = field, .where = shownImages});
        for (Row row; rows.next(row);)
            found.emplace_back(distance(variantOf(row.values[static_cast<size_t>(place)],
                                                  schema.fields[static_cast<size_t>(place)].type)),
                               row.id);
        std::ranges::stable_sort(
            found, {}, [&](const auto& one) { return isDescending && one.first < HUGE_VAL ? -one.first : one.first; });
        std::vector<int64_t> ids;
        for (const auto& one : found) ids.push_back(one.second);
        return catalog.rows(std::move(ids), fields);
    }

private:
    std::string clause(const TableSchema& schema) const {
        const std::string direction = isDescending ? " DESC" : "";
        return schema.find(field) >= 0             ? field + direction + ", " + schema.idName
               : equalNoCase(field, schema.idName) ? schema.idName + direction
                                                   : "";
    }
    double distance(const Variant& value) const {
        double number = 0;
        if (value.empty() || (value.type() == VT_BSTR && !readNumber(value.text(), number))) return HUGE_VAL;
        return std::abs((value.type() == VT_BSTR ? number : value.as<double>()) - *base);
    }

    std::string field;
    bool isDescending;
    std::optional<double> base;
};

}  // namespace

Ref<IRaster> newCatalogRaster(const MosaicStore& store) {
    const Table catalog = store.catalog();
    const TableSchema& schema = catalog.schema();
    const Ref<ISpatialReference> reference = newReference(schema.reference);
    const auto type = static_cast<rstMosaicOperatorType>(definition::number(store, definition::mosaicOperator, 1));
    const bool clipsImages = definition::number(store, definition::clipToFootprint) != 0;

    const auto whole = create<IRaster>(classes::MosaicRaster);
    const auto members = whole.query<IRasterCollection>();
    const auto mosaic = whole.query<IMosaicRaster>();
    if (schema.reference.isKnown()) check(whole.query<IRasterProps>()->put_SpatialReference(reference.get()));
    check(mosaic->put_MosaicOperatorType(type));

    size_t bands = 0;
    const auto raster = static_cast<size_t>(schema.findRaster());
    const bool needsShapes = clipsImages || type == MosaicBlend;
    Cursor rows = Order(store).search(catalog, needsShapes ? "Raster, " + schema.shapeName : "Raster");
    for (Row row; rows.next(row);) {
        const auto* bytes = std::get_if<Blob>(&row.values.at(raster));
        if (!bytes) continue;
        const ItemRecord item = ItemRecord::unpack(*bytes);
        if (bands == 0) bands = item.raster.bands.size();
        if (item.raster.bands.size() != bands) continue;
        const Ref<IGeometry> footprint = newGeometry(row.shape, reference.get());
        const Ref<IRaster> image = rasterOf(item);
        check(members->Append((clipsImages ? clipped(image, footprint) : image).get()));
        if (type == MosaicBlend) check(whole.query<IMosaicRasterImpl>()->AddFootprint(footprint.get()));
    }
    if (bands == 0) fail(E_FAIL, "The mosaic dataset " + store.name() + " has no image to show.");
    if (definition::number(store, definition::clipToBoundary) == 0) return whole;
    return clipped(whole, newGeometry(store.boundary(), reference.get()));
}

}  // namespace vexa
