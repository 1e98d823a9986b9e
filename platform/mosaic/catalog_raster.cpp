/*
 * Shows the images of a catalog as one raster, and lists those that it leaves out or shows
 * differently. Both tasks start with a Survey, which goes through the shown rows once and gathers
 * band counts, palettes, descriptions and cell sizes. newCatalogSource sets up a mosaic raster by
 * these findings, then wraps its pixels in a ColoredWhole, which adds the colours, band roles and
 * descriptions. The topmost image in the order of the definition sets the measure: BandCount
 * compares the others with it, both for the raster and for the list.
 */
#include "platform/mosaic/catalog_raster.h"

#include <vexa/color_correction.h>
#include <vexa/colormap.h>
#include <vexa/function_raster.h>
#include <vexa/mosaic_raster.h>
#include <vexa/raster_dataset.h>
#include <vexa/xform.h>

#include "platform/com/activation.h"
#include "platform/function_rasters/palette_colors.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/common_colors.h"
#include "platform/mosaic/common_descriptions.h"
#include "platform/mosaic/far_images.h"
#include "platform/mosaic/image_order.h"
#include "platform/mosaic/item_dataset.h"
#include "platform/mosaic/mosaic_definition.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/filled_windows.h"
#include "platform/raster_store/gdal.h"
#include "platform/tables/connection.h"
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

// The clip is a function raster around the given one: nothing is cut here, the function works when
// pixels are read.
Ref<IRaster> clipped(const Ref<IRaster>& raster, const Ref<IGeometry>& area) {
    const auto arguments = create<IClipFunctionArguments>(classes::ClipFunctionArguments);
    check(arguments->putref_Raster(raster.get()));
    check(arguments->putref_ClippingGeometry(area.get()));
    const auto function = create<IRasterFunction>(classes::ClipFunction);
    const auto dataset = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
    check(dataset->Init(function.get(), arguments.get()));
    return fullRasterOf(dataset.query<IRasterDataset2>());
}

ImageOrder orderOf(const MosaicStore& store, const TableSchema& schema) {
    // Without these entries in the definition, the field is empty and the order ascending.
    ImageOrder order{store.value(definition::orderField).value_or(""),
                     definition::number(store, definition::ascending, 1) != 0, std::nullopt};
    const auto base = store.value(definition::orderBaseValue);
    // An empty text counts as no base value, and isn't parsed.
    if (base && !base->empty()) order.base = parseNumber(*base);
    // If another program has dropped the field that the definition names, the images keep the order of their rows.
    if (schema.find(order.field) < 0 && !equalNoCase(order.field, schema.idName)) order.field.clear();
    return order;
}

// The record with the bands, colours and descriptions that the image has in the mosaic, after its functions.
ItemRecord asShown(ItemRecord item, const std::string& catalog) {
    // A record that shows its image unchanged is used as stored, without opening anything. The
    // others are opened, since functions can change the number of bands and what they mean.
    if (item.showsImageItself()) return item;
    item.findFrom(catalog);
    try {
        const SourceBands imageBands = pixelsOf(newItemDataset(item, {}).get());
        // Bands that remain keep the rest of their stored entry; the loop below replaces their
        // role and palette flag. If functions turn three bands into one, the first entry stays.
        item.raster.bands.resize(static_cast<size_t>(imageBands.count));
        // Colours are read for a single band alone. With several bands they are emptied, which
        // also sets hasColors to false below.
        item.colors = imageBands.count == 1 ? colorsOf(*imageBands.source, 1) : Colors();
        item.descriptions = descriptionsOf(*imageBands.source);
        for (int32_t band = 1; band <= imageBands.count; ++band) {
            BandInfo& told = item.raster.bands[static_cast<size_t>(band - 1)];
            told.colorRole = colorRoleOf(*imageBands.source, band);
            told.hasColors = !item.colors.empty();
        }
    } catch (const Failure& failure) {  // reading the image will report the failure
        // After other failures the record goes on with what it had by then, so that one unreadable
        // image doesn't end the whole survey.
        if (failure.code() == E_OUTOFMEMORY) throw;
    }
    return item;
}

// A summary of all images of a catalog, read from its rows alone.
struct Survey {
    // Goes through the rows in the order of their ids. The lists ids, sizes and places get their
    // entries together, so one index means the same image in all three; the topmost image is found
    // by that afterwards.
    Survey(const Table& catalog, const ImageOrder& order) {
        const TableSchema& schema = catalog.schema();
        const std::string home = catalog.database().path();
        const auto raster = static_cast<size_t>(schema.findRaster());
        const int cellSizeField = schema.find("LowPS"), ordering = schema.find(order.field);
        std::string fields = "Raster, LowPS";
        if (ordering >= 0) fields += ", " + order.field;
        std::vector<Variant> places;
        std::vector<int64_t> ids;
        std::vector<double> sizes;
        Cursor rows = catalog.search({.fields = fields, .where = shownImages, .orderBy = schema.idName});
        for (Row row; rows.readNext(row);) {
            const auto* bytes = std::get_if<Blob>(&row.values.at(raster));
            // Skipped before anything is added, so that the lists keep the same length and the
            // count covers images alone.
            if (!bytes) continue;
            const ItemRecord item = asShown(ItemRecord::unpack(*bytes), home);
            // Taken from the band, not from the colours: a row may say that there is a palette
            // without holding it. Such a row makes colorsAreTold false, and the codes are then not
            // kept.
            const bool hasPalette = item.raster.bands.size() == 1 && item.raster.bands[0].hasColors;
            if (hasPalette) {
                colorsAreTold = colorsAreTold && !item.colors.empty();
                colors.add(item.colors);
            }
            std::vector<int32_t> roles;
            for (const BandInfo& band : item.raster.bands) roles.push_back(band.colorRole);
            const BandCount bands(static_cast<int32_t>(roles.size()), roles);
            kinds.push_back({bands, hasPalette, item.raster.path});
            // Grouped by band count, because the topmost image, and so the groups that match it,
            // is known only after the last row.
            commonDescriptions[bands].add(item.descriptions);
            // A size of 0 means unknown. It stays in the list to keep the indices in step, but
            // doesn't count as the finest.
            const double size = cellSizeField < 0 ? 0 : numberOf(row.values.at(static_cast<size_t>(cellSizeField)));
            if (size > 0) finestCellSize = finestCellSize > 0 ? std::min(finestCellSize, size) : size;
            sizes.push_back(size);
            ids.push_back(row.id);
            // Images are sorted by the ordering field if the table has it, otherwise by row id.
            places.push_back(ordering >= 0 ? variantOf(row.values[static_cast<size_t>(ordering)],
                                                       schema.fields[static_cast<size_t>(ordering)].type)
                                           : Variant(static_cast<double>(row.id)));
        }
        count = ids.size();
        if (count == 0) return;
        // Needs at least one image, hence the return above when there is none.
        const size_t top = order.sortedIndices(places).front();
        firstCellSize = sizes[top];
        // The loop kept no records, so the topmost one is read again by its id, and gets the same
        // treatment by asShown.
        const auto record = std::get<Blob>(catalog.get(ids[top]).value().values.at(raster));
        for (const BandInfo& band : asShown(ItemRecord::unpack(record), home).raster.bands)
            colorRoles.push_back(band.colorRole);
    }
    BandCount bandsOfFirst() const { return {static_cast<int32_t>(colorRoles.size()), colorRoles}; }
    // If the last band is opacity in some images and a colour in others, the mosaic shows it as a colour.
    std::vector<int32_t> rolesOfAll() const {
        // The last element exists where it is replaced: band counts that differ in opacity have
        // the same total, and BandCount sets opacity apart only if there is more than one band.
        std::vector<int32_t> roles = colorRoles;
        if (std::ranges::any_of(kinds, [&](const Kind& one) { return one.bands.differsInOpacityFrom(bandsOfFirst()); }))
            roles.back() = 0;
        return roles;
    }
    // Merges the groups that can be shown beside the topmost image, and leaves out the rest, whose
    // names and classes would otherwise disturb the result. With three-band images and four-band
    // images with alpha, three descriptions remain.
    std::vector<Description> descriptions(bool keepsCodes) const {
        CommonDescriptions ofShown;
        for (const auto& [bands, ofThese] : commonDescriptions)
            if (bands.isCompatibleWith(bandsOfFirst())) ofShown.add(ofThese);
        return ofShown.descriptions(keepsCodes);
    }
    size_t count = 0;
    double firstCellSize = 0, finestCellSize = 0;  // cell sizes of the topmost image and of the finest
    bool colorsAreTold = true;                     // rows of older catalogs have no colours
    CommonColors colors;                           // of the images with a palette
    std::vector<int32_t> colorRoles;               // of the topmost image's bands
    std::map<BandCount, CommonDescriptions> commonDescriptions;
    struct Kind {
        BandCount bands;
        bool hasPalette;
        std::string image;
    };
    std::vector<Kind> kinds;
};

// Passes shape, revision and pixels on from the mosaic unchanged, and answers for colours, roles
// and descriptions with what newCatalogSource has found. These stay fixed for the life of the
// object, so a changed catalog needs a new one.
class ColoredWhole final : public ColoredSource, public PartlyFilled {
public:
    ColoredWhole(std::shared_ptr<const PixelSource> pixels, Colors colors, std::vector<int32_t> roles,
                 std::vector<Description> descriptions)
        : pixels_(std::move(pixels)),
          colors_(std::move(colors)),
          roles_(std::move(roles)),
          descriptions_(std::move(descriptions)) {}
    std::shared_ptr<const SourceShape> shape() const override { return pixels_->shape(); }
    uint64_t revision() const override { return pixels_->revision(); }
    bool isSerial() const override { return pixels_->isSerial(); }
    bool isCostly() const override { return pixels_->isCostly(); }
    bool keepsFractions() const override { return pixels_->keepsFractions(); }
    std::optional<std::vector<CellWindow>> filledWindows() const override { return filledWindowsOf(*pixels_); }
    // The same palette is given for whichever band is asked.
    Colors colors(int32_t) const override { return colors_; }
    // Bands count from 1, the list from 0. A band outside of it raises an exception.
    int32_t colorRole(int32_t band) const override { return roles_.at(static_cast<size_t>(band) - 1); }
    std::vector<Description> descriptions() const override { return descriptions_; }

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        pixels_->read(firstBand, area, planes, resampling);
    }
    const std::shared_ptr<const PixelSource> pixels_;
    const Colors colors_;
    const std::vector<int32_t> roles_;
    const std::vector<Description> descriptions_;
};

// The filter is set even if no image has been corrected yet: corrections may be made while the mosaic is shown.
void correctColors(const Ref<IRaster>& mosaic, const MosaicStore& store) {
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    const auto filter = create<IColorCorrectionFilter>(classes::ColorCorrectionFilter);
    check(correction->putref_Catalog(nullptr, newTable(store.catalog()).get()));
    check(filter->putref_ColorCorrection(correction.get()));
    check(mosaic.query<IPixelOperation>()->putref_PixelFilter(filter.query<IPixelFilter>().get()));
}

}  // namespace

// Four bands with alpha as the last give total 4 and colors 3; without alpha, both are 4. Roles
// count only if there is one for each band, and a single band counts as a colour even if it is
// marked as alpha.
BandCount::BandCount(int32_t bands, std::span<const int32_t> colorRoles) : total(bands), colors(bands) {
    const bool isTold = bands > 1 && colorRoles.size() == static_cast<size_t>(bands);
    if (isTold && colorRoles.back() == GCI_AlphaBand) --colors;
}

// Uses the survey and order that newCatalogSource uses too, so the sentences fit what is shown. A
// catalog without images gives an empty list.
std::vector<MosaicStore::Refused> imagesOfOtherKinds(const MosaicStore& store) {
    const Table catalog = store.catalog();
    const Survey images(catalog, orderOf(store, catalog.schema()));
    const auto count = [](int32_t bands) { return std::to_string(bands) + (bands == 1 ? " band" : " bands"); };
    std::vector<MosaicStore::Refused> otherImages;
    const BandCount firstBands = images.bandsOfFirst();
    // Images without a palette are worth a sentence only if a palette is shown at all, so palettes
    // of images that are left out don't count.
    const bool showsPalette = std::ranges::any_of(
        images.kinds, [&](const auto& one) { return one.hasPalette && one.bands.isCompatibleWith(firstBands); });
    // Whether the last band of the first image is shown. If that image has 4 bands with alpha and
    // another has 3, the two match by their three colours, and a fourth band that is sometimes
    // infrared needs no sentence. Without a three-band image, it does.
    const bool showsLast =
        firstBands.colors == firstBands.total ||
        std::ranges::none_of(images.kinds, [&](const auto& one) { return one.bands.total == firstBands.colors; });
    // An image gets one sentence at most, from the first case that applies. If the first image has
    // 4 bands with alpha, another with 4 colours falls under the first case, one with 3 colours
    // matches, and one with a single band falls under the last.
    for (const auto& [bands, hasPalette, image] : images.kinds)
        if (bands.differsInOpacityFrom(firstBands) && showsLast)
            otherImages.push_back(
                {image, std::string("has ") + (bands.colors < bands.total ? "opacity" : "a colour") +
                            " as its last band, and the first image has " +
                            (bands.colors < bands.total ? "a colour" : "opacity") +
                            " there: the mosaic shows both as a colour. A catalog of its own keeps it."});
        else if (bands.isCompatibleWith(firstBands) && showsPalette && !hasPalette)
            otherImages.push_back(
                {image, "has no colours of its own: its values are shown in those that they stand for in others."});
        else if (!bands.isCompatibleWith(firstBands))
            otherImages.push_back(
                {image, "has " + count(bands.colors) + ", and the mosaic shows images with " +
                            std::to_string(firstBands.colors) +
                            ". It stays in the catalog, but isn't shown; a catalog of its own shows it."});
    return otherImages;
}

// The survey has to come first, since the colour mode, cell size and descriptions depend on it.
// Rules, colour mode, reference, cell size, operator and filter are then set before pixelsOf opens
// the result.
std::shared_ptr<const PixelSource> newCatalogSource(const MosaicStore& store) {
    const Table catalog = store.catalog();
    const Ref<ISpatialReference> reference = newReference(catalog.schema().reference);
    const bool clips = definition::number(store, definition::clipToFootprint) != 0;
    const ImageOrder order = orderOf(store, catalog.schema());

    const auto mosaicRaster = create<IRaster>(classes::MosaicRaster);
    const auto mosaic = mosaicRaster.query<IMosaicRaster>();
    Survey images(catalog, order);
    if (images.count == 0) fail(E_FAIL, "The mosaic dataset " + store.name() + " has no image to show.");
    check(mosaic->putref_Catalog(newTable(catalog).get()));
    // The same condition as in the survey, so that its findings describe the rows that the mosaic
    // draws.
    check(mosaic->put_WhereClause(Bstr(shownImages)));
    check(mosaicRaster.query<ICatalogRules>()->PutCatalogRules(order, clips));
    // Also true if no image has a palette. One image with code 5 in red and another with code 5 in
    // blue make it false.
    const bool keepsCodes = images.colorsAreTold && images.colors.agree();
    if (!keepsCodes) check(mosaic->put_ColormapMode(3));  // each image keeps its own colours, under new codes
    // A catalog with an unknown reference leaves the property of the mosaic untouched.
    if (catalog.schema().reference.isKnown())
        check(mosaicRaster.query<IRasterProps>()->put_SpatialReference(reference.get()));
    // The cells have the size of the first image's cells, unless another image is clearly finer. Differences below 10 %
    // come from the references alone, and resampling for them would only blur. DeriveCellSize answers E_FAIL where the
    // finest cells would be too many, as over the whole earth.
    if (images.finestCellSize < images.firstCellSize * 0.9)
        if (const HRESULT finer = mosaicRaster.query<IMosaicRaster2>()->DeriveCellSize(1); finer != E_FAIL)
            check(finer);
    check(mosaic->put_MosaicOperatorType(
        static_cast<rstMosaicOperatorType>(definition::number(store, definition::mosaicOperator, 1))));
    // The filter belongs to the mosaic itself, so it is set before the clip wraps that.
    if (definition::number(store, definition::applyColorCorrection) != 0) correctColors(mosaicRaster, store);
    const bool isCut = definition::number(store, definition::clipToBoundary) != 0;
    std::shared_ptr<const PixelSource> pixels;
    try {
        // The boundary is read in the catalog's reference, the one that the mosaic was given
        // above.
        const Ref<IRaster> shown =
            isCut ? clipped(mosaicRaster, newGeometry(store.boundary(), reference.get())) : mosaicRaster;
        pixels = pixelsOf(shown.get()).source;
    } catch (const Failure& failure) {
        // Looked for only after a failure, so that a mosaic that opens doesn't pay for the search.
        // Without far images the original failure goes on; otherwise its code is kept, and the
        // text names the first of them.
        const std::vector<int64_t> farRows = findFarImages(store);
        if (farRows.empty()) throw;
        fail(failure.code(), failure.text() + " " + store.item(farRows.front()).raster.path +
                                 " reaches far from the other images of the mosaic dataset: to go on without it, move "
                                 "the file elsewhere, and run `vexa mosaic CATALOG.qmd --prune`.");
    }
    // Another program may have changed rows since they were surveyed, and the scale has to be that of the pixels.
    std::vector<ValueScale> scales;
    check(mosaicRaster.query<ICatalogRules>()->GetScales(scales));
    // Where codes were replaced, the palette has to come from the mosaic, which gave the new ones.
    // The descriptions then lose their class names and tables, which go by the old codes.
    return std::make_shared<ColoredWhole>(pixels, keepsCodes ? images.colors.colors() : colorsOf(mosaicRaster),
                                          images.rolesOfAll(), withScales(images.descriptions(keepsCodes), scales));
}

}  // namespace vexa
