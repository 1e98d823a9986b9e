/*
 * Turns the entries of a catalog into a list of pixel sources that fit together in one mosaic.
 * Rows of a table are read, joined with their footprints, clipped if wanted and sorted; an object
 * with items hands out its images in its own sequence. The first image of the resulting list then
 * sets the number of bands for the others, so the order decides which images stay. Bands and value
 * scales are made alike last, when it is known which images remain.
 */
#include "mosaic/catalog_images.h"

#include "mosaic/member_filters.h"
#include "pixel/map_way.h"
#include "platform/com/text.h"
#include "platform/com/variant.h"
#include "platform/core/pack.h"
#include "platform/function_rasters/clipped_source.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/catalog_raster.h"
#include "platform/mosaic/item_record.h"
#include "platform/mosaic/item_place.h"
#include "platform/mosaic/item_source.h"
#include "platform/tables/objects.h"
#include "platform/tables/raster_field.h"
#include "raster/raster_place.h"
#include "raster/raster_view.h"

namespace vexa {
namespace {

// The result is null if the dataset doesn't offer IRasterDataset2 or says that it is empty.
// Callers must test for this before they read pixels.
Ref<IRaster> rasterOf(const Ref<IRasterDataset>& dataset) {
    const auto more = dataset.query<IRasterDataset2>();
    VARIANT_BOOL isEmpty = VARIANT_FALSE;
    if (more) check(more->get_IsEmpty(&isEmpty));
    Ref<IRaster> raster;
    if (more && !isEmpty) check(more->CreateFullRaster(raster.out()));
    return raster;
}

// An image as its transform places it in the map, with the grid that a raster over it would have. The file isn't
// opened.
SourceBands movedBy(const Ref<IGeodataXform>& xform, const SourceBands& image) {
    const auto shape = image.source->shape();
    // The two functions below hold references to the local shape and to the transform, so `parts`
    // must not outlive this call.
    PlacedParts parts{referenceBehind(xform.get(), shape->reference), {}, {}, {}};
    parts.extentsIn = [&](const SpatialReference& reference) {
        return std::vector{MapWay(shape->reference, xform, reference).toMap(shape->grid.extent())};
    };
    parts.cellIn = [&](const SpatialReference& reference) {
        return MapWay(shape->reference, xform, reference)
            .toMap(shape->grid.cellWidth, shape->grid.cellHeight, shape->grid.extent());
    };
    const RasterPlace place = placeOf(parts, {});
    std::vector<BandOfRaster> bands;
    // The bands of the view count from 1 again: if the image shows bands 2 to 4 of its source,
    // they become bands 1 to 3.
    for (int32_t i = 0; i < image.count; ++i)
        bands.push_back({SourceBands{image.source, image.firstBand + i, 1}, {}, {}});
    return {std::make_shared<RasterView>(View{place.grid(), place.reference, xform}, std::move(bands), shape->type()),
            1, image.count};
}

// The image of a table row; without pixels if the row has none.
CatalogItem imageIn(const Ref<IRow>& row, int32_t field) {
    CatalogItem image;
    Variant value;
    check(row->get_OID(&image.id));
    check(row->get_Value(field, value.out()));
    const auto kept = value.object<IKeptInRow>();
    const Blob packedItem = kept ? kept->bytes() : Blob();
    ItemRecord item = kept ? ItemRecord::unpack(packedItem) : ItemRecord();
    item.findFrom(ItemPlace::of(row.get()).catalog);
    if (kept && item.showsImageItself()) {  // otherwise only its dataset knows its pixels
        image.scales = scalesOf(item.descriptions);
        for (const BandInfo& band : item.raster.bands) image.colorRoles.push_back(band.colorRole);
        // The transform has to be taken out before the record is moved into the source on the next
        // line. The color roles must be complete by then too, as their number gives the count of
        // bands.
        const auto xform = UnpackObject(item.xform).query<IGeodataXform>();
        image.pixels = {sharedItemSource(std::move(item), packedItem), 1,
                        static_cast<int32_t>(image.colorRoles.size())};
        if (xform) image.pixels = movedBy(xform, image.pixels);
        return image;
    }
    Ref<IRasterDataset> dataset;
    if (const auto item = row.query<IRasterCatalogItem>()) check(item->get_RasterDataset(dataset.out()));
    // If there is no raster, the item is returned without a source, and rowsOfTable leaves the row
    // out.
    if (const Ref<IRaster> raster = rasterOf(dataset)) {
        image.pixels = pixelsOf(raster.get());
        image.colorRoles = colorRolesOf(raster.get());
        image.scales = scalesOf(descriptionsOf(*image.pixels.source));
        if (!std::ranges::all_of(image.scales, &ValueScale::isPlain))
            image.pixels.source = withFixedScale(image.pixels.source, item.raster.path);
    }
    return image;
}

// Cuts the image to its footprint. False when nothing of it is left.
bool clipToFootprint(CatalogItem& image) {
    if (!image.footprint) return false;
    const SourceShape shape = *image.pixels.source->shape();
    Shape area = shapeIn(image.footprint.get(), shape.reference);
    if (area.isEmpty()) return false;
    // The window is limited to the cells that exist. In a grid of 100 columns, a footprint over
    // columns 90 to 119 leaves 90 to 99, and one that lies wholly outside leaves an empty window.
    const CellWindow part = shape.grid.window(extentOf(area)).intersection({0, 0, shape.grid.columns, shape.grid.rows});
    if (part.isEmpty()) return false;
    // The window was computed from the area above, since the area is given away here.
    image.pixels.source = clippedSource(image.pixels.source, partOf(shape.grid, part), std::move(area));
    return true;
}

}  // namespace

std::vector<CatalogItem> ImageCatalog::images() const {
    std::vector<CatalogItem> images = items ? itemsOfSource() : rowsOfTable();
    if (images.empty()) fail(E_FAIL, "The catalog has no image to show.");
    if (images[0].pixels.count < 1) fail(E_FAIL, "The catalog's first image has no bands.");
    const BandCount first(images[0].pixels.count, images[0].colorRoles);
    const int32_t count = first.colors;
    std::erase_if(images, [&](const CatalogItem& image) {
        return !BandCount(image.pixels.count, image.colorRoles).isCompatibleWith(first);
    });
    // One image with color bands alone is enough to drop the alpha band everywhere. If the first
    // image has three colors and alpha, and another that remains has three bands, all are shown
    // with three.
    const bool isWithout =
        std::ranges::any_of(images, [&](const CatalogItem& image) { return image.pixels.count == count; });
    // The smaller size is taken so that a list never grows: scales may be empty, which stands for
    // true values, and must stay so.
    const auto cut = [&](auto& list) { list.resize(std::min(list.size(), static_cast<size_t>(count))); };
    for (CatalogItem& image : images)  // without the alpha band, transparent pixels are NoData
        if (isWithout) {
            image.pixels.count = count;
            cut(image.colorRoles);
            cut(image.scales);
        }
    // If the images scale their values differently, all are converted to true values, so that the same ground has the
    // same value everywhere.
    const auto isPlain = [](const CatalogItem& image) {
        return std::ranges::all_of(image.scales, &ValueScale::isPlain);
    };
    // Images without any scales count as plain. Comparing the lists alone would call an empty one
    // different from one of plain scales, and convert images that need no conversion.
    const bool sameScales =
        std::ranges::all_of(images, isPlain) ||  // also if older rows tell none
        std::ranges::all_of(images, [&](const CatalogItem& image) { return image.scales == images[0].scales; });
    for (CatalogItem& image : images)
        if (!sameScales) {
            // The conversion needs the scales, so they are cleared after it. The empty list then
            // tells that the pixels show true values.
            image.pixels.source = trueValues(image.pixels.source, image.scales);
            image.scales.clear();
        }
    return images;
}

std::vector<CatalogItem> ImageCatalog::rowsOfTable() const {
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
    check(table->get_OIDFieldName(id.out()));
    const bool isById = equalNoCase(order.field, id.str());
    // Stays -1 when no field is given or the rows are ordered by their id; the ids collected below
    // then serve as the values to sort by.
    int32_t ordering = -1;
    if (!order.field.empty() && !isById) {
        check(table->FindField(Bstr(order.field), &ordering));
        if (ordering < 0) fail(E_INVALIDARG, "The catalog has no field " + order.field + ".");
        fields += ", " + order.field;
    }
    Ref<ICursor> rows;
    // With an order field, the rows arrive by id, so the sorting starts from a sequence that
    // doesn't depend on how the table stores them.
    const std::string byId = order.field.empty() ? "" : "ORDER BY " + id.str();
    check(table->Search(newQueryFilter(whereClause, byId, fields).get(), rows.out()));
    std::vector<CatalogItem> images;
    std::vector<Variant> places;
    // At the end of the rows, NextRow returns a success code other than S_OK, which ends the loop;
    // failures are raised by check.
    for (Ref<IRow> row; check(rows->NextRow(row.out())) == S_OK;) {
        CatalogItem image = imageIn(row, field);
        if (!image.pixels.source) continue;
        if (const auto feature = row.query<IFeature>()) check(feature->get_Shape(image.footprint.out()));
        if (clips && !clipToFootprint(image)) continue;
        // Place i belongs to image i, so both lists grow only after the last test that can skip a
        // row. The id is the default and is overwritten if there is a field to order by.
        places.emplace_back(static_cast<double>(image.id));
        if (ordering >= 0) check(row->get_Value(ordering, places.back().out()));
        images.push_back(std::move(image));
    }
    std::vector<CatalogItem> inOrder;
    // Images are moved out of the list, so an index must not come up twice.
    for (const size_t place : order.sortedIndices(places)) inOrder.push_back(std::move(images[place]));
    return inOrder;
}

// Scales are left empty here, so these images are taken to show true values and images() doesn't
// convert them. An item without a raster is skipped.
std::vector<CatalogItem> ImageCatalog::itemsOfSource() const {
    int32_t count = 0;
    check(items->get_Count(&count));
    std::vector<CatalogItem> images;
    for (int32_t i = 0; i < count; ++i) {
        int32_t id = 0;
        CatalogItem image;
        check(items->get_ID(i, &id));
        const Ref<IRaster> raster = this->raster(id);
        if (!raster) continue;
        image.id = id;
        image.pixels = pixelsOf(raster.get());
        image.colorRoles = colorRolesOf(raster.get());
        check(items->GetFootprint(id, image.footprint.out()));
        images.push_back(std::move(image));
    }
    return images;
}

Ref<IRaster> ImageCatalog::raster(int64_t id) const {
    Ref<IRasterDataset> dataset;
    // Items are known by ids of 32 bits, while rows of a table may have longer ones. An id must
    // therefore come from the same kind of catalog that is asked here.
    if (items) check(items->GetItem(static_cast<int32_t>(id), dataset.out()));
    else check(table.query<IRasterCatalog>()->GetRasterDataset(id, dataset.out()));
    return rasterOf(dataset);
}

}  // namespace vexa
