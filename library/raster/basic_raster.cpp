#include "raster/basic_raster.h"

#include "platform/com/activation.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/nodata.h"
#include "raster/band_place.h"

#include <cmath>

namespace vexa {

// ---- properties

HRESULT BasicRaster::get_Width(int32_t* width) {
    return evaluated([&] { return give(width, width_); });
}
HRESULT BasicRaster::get_Height(int32_t* height) {
    return evaluated([&] { return give(height, height_); });
}
HRESULT BasicRaster::put_Width(int32_t width) {
    return evaluated([&] {
        if (width < 1) fail(E_INVALIDARG, "A raster has at least one column.");
        width_ = width, sizeSet_ = true;
        invalidate();
    });
}
HRESULT BasicRaster::put_Height(int32_t height) {
    return evaluated([&] {
        if (height < 1) fail(E_INVALIDARG, "A raster has at least one row.");
        height_ = height, sizeSet_ = true;
        invalidate();
    });
}
HRESULT BasicRaster::get_PixelType(rstPixelType* type) {
    return evaluated([&] { return give(type, type_); });
}
HRESULT BasicRaster::put_PixelType(rstPixelType type) {
    return evaluated([&] {
        if (!isPixelType(type)) fail(E_INVALIDARG, "There is no such pixel type.");
        type_ = type;
        invalidate();
    });
}
HRESULT BasicRaster::get_IsInteger(VARIANT_BOOL* integer) {
    return evaluated([&] { return give(integer, isInteger(type_)); });
}
HRESULT BasicRaster::get_NoDataValue(VARIANT* noData) {
    if (!noData) return E_POINTER;
    return evaluated([&] {
        *noData = {};
        if (!noData_.empty()) {
            *noData = Variant(noData_).detach();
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
    return evaluated([&] {
        noData_ = Variant(noData);
        invalidate();
    });
}
HRESULT BasicRaster::MeanCellSize(IPnt** size) {
    if (!size) return E_POINTER;
    *size = nullptr;
    return evaluated([&] {
        const GridGeometry all = grid();
        return give(size, newPnt(all.cellWidth, all.cellHeight));
    });
}
HRESULT BasicRaster::get_SpatialReference(ISpatialReference** reference) {
    if (!reference) return E_POINTER;
    return evaluated([&] { return give(reference, newReference(reference_)); });
}
HRESULT BasicRaster::get_Extent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    *extent = nullptr;
    return evaluated([&] { return give(extent, newEnvelope(extent_, newReference(reference_).get())); });
}
HRESULT BasicRaster::get_NativeSpatialReference(ISpatialReference** reference) {
    if (!reference) return E_POINTER;
    return evaluated([&] {
        const int32_t band = referenceBand();
        return give(reference, newReference(band < 0 ? SpatialReference()
                                                     : placeOf(bands_[static_cast<size_t>(band)].get()).reference));
    });
}
HRESULT BasicRaster::get_NativeExtent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    return evaluated([&] {
        const int32_t band = referenceBand();
        if (band < 0) fail(E_FAIL, "A raster without bands has no extent.");
        const BandPlace place = placeOf(bands_[static_cast<size_t>(band)].get());
        return give(extent, newEnvelope(place.extent, newReference(place.reference).get()));
    });
}

HRESULT BasicRaster::put_Extent(IEnvelope* extent) {
    const Box2 box = boxOf(extent);
    if (!(box.width() > 0 && box.height() > 0)) return E_FAIL;
    return evaluated([&] {
        extentSet_ = true;
        setExtent(boxIn(extent, newReference(reference_).get()));
    });
}

HRESULT BasicRaster::put_SpatialReference(ISpatialReference* reference) {
    return evaluated([&] {
        referenceSet_ = true, referenceBand_ = -1;
        const SpatialReference system = systemOf(reference), previous = reference_;
        if (system.isKnown() == previous.isKnown() && system.sameAs(previous)) return S_OK;
        setReference(system);
        updateExtent(previous);
        updateAnalysis(previous);
        if (!system.isKnown() && previous.isKnown()) return S_FALSE;  // the coordinates mean nothing any more
        return S_OK;
    });
}

HRESULT BasicRaster::put_GeodataXform(IGeodataXform* xform) {
    return evaluated([&] {
        takeXform(xform);
        invalidate();
        updateDefaults();
    });
}
void BasicRaster::takeXform(IGeodataXform* xform) {
    VARIANT_BOOL identity = VARIANT_TRUE;
    if (xform) check(xform->get_IsIdentity(&identity));
    xform_ = identity ? nullptr : Ref(xform);
    xformSet_ = true;
}

HRESULT BasicRaster::get_RasterDataset(IRasterDataset** dataset) {
    if (!dataset) return E_POINTER;
    *dataset = nullptr;
    return evaluated([&] {
        Ref<IRasterDataset> first;
        for (const auto& band : bands_) {
            Ref<IRasterDataset> own;
            check(band->get_RasterDataset(own.out()));
            if (!own) fail(E_FAIL, "A band has no dataset.");
            if (!first) first = own;
            else if (!sameObject(first.get(), own.get())) return S_OK;
        }
        return first ? give(dataset, first) : E_FAIL;
    });
}

HRESULT BasicRaster::get_IsPixelToMapTransSimple(VARIANT_BOOL* simple) {
    return evaluated([&] {
        for (const auto& band : bands_) {
            const auto ops = band.query<IRasterGeometryOps>();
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
    return evaluated([&] {
        if (index < 0 || index > static_cast<int32_t>(bands_.size()))
            fail(E_INVALIDARG, "There is no such place among the bands.");
        const rstPixelType type = typeOf(band);  // a band without a file has none, and stays outside
        bands_.insert(bands_.begin() + index, Ref(band));
        type_ = bands_.size() == 1 ? type : typeHolding(type_, type);
        bandsChanged();
    });
}
HRESULT BasicRaster::get_Count(int32_t* count) {
    if (!count) return E_POINTER;
    return evaluated([&] { return give(count, static_cast<int32_t>(bands_.size())); });
}
HRESULT BasicRaster::Remove(int32_t index) {
    return evaluated([&] {
        if (index < 0 || index >= static_cast<int32_t>(bands_.size())) fail(E_INVALIDARG, "There is no such band.");
        bands_.erase(bands_.begin() + index);
        bandsChanged();
    });
}
HRESULT BasicRaster::Clear() {
    bands_.clear();
    extent_ = analysisExtent_ = {};
    reference_ = {};
    xform_ = nullptr, xformSet_ = false;
    bandXforms_.clear();
    referenceBand_ = -1;
    width_ = height_ = 0;
    analysisWidth_ = analysisHeight_ = 0;
    sizeSet_ = referenceSet_ = extentSet_ = analysisExtentSet_ = analysisWidthSet_ = analysisHeightSet_ = false;
    noData_ = {};
    update_ = true;
    invalidate();
    return S_OK;
}
HRESULT BasicRaster::Item(int32_t index, IRasterBand** band) {
    if (!band) return E_POINTER;
    *band = nullptr;
    return evaluated([&] {
        if (index < 0 || index >= static_cast<int32_t>(bands_.size())) fail(E_INVALIDARG, "There is no such band.");
        return give(band, bands_[static_cast<size_t>(index)]);
    });
}
HRESULT BasicRaster::AppendBands(IRasterBandCollection* bands) {
    if (!bands) return E_POINTER;
    return evaluated([&] {
        int32_t count = 0;
        check(bands->get_Count(&count));
        const bool update = std::exchange(update_, false);
        const HRESULT added = vexa::guarded([&] {
            for (int32_t i = 0; i < count; ++i) {
                Ref<IRasterBand> band;
                check(bands->Item(i, band.out()));
                check(AppendBand(band.get()));
            }
        });
        update_ = update;
        if (added != S_OK) return added;
        bandsChanged();
        return S_OK;
    });
}

// ---- copying

namespace {

bool sameForm(IGeodataXform* a, IGeodataXform* b) {
    if (!a || !b || sameObject(a, b)) return !a == !b;
    VARIANT_BOOL same = VARIANT_FALSE;
    const auto one = queryAs<IClone>(a), other = queryAs<IClone>(b);
    return one && other && one->IsEqual(other.get(), &same) >= 0 && same;
}

}  // namespace

HRESULT BasicRaster::GetRaster(int32_t band, IRaster** raster) {
    if (!raster) return E_POINTER;
    *raster = nullptr;
    return evaluated([&] {
        if (band < 0 || band >= static_cast<int32_t>(bands_.size())) fail(E_INVALIDARG, "There is no such band.");
        const auto one = create<IRaster>(classes::GenericRaster);
        check(one.query<IRasterBandCollection>()->AppendBand(bands_[static_cast<size_t>(band)].get()));
        const auto properties = one.query<IRasterImpl>();
        check(properties->CopyProperties(this));
        const std::optional<double> noData = noDataOf(noData_, band);
        check(properties->put_NoDataValue(noData ? Variant(*noData) : Variant()));
        const auto more = one.query<IRaster2>();
        check(more->putref_Colormap(colormap_.get()));
        check(more->putref_AttributeTable(table_.get()));
        if (filter_) {
            Ref<IPixelFilter> own = filter_;
            if (const auto byBand = filter_.query<IMultibandFilter>()) check(byBand->GetBandFilter(band, own.out()));
            check(one.query<IPixelOperation>()->putref_PixelFilter(own.get()));
        }
        return give(raster, one);
    });
}

HRESULT BasicRaster::CopyProperties(IRaster* source) {
    if (!source) return E_INVALIDARG;
    return evaluated([&] {
        const auto from = queryAs<IRasterProps>(source);
        if (!from) fail(E_INVALIDARG, "This raster doesn't tell what it is.");
        int32_t width = 0, height = 0;
        rstPixelType type = PT_U8;
        Ref<IEnvelope> extent;
        Ref<ISpatialReference> reference;
        check(from->get_Width(&width));
        check(from->get_Height(&height));
        check(from->get_PixelType(&type));
        check(from->get_Extent(extent.out()));
        check(from->get_SpatialReference(reference.out()));
        const SpatialReference system = systemOf(reference.get()), previous = reference_;
        if (!system.sameAs(reference_) || system.isKnown() != reference_.isKnown())
            referenceSet_ = true, referenceBand_ = -1, setReference(system);
        width_ = width, height_ = height, sizeSet_ = width > 0 && height > 0;
        type_ = type;
        extent_ = boxOf(extent.get()), extentSet_ = isArea(extent_);
        check(source->get_ResampleMethod(&method_));
        if (const auto more = queryAs<IRaster2>(source)) {
            Ref<IGeodataXform> xform;
            check(more->get_GeodataXform(xform.out()));
            if (!sameForm(xform.get(), xformOf(0).get())) takeXform(xform.get());
            check(more->get_GeoTransformations(geoTransformations_.out()));
        }
        if (const auto hint = queryAs<IRasterResamplingControl>(source)) check(hint->get_ResamplingHint(&hint_));
        takeNoData(*from);
        updateAnalysis(previous);
        invalidate();
    });
}

// Left to the bands where they say the same: such a raster can still be copied as a file.
void BasicRaster::takeNoData(IRasterProps& source) {
    Variant own, theirs;
    noData_ = {};
    check(get_NoDataValue(own.out()));
    check(source.get_NoDataValue(theirs.out()));
    for (int32_t i = 0; i < static_cast<int32_t>(bands_.size()); ++i)
        if (!sameNoData(noDataOf(own, i), noDataOf(theirs, i))) noData_ = theirs;
}

HRESULT BasicRaster::get_Colormap(IRasterColormap** colormap) {
    if (!colormap) return E_POINTER;
    give(colormap, colormap_);
    return colormap_ || bands_.size() != 1 ? S_OK : guarded([&] { check(bands_[0]->get_Colormap(colormap)); });
}

HRESULT BasicRaster::get_AttributeTable(ITable** table) {
    if (!table) return E_POINTER;
    give(table, table_);
    if (table_ || bands_.size() != 1) return S_OK;
    return guarded([&] {
        VARIANT_BOOL has = VARIANT_FALSE;
        check(bands_[0]->HasTable(&has));
        if (has) check(bands_[0]->get_AttributeTable(table));
    });
}

void BasicRaster::takeFrom(IUnknown& source) {
    const auto bands = queryAs<IRasterBandCollection>(&source);
    const auto raster = queryAs<IRaster>(&source);
    if (!bands || !raster) fail(E_INVALIDARG, "Only another raster can be copied.");
    check(Clear());
    check(AppendBands(bands.get()));
    check(CopyProperties(raster.get()));
    if (const auto more = raster.query<IRaster2>()) {
        Ref<IRasterColormap> own, theirs;
        colormap_ = nullptr;
        check(get_Colormap(own.out()));
        check(more->get_Colormap(theirs.out()));
        VARIANT_BOOL same = VARIANT_FALSE;
        if (own && theirs) check(own.query<IRasterColormapImpl>()->IsEqual(theirs.get(), &same));
        if (!same) colormap_ = theirs;  // else that of the band, which filters may turn into other values
        check(more->get_AttributeTable(table_.out()));
    }
    if (const auto filtered = queryAs<IPixelOperation>(&source)) check(filtered->get_PixelFilter(filter_.out()));
}

}  // namespace vexa
