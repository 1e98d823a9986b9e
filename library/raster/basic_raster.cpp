/*
 * Holds a list of bands and the settings that override what they say, and derives from both the
 * place and pixel type that the raster reports. Setters and changes to the list work on copies and
 * end in placeAnew, which computes everything before it stores anything. When bands move by
 * themselves, followBands notices it but keeps the grid that callers were told, until
 * takeOverNextPlace lets the new one in. The renewing_ lock guards these steps; they call each
 * other while holding it, so it must let the same thread in again.
 */
#include "raster/basic_raster.h"

#include "platform/com/activation.h"
#include "platform/function_rasters/function_arguments.h"
#include "platform/geometry/transformation_choice.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_store/raster_source.h"
#include "raster/band_place.h"
#include "raster/raster_band.h"

#include <cmath>

namespace vexa {

namespace {

// The list must not be empty, as the first band gives the type to start from; placeAnew and
// followBands check that before they call.
rstPixelType typeHoldingAll(const std::vector<Ref<IRasterBand>>& bands) {
    rstPixelType type = typeOf(bands[0].get());
    for (const auto& band : bands) type = typeHolding(type, typeOf(band.get()));
    return type;
}

}  // namespace

// ---- properties

HRESULT BasicRaster::get_Width(int32_t* width) {
    return evaluatedInNewPlace([&] { return give(width, place_.columns); });
}
HRESULT BasicRaster::get_Height(int32_t* height) {
    return evaluatedInNewPlace([&] { return give(height, place_.rows); });
}
HRESULT BasicRaster::put_Width(int32_t width) {
    return editSettings([&](RasterSettings& said) {
        // Raised while a copy is being edited, so the settings in force stay as they were.
        if (width < 1) fail(E_INVALIDARG, "The number of columns is below 1.");
        said.columns = width;
    });
}
HRESULT BasicRaster::put_Height(int32_t height) {
    return editSettings([&](RasterSettings& said) {
        if (height < 1) fail(E_INVALIDARG, "The number of rows is below 1.");
        said.rows = height;
    });
}
HRESULT BasicRaster::get_PixelType(rstPixelType* type) {
    return whenEvaluated([&] { return give(type, this->type()); });
}
HRESULT BasicRaster::put_PixelType(rstPixelType type) {
    return editSettings([&](RasterSettings& said) {
        if (!isPixelType(type)) fail(E_INVALIDARG, "There is no such pixel type.");
        said.type = type;
    });
}
HRESULT BasicRaster::get_IsInteger(VARIANT_BOOL* integer) {
    return whenEvaluated([&] { return give(integer, isInteger(type())); });
}
HRESULT BasicRaster::get_NoDataValue(VARIANT* noData) {
    return whenEvaluated(noData, [&] {
        // A value that was set wins, even an empty one, which switches NoData off. Only without a
        // setting are the bands asked, each for its first value.
        if (settings_.noData) {
            *noData = Variant(*settings_.noData).detach();
            return;
        }
        std::vector<std::optional<double>> values;
        for (const auto& band : bands_) {
            Variant one;
            check(band.query<IRasterProps>()->get_NoDataValue(one.out()));
            values.push_back(noDataOf(one, 0));
        }
        *noData = noDataOfAll(values).detach();
    });
}
HRESULT BasicRaster::put_NoDataValue(VARIANT noData) {
    // An empty variant is stored as a setting, too. It means that there is no NoData, whereas a
    // missing setting leaves the choice to the bands.
    return editSettings([&](RasterSettings& said) { said.noData = Variant(noData); });
}
HRESULT BasicRaster::MeanCellSize(IPnt** size) {
    return evaluatedInNewPlace(size, [&] {
        const GridGeometry all = grid();
        return give(size, newPnt(all.cellWidth, all.cellHeight));
    });
}
HRESULT BasicRaster::get_SpatialReference(ISpatialReference** reference) {
    if (!reference) return E_POINTER;
    return evaluatedInNewPlace([&] { return give(reference, newReference(place_.reference)); });
}
HRESULT BasicRaster::get_Extent(IEnvelope** extent) {
    return evaluatedInNewPlace(
        extent, [&] { return give(extent, newEnvelope(place_.extent, newReference(place_.reference).get())); });
}
HRESULT BasicRaster::get_NativeSpatialReference(ISpatialReference** reference) {
    if (!reference) return E_POINTER;
    return evaluatedInTurn([&] {
        // Asks the band that gives the raster its reference, not place_, which settings may have
        // changed. A negative number means there is no such band, and the reference is then
        // unknown.
        const int32_t band = referenceBandOf(bandTransforms_);
        return give(reference, newReference(band < 0 ? SpatialReference()
                                                     : placeOf(bands_[static_cast<size_t>(band)].get()).reference));
    });
}
HRESULT BasicRaster::get_NativeExtent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    return evaluatedInTurn([&] {
        const int32_t band = referenceBandOf(bandTransforms_);
        // Unlike the reference, an extent has no unknown value to give back, so this is an error.
        if (band < 0) fail(E_FAIL, "The raster has no bands, and so no extent.");
        const BandPlace place = placeOf(bands_[static_cast<size_t>(band)].get());
        return give(extent, newEnvelope(place.extent, newReference(place.reference).get()));
    });
}

// An extent without a reference of its own is meant in that of the raster.
RasterSettings::Area BasicRaster::areaOf(IEnvelope* extent) {
    Ref<ISpatialReference> reference;
    check(extent->get_SpatialReference(reference.out()));
    // An extent that names a known system keeps it, even if the raster has another one; the two
    // are brought together only when the place is worked out.
    if (const SpatialReference system = systemOf(reference.get()); system.isKnown()) return {boxOf(extent), system};
    const SpatialReference own = referenceNow();
    return {boxIn(extent, newReference(own).get()), own};
}
HRESULT BasicRaster::put_Extent(IEnvelope* extent) {
    return editSettings([&](RasterSettings& said) {
        if (!isArea(boxOf(extent))) fail(E_FAIL, "The extent has no width or no height.");
        said.extent = areaOf(extent);
    });
}

HRESULT BasicRaster::put_SpatialReference(ISpatialReference* reference) {
    bool isLost = false;
    const HRESULT result = editSettings([&](RasterSettings& said) {
        said.reference = systemOf(reference);
        // The edit runs before placeAnew replaces place_, so this still compares with the old
        // reference. Going from known to unknown succeeds, but with S_FALSE.
        isLost = place_.reference.isKnown() && !said.reference->isKnown();
    });
    return result == S_OK && isLost ? S_FALSE : result;  // the coordinates mean nothing any more
}

HRESULT BasicRaster::put_GeodataXform(IGeodataXform* xform) {
    // Null is stored as a setting as well, and differs from an unset transform, with which those
    // of the bands apply.
    return editSettings([&](RasterSettings& said) { said.xform = Ref(xform); });
}
HRESULT BasicRaster::get_GeodataXform(IGeodataXform** xform) {
    return evaluatedInTurn(xform, [&] {
        const int32_t band = referenceBandOf(bandTransforms_);
        // Without a band to go by, the raster's own reference stands on both sides.
        const BandTransforms own = band < 0 ? BandTransforms{{}, {}, place_.reference, place_.reference}
                                            : bandTransforms_[static_cast<size_t>(band)];
        return give(xform, transformInto(place_.reference, own, settings_.transformations.get()));
    });
}

// ---- settings

HRESULT BasicRaster::editSettings(const std::function<void(RasterSettings&)>& edit) {
    const HostCall all;  // one look at the files for all bands
    return evaluatedInTurn([&] {
        // The edit gets a copy, and settings_ changes only at the end of placeAnew. An edit that
        // fails halfway therefore leaves no trace.
        RasterSettings now = settings_;
        edit(now);
        placeAnew(bands_, std::move(now));
    });
}

// Works out transforms, parts, place and type for a new list of bands or new settings, then stores
// them together. bandsMoved says that the same bands now lie elsewhere, which comparing the
// pointers below can't show.
void BasicRaster::placeAnew(std::vector<Ref<IRasterBand>> bands, RasterSettings settings, bool bandsMoved) {
    const std::lock_guard turn(renewing_);
    Ref<IGeoTransformationOperationSet> transformations = presentTransformations(settings.transformations);
    // If neither bands nor transforms have changed, the parts found earlier are used again and the
    // bands needn't be asked. Changing only the number of columns takes this way.
    const bool isSame = !bandsMoved && bands == bands_ && settings.xform == settings_.xform &&
                        settings.transformations == settings_.transformations && transformations == transformations_;
    std::vector<BandTransforms> transforms = isSame ? bandTransforms_ : transformsOfBands(bands, settings);
    PlacedParts parts = isSame ? parts_ : partsOf(bands, transforms, transformations);
    // While the place has to stay (`update_` is false), settings apply to the place itself instead of the bands.
    PlacedParts kept{place_.reference, place_, {}, {}};
    // The old extent can stand in for the bands only if it has a size; else no extents are
    // offered. It is captured by value, since place_ is replaced further down.
    if (isArea(place_.extent))
        kept.extentsIn = [place = place_](const SpatialReference& reference) {
            return std::vector{areaIn({place.extent, place.reference}, reference)};
        };
    RasterPlace place = placeOf(update_ ? parts : kept, settings);
    // Without bands the last known type remains, as there is none to ask.
    const rstPixelType type = bands.empty() ? bandsType_ : typeHoldingAll(bands);

    // Nothing is stored before this point, so an error above leaves the raster unchanged. A
    // reference that was set belongs to no band; while updates are off, the former band stays.
    if (settings.reference) referenceBand_ = -1;
    else if (update_) referenceBand_ = referenceBandOf(transforms);
    if (update_) analysis_.reset();
    if (bands != bands_) bands_ = std::move(bands);
    settings_ = std::move(settings);
    bandTransforms_ = std::move(transforms);
    parts_ = std::move(parts);
    transformations_ = std::move(transformations);
    place_ = std::move(place);
    // The new place replaces one that was waiting. This is why followBands calls keepGridOf after
    // placeAnew and not before.
    nextPlace_.reset();
    bandsType_ = type;
    // Remembers that the bands were not taken into account, so that put_Update can make up for it.
    isStale_ = !update_;
    invalidate();
}

// Notices bands that have changed their place or pixel type since the last look.
void BasicRaster::followBands() {
    const std::lock_guard turn(renewing_);
    // The count is read before the bands are looked at: a move that happens meanwhile makes the
    // next count differ and isn't missed. An equal count spares asking every band.
    const uint64_t moves = RasterSource::moves();
    if (moves == movesSeen_) return;
    const auto isThere = [&](const Ref<IRasterBand>& band, const BandPlace& place) {
        return placeOf(band.get()) == place;
    };
    if (!std::ranges::equal(bands_, parts_.bands, isThere) ||
        (!bands_.empty() && typeHoldingAll(bands_) != bandsType_)) {
        // The place is copied first because placeAnew overwrites it.
        const RasterPlace told = place_;
        placeAnew(bands_, settings_, true);
        keepGridOf(told);
    }
    // Set last, so that after an error the next call looks again.
    movesSeen_ = moves;
}

void BasicRaster::keepGridOf(const RasterPlace& told) {
    // Swaps the two: callers go on seeing the told place, and the new one waits in nextPlace_. If
    // the told one had no area or nothing changed, there is nothing to hold back.
    if (isArea(told.extent) && !(place_ == told)) nextPlace_ = std::exchange(place_, told);
}

void BasicRaster::takeOverNextPlace() {
    // While the place is to be kept, a waiting one goes on waiting and the files aren't asked
    // either.
    if (keepsPlace_) return;
    try {
        for (const auto& band : bands_) {
            const Ref<RasterBand> own = implementation<RasterBand>(band.get());
            if (own) own->file()->follow();
        }
    } catch (const Failure&) {}  // reading the pixels raises the same error
    const std::lock_guard turn(renewing_);
    // Comes after the files have caught up, or their changes would be seen only at the next call.
    // What it finds goes into nextPlace_ and is taken over at once.
    followBands();
    // The exchange also empties nextPlace_, so one place isn't taken over twice.
    if (nextPlace_) place_ = *std::exchange(nextPlace_, {});
}

HRESULT BasicRaster::put_Update(VARIANT_BOOL update) {
    return whenEvaluated([&] {
        update_ = update == VARIANT_TRUE;
        // Changes made while updates were off applied to the old place only; now the bands are
        // taken into account. If there were none, the place stays untouched.
        if (update_ && isStale_) placeAnew(bands_, settings_);
    });
}

// Answers what grid other settings would give. The parts are worked out afresh and nothing is
// stored, so the raster stays as it is.
HRESULT BasicRaster::GetGrid(const RasterSettings& settings, GridGeometry* grid) {
    return whenEvaluated([&] {
        const PlacedParts parts =
            partsOf(bands_, transformsOfBands(bands_, settings), presentTransformations(settings.transformations));
        *grid = placeOf(parts, settings).grid();
    });
}

HRESULT BasicRaster::get_RasterDataset(IRasterDataset** dataset) {
    return whenEvaluated(dataset, [&] {
        std::vector<Ref<IRasterBand>> bands;
        {
            // The lock is held only for the copy; the bands are asked for their datasets without
            // it.
            const std::lock_guard turn(renewing_);
            bands = bands_;
        }
        Ref<IRasterDataset> firstDataset;
        for (const auto& band : bands) {
            Ref<IRasterDataset> own;
            check(band->get_RasterDataset(own.out()));
            if (!own) fail(E_FAIL, "A band has no dataset.");
            // Bands of different datasets have none in common: the call then succeeds without
            // giving one. A raster without bands fails instead.
            if (!firstDataset) firstDataset = own;
            else if (!sameObject(firstDataset.get(), own.get())) return S_OK;
        }
        // Bands know only the part of a catalog's image that holds them; callers want the whole image.
        return firstDataset ? give(dataset, firstDataset.query<IRasterDataset>()) : E_FAIL;
    });
}

HRESULT BasicRaster::get_IsPixelToMapTransSimple(VARIANT_BOOL* simple) {
    return whenEvaluated([&] {
        for (const auto& band : bands_) {
            const auto ops = band.query<IRasterGeometryOps>();
            // A band that can't answer counts as not simple, and the first band that isn't simple
            // settles it for the raster.
            if (!ops) return give(simple, false);
            check(ops->get_IsPixelToMapSimple(simple));
            if (simple && !*simple) break;
        }
        return S_OK;
    });
}

// ---- bands

HRESULT BasicRaster::Add(IRasterBand* band, int32_t index) {
    if (!band) return E_POINTER;
    return whenEvaluated([&] {
        // An index equal to the number of bands is allowed and appends: with 3 bands, 0 to 3 are
        // valid.
        if (index < 0 || index > static_cast<int32_t>(bands_.size()))
            fail(E_INVALIDARG, "There is no such place among the bands.");
        std::vector<Ref<IRasterBand>> bands = bands_;
        bands.insert(bands.begin() + index, Ref(band));
        placeAnew(std::move(bands), settings_);  // a band without a file has no place, and stays outside
    });
}
HRESULT BasicRaster::get_Count(int32_t* count) {
    if (!count) return E_POINTER;
    return whenEvaluated([&] { return give(count, static_cast<int32_t>(bands_.size())); });
}
HRESULT BasicRaster::Remove(int32_t index) {
    return whenEvaluated([&] {
        if (index < 0 || index >= static_cast<int32_t>(bands_.size())) fail(E_INVALIDARG, "There is no such band.");
        // The band is taken out of a copy, so if placing the rest fails, bands_ still has it.
        std::vector<Ref<IRasterBand>> bands = bands_;
        bands.erase(bands.begin() + index);
        placeAnew(std::move(bands), settings_);
    });
}
HRESULT BasicRaster::Clear() {
    return guarded([&] {
        // The type and NoData are dropped along with the place, so that bands added later decide
        // on them again.
        RasterSettings left = settings_.withoutPlace();
        left.type.reset();
        left.noData.reset();
        // Must come before placeAnew, which would otherwise keep the old place for the empty list.
        update_ = true;
        placeAnew({}, std::move(left));
    });
}
HRESULT BasicRaster::Item(int32_t index, IRasterBand** band) {
    return whenEvaluated(band, [&] {
        if (index < 0 || index >= static_cast<int32_t>(bands_.size())) fail(E_INVALIDARG, "There is no such band.");
        return give(band, bands_[static_cast<size_t>(index)]);
    });
}
HRESULT BasicRaster::AppendBands(IRasterBandCollection* bands) {
    if (!bands) return E_POINTER;
    return whenEvaluated([&] {
        // All bands are gathered first and placed once, instead of working out the place again for
        // each.
        std::vector<Ref<IRasterBand>> all = bands_;
        for (Ref<IRasterBand>& band : bandsIn(bands)) all.push_back(std::move(band));
        placeAnew(std::move(all), settings_);
    });
}

// ---- copying

namespace {

// Two missing transforms are the same, one missing is not. Objects that can't be compared through
// IClone, or whose comparison fails, count as different.
bool sameForm(IGeodataXform* a, IGeodataXform* b) {
    if (!a || !b || sameObject(a, b)) return !a == !b;
    VARIANT_BOOL same = VARIANT_FALSE;
    const auto one = queryAs<IClone>(a), other = queryAs<IClone>(b);
    return one && other && one->IsEqual(other.get(), &same) >= 0 && same;
}

}  // namespace

// Makes a raster of one band that looks like this one. The band goes in first because
// CopyProperties compares NoData and transforms with the bands already there; the rest then
// corrects what holds for one band only.
HRESULT BasicRaster::GetRaster(int32_t band, IRaster** raster) {
    return whenEvaluated(raster, [&] {
        if (band < 0 || band >= static_cast<int32_t>(bands_.size())) fail(E_INVALIDARG, "There is no such band.");
        const auto bandRaster = create<IRaster>(classes::GenericRaster);
        check(bandRaster.query<IRasterBandCollection>()->AppendBand(bands_[static_cast<size_t>(band)].get()));
        const auto properties = bandRaster.query<IRasterImpl>();
        check(properties->CopyProperties(this));
        RasterSettings settings;
        check(bandRaster.query<IRasterSettings>()->GetSettings(&settings));
        // The copied NoData may be a list for all bands, of which the new raster would take the
        // first value for its only band.
        settings.noData.reset();
        if (settings_.noData) {
            // Picks the value of this band: from 0, 255 and 9, band 1 gets 255. If it has none, an
            // empty value is set, so the band's own NoData doesn't come back.
            const std::optional<double> own = noDataOf(*settings_.noData, band);
            settings.noData = own ? Variant(*own) : Variant();
        }
        check(bandRaster.query<IRasterSettings>()->PutSettings(settings));
        const auto more = bandRaster.query<IRaster2>();
        check(more->putref_Colormap(settings_.colormap.get()));
        check(more->putref_AttributeTable(table_.get()));
        if (filter_) {
            Ref<IPixelFilter> own = filter_;
            // A filter for several bands gives the part for this one; other filters are shared as
            // they are.
            if (const auto byBand = filter_.query<IMultibandFilter>()) check(byBand->GetBandFilter(band, own.out()));
            check(bandRaster.query<IPixelOperation>()->putref_PixelFilter(own.get()));
        }
        return give(raster, bandRaster);
    });
}

// A transform that the bands have themselves isn't copied: a raster without one of its own can still be copied as a
// file.
void BasicRaster::takeXform(RasterSettings& settings, IRaster& source) const {
    const auto placed = queryAs<IRaster2>(&source);
    if (!placed || bands_.empty()) return;
    // With the setting gone, the next line shows which transform the first band has by itself.
    settings.xform.reset();
    const Ref<IGeodataXform> own = transformsOfBands(bands_, settings)[0].xform;
    // The setting is created even if the source gives null, which then says explicitly that there
    // is no transform.
    check(placed->get_GeodataXform(settings.xform.emplace().out()));
    // Compares the outcome for the first band with and without the setting. If both are alike, the
    // setting adds nothing and is dropped.
    if (sameForm(transformsOfBands(bands_, settings)[0].xform.get(), own.get())) settings.xform.reset();
}

HRESULT BasicRaster::CopyProperties(IRaster* source) {
    if (!source) return E_INVALIDARG;
    return editSettings([&](RasterSettings& settings) {
        const auto sourceProps = queryAs<IRasterProps>(source);
        if (!sourceProps) fail(E_INVALIDARG, "This raster doesn't tell what it is.");
        int32_t width = 0, height = 0;
        Ref<IEnvelope> extent;
        Ref<ISpatialReference> reference;
        check(sourceProps->get_Width(&width));
        check(sourceProps->get_Height(&height));
        check(sourceProps->get_PixelType(&settings.type.emplace()));
        check(sourceProps->get_Extent(extent.out()));
        check(sourceProps->get_SpatialReference(reference.out()));
        // Has to come before the extent, which is stored in this reference.
        settings.reference = systemOf(reference.get());
        // An extent without area, or counts of 0, would leave nothing to place, so the settings at
        // hand stay for those.
        if (const Box2 box = boxOf(extent.get()); isArea(box)) settings.extent = {box, *settings.reference};
        if (width > 0) settings.columns = width;
        if (height > 0) settings.rows = height;
        RasterSettings sourceSettings;
        if (const auto ours = queryAs<IRasterSettings>(source)) check(ours->GetSettings(&sourceSettings));
        check(source->get_ResampleMethod(&settings.method.emplace()));
        // A method set explicitly in the source's settings goes before the one its getter reports.
        if (sourceSettings.method) settings.method = sourceSettings.method;
        if (const auto more = queryAs<IRaster2>(source))
            check(more->get_GeoTransformations(settings.transformations.out()));
        if (const auto control = queryAs<IRasterResamplingControl>(source))
            check(control->get_ResamplingHint(&settings.hint));
        // Follows the transformations, as the transforms of the bands are worked out with these
        // settings.
        takeXform(settings, *source);

        // Copies the NoData value only if the bands have another one. If the source has none, its bands decide here,
        // too, unless NoData was explicitly switched off there.
        Variant sourceNoData;
        check(sourceProps->get_NoDataValue(sourceNoData.out()));
        settings.noData.reset();
        // Leaves NoData unset, so the bands decide. An empty value that was set in the source gets
        // past this line.
        if (sourceNoData.empty() && !sourceSettings.noData) return;
        for (int32_t i = 0; i < static_cast<int32_t>(bands_.size()); ++i) {
            Variant own;
            check(bands_[static_cast<size_t>(i)].query<IRasterProps>()->get_NoDataValue(own.out()));
            // Band i is compared with the source's value for band i, and one difference is enough
            // to take over the whole value. If the source has 0, bands with 0 and 255 get the
            // setting; bands that all have 0 don't.
            if (!sameNoData(noDataOf(own, 0), noDataOf(sourceNoData, i))) settings.noData = sourceNoData;
        }
    });
}

HRESULT BasicRaster::get_Colormap(IRasterColormap** colormap) {
    if (!colormap) return E_POINTER;
    give(colormap, settings_.colormap);
    // A colormap of the raster's own goes first; else only a sole band can give one. With several
    // bands the call succeeds and gives null.
    return settings_.colormap || bands_.size() != 1 ? S_OK : guarded([&] { check(bands_[0]->get_Colormap(colormap)); });
}

HRESULT BasicRaster::get_AttributeTable(ITable** table) {
    if (!table) return E_POINTER;
    give(table, table_);
    // Follows the same rule as the colormap: the raster's own table, else that of a sole band,
    // else null with success.
    if (table_ || bands_.size() != 1) return S_OK;
    return guarded([&] {
        VARIANT_BOOL has = VARIANT_FALSE;
        check(bands_[0]->HasTable(&has));
        if (has) check(bands_[0]->get_AttributeTable(table));
    });
}

// Turns this raster into a copy of another one. The bands must be in before the settings, as
// takeXform and CopyProperties compare with them.
void BasicRaster::takeFrom(IUnknown& source) {
    const auto bands = queryAs<IRasterBandCollection>(&source);
    const auto raster = queryAs<IRaster>(&source);
    if (!bands || !raster) fail(E_INVALIDARG, "Only another raster can be copied.");
    // Drops the old place first, so that the new bands alone decide where the raster lies.
    check(Clear());
    check(AppendBands(bands.get()));
    // Settings that the other raster takes from its bands are left to the bands here, too.
    if (const auto same = queryAs<IRasterSettings>(&source)) {
        RasterSettings said;
        check(same->GetSettings(&said));
        // An explicit transform comes with the settings. Otherwise the source's is looked at, and
        // kept only if it differs from that of the bands.
        if (!said.xform) takeXform(said, *raster);
        check(PutSettings(said));
    } else {
        check(CopyProperties(raster.get()));
    }
    if (const auto raster2 = raster.query<IRaster2>()) {
        Ref<IRasterColormap> bandColormap, sourceColormap;
        // Emptied so that get_Colormap on the next line answers with the band's colormap and not
        // with one left from before.
        settings_.colormap = nullptr;
        check(get_Colormap(bandColormap.out()));
        check(raster2->get_Colormap(sourceColormap.out()));
        VARIANT_BOOL same = VARIANT_FALSE;
        if (bandColormap && sourceColormap)
            check(bandColormap.query<IRasterColormapImpl>()->IsEqual(sourceColormap.get(), &same));
        // If either colormap is missing, same stays false and the source's answer is taken, even
        // null.
        if (!same)
            settings_.colormap =
                sourceColormap;  // else the band's colormap applies, which filters may turn into other values
        check(raster2->get_AttributeTable(table_.out()));
    }
    // The filter is taken over as the same object, not as a copy. A source without IPixelOperation
    // leaves filter_ as it is.
    if (const auto filtered = queryAs<IPixelOperation>(&source)) check(filtered->get_PixelFilter(filter_.out()));
}

}  // namespace vexa
