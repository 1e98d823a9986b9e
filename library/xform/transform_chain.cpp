/*
 * Takes a transform apart into a flat list of steps with an optional approximation, and builds one
 * transform from such a list again. Callers take the chain of a dataset or raster, change its
 * steps and hand it to EditedRaster, which combines them and stores the result. For a raster with
 * a single dataset the grid is fitted anew at the same time, so that the resolution relative to
 * the dataset is kept. Without one, only the transform is set, after a test that the bands agree.
 */
#include "xform/transform_chain.h"

#include <vexa/persist.h>

#include "platform/com/activation.h"
#include "platform/geometry/extent_through.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_core/raster_settings.h"
#include "xform/control_points.h"

namespace vexa {
namespace {

// Tells whether all bands come to the map in the same way.
bool haveOneTransform(const Ref<IRaster2>& raster) {
    const auto place = raster.query<IRasterSettings>();
    RasterSettings said;
    if (place) check(place->GetSettings(&said));
    // A transform in the raster's own settings settles the answer, so the bands needn't be
    // compared.
    if (said.xform) return true;
    const std::vector<Ref<IRasterBand>> bands = bandsIn(raster.get());
    Ref<IGeodataXform> firstXform;
    SpatialReference system;
    for (size_t i = 0; i < bands.size(); ++i) {
        Ref<IGeodataXform> bandXform;
        Ref<ISpatialReference> reference;
        const auto placed = bands[i].query<IGeoDataset2>();
        if (!placed) continue;
        check(placed->get_GeodataXform(bandXform.out()));
        check(placed->get_SpatialReference(reference.out()));
        const SpatialReference bandSystem = systemOf(reference.get());
        if (i == 0) {
            firstXform = bandXform;
            system = bandSystem;
        }
        // Null and an identity object both leave points where they are, but sameXform wouldn't
        // call them equal. So this pair is let through first.
        if (!(isIdentity(bandXform.get()) && isIdentity(firstXform.get())) &&
            !sameXform(bandXform.get(), firstXform.get()))
            return false;
        // An unknown system agrees with any other. Only two known systems that differ count as a
        // conflict.
        if (bandSystem.isKnown() && system.isKnown() && !bandSystem.sameAs(system)) return false;
    }
    return true;
}

}  // namespace

// Judged by the interface, not by the maths: a polynomial whose coefficients move nothing still
// counts as a step unless it offers IIdentityXform.
bool isIdentity(IGeodataXform* xform) { return !xform || queryAs<IIdentityXform>(xform); }
bool sameXform(IGeodataXform* a, IGeodataXform* b) {
    if (sameObject(a, b)) return true;
    // Different objects are equal only if both can be cloned and the first one says so. A failed
    // comparison counts as different, so the answer errs towards "not the same".
    const auto first = queryAs<IClone>(a), second = queryAs<IClone>(b);
    VARIANT_BOOL equal = VARIANT_FALSE;
    return first && second && first->IsEqual(second.get(), &equal) == S_OK && equal;
}

// Opens one approximation and then one composite, no deeper: a composite within a composite stays
// a single step. Members of a composite are taken as they are, even identities, so code that
// counts steps has to skip those itself.
TransformChain TransformChain::of(IGeodataXform* xform) {
    TransformChain chain;
    Ref<IGeodataXform> innerXform(xform);
    if (auto approximation = innerXform.query<IApproximationXform>()) {
        check(approximation->get_GeodataXform(innerXform.out()));
        chain.approximation = approximation;
    }
    int32_t count = 0;
    const auto composite = innerXform.query<ICompositeXform>();
    if (composite) check(composite->get_Count(&count));
    else if (!isIdentity(innerXform.get())) chain.steps.push_back(innerXform);
    for (int32_t i = 0; i < count; ++i) check(composite->get_Xform(i, chain.steps.emplace_back().out()));
    return chain;
}
TransformChain TransformChain::of(IRaster* raster) {
    Ref<IGeodataXform> xform;
    check(queryAs<IRaster2>(raster)->get_GeodataXform(xform.out()));
    return of(xform.get());
}

Ref<IGeodataXform> TransformChain::combinedXform() const {
    if (steps.empty()) return create<IGeodataXform>(classes::IdentityXform);
    // A single step without an approximation is returned as the object itself. Changing the result
    // would then change the step that the chain holds.
    Ref<IGeodataXform> result = steps.front();
    if (steps.size() > 1) {
        const auto composite = create<ICompositeXform>(classes::CompositeXform);
        for (const auto& step : steps) check(composite->Add(step.get()));
        result = composite;
    }
    if (!approximation) return result;
    // The old approximation still wraps the old steps and may be in use by its raster. So a new
    // one is made around the new result, and the four settings are copied over.
    const auto outerApproximation = create<IApproximationXform>(classes::ApproximationXform);
    const auto oldSettings = approximation.query<IGeodataXformApproximation>(),
               now = outerApproximation.query<IGeodataXformApproximation>();
    double tolerance = 0;
    int32_t cells = 0;
    VARIANT_BOOL recalculate = 0, approximate = 0;
    check(oldSettings->get_Tolerance(&tolerance));
    check(oldSettings->get_GridSize(&cells));
    check(oldSettings->get_RecalculateTolerance(&recalculate));
    check(oldSettings->get_Approximation(&approximate));
    check(now->put_Tolerance(tolerance));
    check(now->put_GridSize(cells));
    check(now->put_RecalculateTolerance(recalculate));
    check(now->put_Approximation(approximate));
    check(outerApproximation->putref_GeodataXform(result.get()));
    return outerApproximation;
}

// Flattens what it adds: a composite of three steps appended to a chain of two gives five steps,
// not three.
void TransformChain::append(IGeodataXform* xform) {
    const TransformChain more = of(xform);
    steps.insert(steps.end(), more.steps.begin(), more.steps.end());
    if (more.approximation) approximation = more.approximation;
}

EditedRaster::EditedRaster(IRaster* from) : raster(queryAs<IRaster2>(from)), props(queryAs<IRasterProps>(from)) {
    if (!from) fail(E_POINTER);
    if (!raster || !props) fail(E_FAIL, "The place of this raster can't be changed.");
    Ref<IRasterDataset> below;
    check(raster->get_RasterDataset(below.out()));
    dataset = below.query<IGeoDataset2>();
}
Box2 EditedRaster::extent() const {
    Ref<IEnvelope> extent;
    check(props->get_Extent(extent.out()));
    return boxOf(extent.get());
}
Ref<ISpatialReference> EditedRaster::reference() const {
    Ref<ISpatialReference> reference;
    check(props->get_SpatialReference(reference.out()));
    return reference;
}
// Needs a dataset. Callers test `dataset` before they come here, unlike with ownChain, which gives
// a chain without steps for null.
Box2 EditedRaster::nativeExtent() const {
    Ref<IEnvelope> extent;
    check(dataset->get_NativeExtent(extent.out()));
    return boxOf(extent.get());
}
TransformChain EditedRaster::ownChain() const {
    Ref<IGeodataXform> own;
    if (dataset) check(dataset->get_GeodataXform(own.out()));
    return TransformChain::of(own.get());
}

Box2 EditedRaster::extentThrough(IGeodataXform& whole) const {
    return isIdentity(&whole) ? nativeExtent() : vexa::extentThrough(whole, nativeExtent());
}
HRESULT EditedRaster::set(const TransformChain& chain) const {
    const Ref<IGeodataXform> combined = chain.combinedXform();
    if (!dataset) {
        // Tested before anything is written, so a refused raster keeps its transforms.
        if (!haveOneTransform(raster)) fail(E_FAIL, "The bands of this raster have different transforms.");
        check(raster->put_GeodataXform(combined.get()));
        return S_FALSE;
    }
    set(combined.get());
    return S_OK;
}
// Works with two ratios: how much wider and higher the cells shown now are than those that the
// present transform gives by itself. The new transform's full grid then gets cells enlarged by the
// same ratios.
void EditedRaster::set(IGeodataXform* newXform, Coord margin) const {
    const auto place = raster.query<IRasterSettings>();
    if (!place) {  // rasters of hosts need the settings one by one
        // The extent below has to be computed from a real transform, so null is replaced by the
        // dataset's own chain here.
        const Ref<IGeodataXform> xform = newXform ? Ref(newXform) : ownChain().combinedXform();
        check(raster->put_GeodataXform(xform.get()));
        const Ref<IEnvelope> extent =
            newEnvelope(extentThrough(*xform).grown(margin.x, margin.y), lastReferenceOf(*xform).get());
        if (const auto analysis = raster.query<IRasterAnalysisProps>())
            check(analysis->putref_AnalysisExtent(extent.get()));
        check(props->put_Extent(extent.get()));
        return;
    }
    RasterSettings settings;
    check(place->GetSettings(&settings));
    // Asks for the grid that results from a transform and a reference alone, without the other
    // settings of place. It reads `settings` by reference, so the calls before and after the
    // change below start from different settings.
    const auto gridOf = [&](std::optional<Ref<IGeodataXform>> xform, std::optional<SpatialReference> reference) {
        RasterSettings only = settings.withoutPlace();
        only.xform = std::move(xform);
        only.reference = std::move(reference);
        GridGeometry grid;
        check(place->GetGrid(only, &grid));
        return grid;
    };
    GridGeometry shown;
    check(place->GetGrid(settings, &shown));
    const GridGeometry before = gridOf(settings.xform, settings.reference);
    // If the raster shows cells of 20 where its transform alone gives 10, the factor is 2. Should
    // the new transform give cells of 12, the raster will show cells of 24.
    const double widthFactor = shown.cellWidth / before.cellWidth, heightFactor = shown.cellHeight / before.cellHeight;

    // From here on the old place is gone, so `shown` and `before` must have been computed already.
    settings = settings.withoutPlace();
    if (newXform) settings.xform = Ref(newXform);
    const GridGeometry fullGrid = gridOf(settings.xform, {});
    // Without a margin and with factors of 1, up to rounding, no columns or rows are written, and
    // the transform alone settles the grid.
    if (const bool grows = margin.x > 0 || margin.y > 0;
        grows || std::abs(widthFactor - 1) > 1e-9 || std::abs(heightFactor - 1) > 1e-9) {
        const GridGeometry grid =
            GridGeometry::fitted(fullGrid.extent().grown(margin.x, margin.y), fullGrid.cellWidth * widthFactor,
                                 fullGrid.cellHeight * heightFactor);
        // Very coarse cells over a small extent could leave no column or row at all, so there is
        // at least one of each.
        settings.columns = std::max(grid.columns, 1);
        settings.rows = std::max(grid.rows, 1);
        // The extent is stored only if a margin widens it. Otherwise the columns and rows divide
        // the extent that the transform gives.
        if (grows) settings.extent = {fullGrid.extent().grown(margin.x, margin.y), {}};
    }
    check(place->PutSettings(settings));
}

Ref<IPolynomialXform> affineXform(const Affine& affine, ISpatialReference* reference) {
    const auto table = [](const Affine& t) {
        // The constant comes first, then the factors of x and y. A shift by 5 along x gives the
        // row 5, 1, 0 for x.
        const double x[]{t.c, t.a, t.b}, y[]{t.f, t.d, t.e};
        return tableOf({x, y});
    };
    // Both directions are given, so the reverse is the inverse of the affine itself and not a
    // second fit.
    const Variant forward = table(affine), reverse = table(affine.inverse());
    const auto made = create<IPolynomialXform>(classes::PolynomialXform);
    check(made->DefineFromCoefficients(&forward.get(), &reverse.get(), 1));
    check(made->putref_SpatialReference(reference));
    return made;
}

}  // namespace vexa
