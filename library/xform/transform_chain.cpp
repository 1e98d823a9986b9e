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
    if (said.xform) return true;
    const std::vector<Ref<IRasterBand>> bands = bandsIn(raster.get());
    Ref<IGeodataXform> first;
    SpatialReference system;
    for (size_t i = 0; i < bands.size(); ++i) {
        Ref<IGeodataXform> own;
        Ref<ISpatialReference> reference;
        const auto placed = bands[i].query<IGeoDataset2>();
        if (!placed) continue;
        check(placed->get_GeodataXform(own.out()));
        check(placed->get_SpatialReference(reference.out()));
        const SpatialReference now = systemOf(reference.get());
        if (i == 0) {
            first = own;
            system = now;
        }
        if (!(isIdentity(own.get()) && isIdentity(first.get())) && !sameXform(own.get(), first.get())) return false;
        if (now.isKnown() && system.isKnown() && !now.sameAs(system)) return false;
    }
    return true;
}

}  // namespace

bool isIdentity(IGeodataXform* xform) { return !xform || queryAs<IIdentityXform>(xform); }
bool sameXform(IGeodataXform* a, IGeodataXform* b) {
    if (sameObject(a, b)) return true;
    const auto first = queryAs<IClone>(a), second = queryAs<IClone>(b);
    VARIANT_BOOL equal = VARIANT_FALSE;
    return first && second && first->IsEqual(second.get(), &equal) == S_OK && equal;
}

TransformChain TransformChain::of(IGeodataXform* xform) {
    TransformChain chain;
    Ref<IGeodataXform> inner(xform);
    if (auto approximation = inner.query<IApproximationXform>()) {
        check(approximation->get_GeodataXform(inner.out()));
        chain.approximation = approximation;
    }
    int32_t count = 0;
    const auto composite = inner.query<ICompositeXform>();
    if (composite) check(composite->get_Count(&count));
    else if (!isIdentity(inner.get())) chain.steps.push_back(inner);
    for (int32_t i = 0; i < count; ++i) check(composite->get_Xform(i, chain.steps.emplace_back().out()));
    return chain;
}
TransformChain TransformChain::of(IRaster* raster) {
    Ref<IGeodataXform> xform;
    check(queryAs<IRaster2>(raster)->get_GeodataXform(xform.out()));
    return of(xform.get());
}

Ref<IGeodataXform> TransformChain::whole() const {
    if (steps.empty()) return create<IGeodataXform>(classes::IdentityXform);
    Ref<IGeodataXform> result = steps.front();
    if (steps.size() > 1) {
        const auto composite = create<ICompositeXform>(classes::CompositeXform);
        for (const auto& step : steps) check(composite->Add(step.get()));
        result = composite;
    }
    if (!approximation) return result;
    const auto around = create<IApproximationXform>(classes::ApproximationXform);
    const auto before = approximation.query<IGeodataXformApproximation>(),
               now = around.query<IGeodataXformApproximation>();
    double tolerance = 0;
    int32_t cells = 0;
    VARIANT_BOOL recalculate = 0, approximate = 0;
    check(before->get_Tolerance(&tolerance));
    check(before->get_GridSize(&cells));
    check(before->get_RecalculateTolerance(&recalculate));
    check(before->get_Approximation(&approximate));
    check(now->put_Tolerance(tolerance));
    check(now->put_GridSize(cells));
    check(now->put_RecalculateTolerance(recalculate));
    check(now->put_Approximation(approximate));
    check(around->putref_GeodataXform(result.get()));
    return around;
}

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
    const Ref<IGeodataXform> whole = chain.whole();
    if (!dataset) {
        if (!haveOneTransform(raster)) fail(E_FAIL, "The bands of this raster have different transforms.");
        check(raster->put_GeodataXform(whole.get()));
        return S_FALSE;
    }
    set(whole.get());
    return S_OK;
}
void EditedRaster::set(IGeodataXform* whole, Coord more) const {
    const auto place = raster.query<IRasterSettings>();
    if (!place) {  // rasters of hosts need the settings one by one
        const Ref<IGeodataXform> xform = whole ? Ref(whole) : ownChain().whole();
        check(raster->put_GeodataXform(xform.get()));
        const Ref<IEnvelope> extent =
            newEnvelope(extentThrough(*xform).grown(more.x, more.y), lastReferenceOf(*xform).get());
        if (const auto analysis = raster.query<IRasterAnalysisProps>())
            check(analysis->putref_AnalysisExtent(extent.get()));
        check(props->put_Extent(extent.get()));
        return;
    }
    RasterSettings said;
    check(place->GetSettings(&said));
    const auto gridOf = [&](std::optional<Ref<IGeodataXform>> xform, std::optional<SpatialReference> reference) {
        RasterSettings only = said.withoutPlace();
        only.xform = std::move(xform);
        only.reference = std::move(reference);
        GridGeometry grid;
        check(place->GetGrid(only, &grid));
        return grid;
    };
    GridGeometry shown;
    check(place->GetGrid(said, &shown));
    const GridGeometry before = gridOf(said.xform, said.reference);
    const double across = shown.cellWidth / before.cellWidth, down = shown.cellHeight / before.cellHeight;

    said = said.withoutPlace();
    if (whole) said.xform = Ref(whole);
    const GridGeometry all = gridOf(said.xform, {});
    if (const bool grows = more.x > 0 || more.y > 0;
        grows || std::abs(across - 1) > 1e-9 || std::abs(down - 1) > 1e-9) {
        const GridGeometry grid =
            GridGeometry::fitted(all.extent().grown(more.x, more.y), all.cellWidth * across, all.cellHeight * down);
        said.columns = std::max(grid.columns, 1);
        said.rows = std::max(grid.rows, 1);
        if (grows) said.extent = {all.extent().grown(more.x, more.y), {}};
    }
    check(place->PutSettings(said));
}

Ref<IPolynomialXform> affineXform(const Affine& affine, ISpatialReference* reference) {
    const auto table = [](const Affine& t) {
        const double x[]{t.c, t.a, t.b}, y[]{t.f, t.d, t.e};
        return tableOf({x, y});
    };
    const Variant forward = table(affine), reverse = table(affine.inverse());
    const auto made = create<IPolynomialXform>(classes::PolynomialXform);
    check(made->DefineFromCoefficients(&forward.get(), &reverse.get(), 1));
    check(made->putref_SpatialReference(reference));
    return made;
}

}  // namespace vexa
