// What follows from the bands of a raster: its reference, extent and size, and the grid in which analysis looks at
// it; and how callers ask for all that, or say otherwise.
#include <vexa/xforms.h>

#include "platform/raster_core/block_planes.h"
#include "raster/band_place.h"
#include "raster/basic_raster.h"

namespace vexa {

namespace {

// Each band's way from its cells to the map. Bands of one dataset share it.
std::vector<Ref<IGeodataXform>> xformsOf(const std::vector<Ref<IRasterBand>>& bands) {
    std::vector<Ref<IGeodataXform>> all;
    Ref<IRasterDataset> last;
    for (const auto& band : bands) {
        Ref<IRasterDataset> dataset;
        check(band->get_RasterDataset(dataset.out()));
        Ref<IGeodataXform> own;
        if (dataset && sameObject(dataset.get(), last.get())) own = all.back();
        else if (const auto placed = band.query<IGeoDataset2>()) check(placed->get_GeodataXform(own.out()));
        all.push_back(own.query<IIdentityXform>() ? nullptr : own);
        last = std::move(dataset);
    }
    return all;
}

}  // namespace

int32_t BasicRaster::referenceBand() const {
    for (size_t i = 0; i < bands_.size(); ++i) {
        Ref<ISpatialReference> reference;
        check(bands_[i].query<IGeoDataset>()->get_SpatialReference(reference.out()));
        if (systemOf(reference.get()).isKnown()) return static_cast<int32_t>(i);
    }
    return bands_.empty() ? -1 : 0;
}

Box2 BasicRaster::bandsExtent(bool unite) const {
    if (bands_.empty()) fail(E_FAIL, "A raster without bands has no extent.");
    Box2 all;
    for (size_t i = 0; i < bands_.size(); ++i) {
        const BandPlace place = placeOf(bands_[i].get());
        const Box2 box = MapWay(place.reference, xformOf(i), reference_).toMap(place.extent);
        if (i == 0) all = box;
        else if (unite) all.add(box);
        else all = all.common(box);
    }
    return all;
}

double BasicRaster::bandCellSize(IRasterBand* band, const SpatialReference& reference, bool width) const {
    const auto [x, y] = cellOf(band);
    const BandPlace place = placeOf(band);
    const auto found = std::find(bands_.begin(), bands_.end(), Ref(band));
    const Ref<IGeodataXform> xform =
        found == bands_.end() ? xformsOf({Ref(band)})[0] : xformOf(static_cast<size_t>(found - bands_.begin()));
    const auto [across, down] = MapWay(place.reference, xform, reference).toMap(x, y, place.extent);
    return width ? across : down;
}
double BasicRaster::largestCellSize(bool width) const {
    if (bands_.empty()) fail(E_FAIL, "A raster without bands has no cells.");
    double largest = 0;
    for (const auto& band : bands_) largest = std::max(largest, bandCellSize(band.get(), reference_, width));
    return largest;
}

void BasicRaster::bandsChanged() {
    invalidate();
    bandXforms_ = xformsOf(bands_);
    if (!update_) return;
    if (bands_.empty()) {
        // What callers said stays; the rest went with the bands.
        if (!referenceSet_) referenceBand_ = -1, reference_ = {};
        if (!extentSet_) extent_ = {};
        if (!sizeSet_) width_ = height_ = 0;
        if (!analysisExtentSet_) analysisExtent_ = {};
        if (!analysisWidthSet_) analysisWidth_ = 0;
        if (!analysisHeightSet_) analysisHeight_ = 0;
        return;
    }
    updateDefaults();
}

void BasicRaster::updateDefaults() {
    if (!update_ || bands_.empty()) return;
    const SpatialReference previous = reference_;
    if (!referenceSet_) {
        referenceBand_ = referenceBand();
        const auto band = static_cast<size_t>(referenceBand_);
        reference_ = referenceBehind(xformOf(band).get(), placeOf(bands_[band].get()).reference);
    }
    updateExtent(previous);
    if (!sizeSet_) updateSize();
    updateAnalysis(previous);
}

void BasicRaster::updateExtent(const SpatialReference& previous) {
    if (!update_) return;
    if (extentSet_) {
        // The same place in the new reference.
        if (moves(previous, reference_)) setExtent(projected(extent_, Projection(previous, reference_)));
    } else if (!bands_.empty()) {
        setExtent(bandsExtent(true));
    }
}

GridGeometry BasicRaster::fittedTo(const Box2& extent) const {
    IRasterBand* const first = bands_[0].get();
    return GridGeometry::fitted(extent, bandCellSize(first, reference_, true), bandCellSize(first, reference_, false));
}

// The cells of the first band when all bands lie alike; else as many of that size as the whole needs.
void BasicRaster::updateSize() {
    const auto properties = bands_[0].query<IRasterProps>();
    check(properties->get_Width(&width_));
    check(properties->get_Height(&height_));
    const BandPlace first = placeOf(bands_[0].get());
    bool alike = true;
    for (size_t i = 0; i < bands_.size(); ++i) alike &= !xformOf(i) && placeOf(bands_[i].get()) == first;
    if (alike) return;
    const GridGeometry fitted = fittedTo(extent_);
    width_ = std::max(fitted.columns, 1), height_ = std::max(fitted.rows, 1);
    if (!extentSet_) extent_ = fitted.extent();
}

void BasicRaster::updateAnalysis(const SpatialReference& previous) {
    if (!update_ || bands_.empty()) return;
    const bool moved = moves(previous, reference_);
    const Box2 before = analysisExtent_;
    Box2 area = !analysisExtentSet_ ? bandsExtent(false)
                : moved             ? projected(before, Projection(previous, reference_))
                                    : before;
    if (!isArea(area)) {
        if (!analysisWidthSet_) analysisWidth_ = 0;
        if (!analysisHeightSet_) analysisHeight_ = 0;
        analysisExtent_ = {};
        return;
    }
    if (!analysisWidthSet_ && !analysisHeightSet_) {
        analysisWidth_ = largestCellSize(true);
        analysisHeight_ = largestCellSize(false);
    } else {
        double width = analysisWidthSet_ ? analysisWidth_ : analysisHeight_,
               height = analysisHeightSet_ ? analysisHeight_ : width;
        const Box2 source = !moved || isArea(before) ? before : projected(area, Projection(reference_, previous));
        if (moved && !ProjectCellSize(width, height, previous, reference_, source))
            fail(E_FAIL, "The cell size can't be brought into the new reference.");
        analysisWidth_ = width, analysisHeight_ = height;
    }
    setAnalysisExtent(area);
}

void BasicRaster::setReference(const SpatialReference& reference) {
    reference_ = reference;
    invalidate();
}
void BasicRaster::setExtent(const Box2& extent) {
    if (!isArea(extent)) fail(E_FAIL, "The extent of a raster has a width and a height.");
    extent_ = extent;
    invalidate();
}
// Grown at its far sides to whole cells.
void BasicRaster::setAnalysisExtent(Box2 extent) {
    if (isArea(extent)) {
        if (analysisWidth_ > 0)
            extent.xMax =
                std::max(extent.xMax,
                         extent.xMin + cellsIn(extent.width(), analysisWidth_, CellCount::covering) * analysisWidth_);
        if (analysisHeight_ > 0)
            extent.yMax =
                std::max(extent.yMax, extent.yMin + cellsIn(extent.height(), analysisHeight_, CellCount::covering) *
                                                        analysisHeight_);
    }
    analysisExtent_ = isArea(extent) ? extent : Box2();
}

HRESULT BasicRaster::get_DefaultPixelWidth(double* width) {
    if (!width) return E_POINTER;
    *width = 0;
    return evaluated(
        [&] { return give(width, !analysisWidthSet_ && analysisWidth_ > 0 ? analysisWidth_ : largestCellSize(true)); });
}
HRESULT BasicRaster::get_DefaultPixelHeight(double* height) {
    if (!height) return E_POINTER;
    *height = 0;
    return evaluated([&] {
        return give(height, !analysisHeightSet_ && analysisHeight_ > 0 ? analysisHeight_ : largestCellSize(false));
    });
}
HRESULT BasicRaster::get_DefaultUnionExtent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    *extent = nullptr;
    return evaluated([&] {
        return give(extent, newEnvelope(!extentSet_ && isArea(extent_) ? extent_ : bandsExtent(true),
                                        newReference(reference_).get()));
    });
}
HRESULT BasicRaster::get_DefaultIntersectExtent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    *extent = nullptr;
    return evaluated([&] {
        return give(extent,
                    newEnvelope(!analysisExtentSet_ && isArea(analysisExtent_) ? analysisExtent_ : bandsExtent(false),
                                newReference(reference_).get()));
    });
}
HRESULT BasicRaster::get_DefaultSpatialReference(ISpatialReference** reference) {
    if (!reference) return E_POINTER;
    *reference = nullptr;
    return evaluated([&] {
        if (!referenceSet_) return give(reference, newReference(reference_));
        const int32_t band = referenceBand();
        return band < 0 ? S_OK
                        : bands_[static_cast<size_t>(band)].query<IGeoDataset>()->get_SpatialReference(reference);
    });
}
HRESULT BasicRaster::ResetToDefault() {
    return evaluated([&] {
        if (bands_.empty()) fail(E_FAIL, "A raster without bands has no defaults.");
        extent_ = analysisExtent_ = {};
        sizeSet_ = referenceSet_ = extentSet_ = analysisExtentSet_ = analysisWidthSet_ = analysisHeightSet_ = false;
        analysisWidth_ = analysisHeight_ = 0;
        update_ = true;
        updateDefaults();
        invalidate();
    });
}

HRESULT BasicRaster::put_PixelWidth(double width) {
    return evaluated([&] {
        if (!(width > 0)) fail(E_FAIL, "A cell has a width.");
        analysisWidthSet_ = true, analysisWidth_ = width;
        setAnalysisExtent(analysisExtent_);
    });
}
HRESULT BasicRaster::put_PixelHeight(double height) {
    return evaluated([&] {
        if (!(height > 0)) fail(E_FAIL, "A cell has a height.");
        analysisHeightSet_ = true, analysisHeight_ = height;
        setAnalysisExtent(analysisExtent_);
    });
}
HRESULT BasicRaster::get_PixelWidth(double* width) {
    if (!width) return E_POINTER;
    *width = 0;
    return evaluated([&] {
        if (!(analysisWidth_ > 0)) check(get_DefaultPixelWidth(&analysisWidth_));
        return give(width, analysisWidth_);
    });
}
HRESULT BasicRaster::get_PixelHeight(double* height) {
    if (!height) return E_POINTER;
    *height = 0;
    return evaluated([&] {
        if (!(analysisHeight_ > 0)) check(get_DefaultPixelHeight(&analysisHeight_));
        return give(height, analysisHeight_);
    });
}
HRESULT BasicRaster::get_AnalysisExtent(IEnvelope** extent) {
    if (!extent) return E_POINTER;
    *extent = nullptr;
    return evaluated([&] {
        if (!isArea(analysisExtent_) && !bands_.empty()) setAnalysisExtent(bandsExtent(false));
        return isArea(analysisExtent_) ? give(extent, newEnvelope(analysisExtent_, newReference(reference_).get()))
                                       : S_OK;
    });
}
HRESULT BasicRaster::putref_AnalysisExtent(IEnvelope* extent) {
    if (!isArea(boxOf(extent))) return E_FAIL;
    return evaluated([&] {
        analysisExtentSet_ = true;
        setAnalysisExtent(vexa::boxIn(extent, newReference(reference_).get()));
    });
}

}  // namespace vexa
