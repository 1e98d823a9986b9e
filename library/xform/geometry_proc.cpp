// The object with which hosts shift, rotate, warp and rectify rasters, and store their new georeference.
#include <vexa/camera.h>
#include <vexa/satellite.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "xform/geometry_edits.h"

#include <algorithm>

namespace vexa {
namespace {

// One row of the table below: an interface to ask a transform for, and the text to report when it
// answers. The text is a string literal, so a row owns nothing.
struct TypeName {
    Guid id;
    const char* name;
};
// Names of transforms. A transform has the name of the first interface in this list that it answers.
constexpr TypeName typeNames[]{
    {IAdjustXform::iid, "Adjust Xform"},         {IApproximationXform::iid, "Approximation Xform"},
    {ICoordinateXform::iid, "Coordinate Xform"}, {Guid{"DF60C06E-DA9F-4B13-9A9A-35701D9E5B75"}, "CSM Xform"},
    {IFormosat2Xform::iid, "Formosat2 Xform"},   {IFrameXform::iid, "Frame Xform"},
    {IGCSShiftXform::iid, "GCSShift Xform"},     {IGeometricXform::iid, "Geometric Xform"},
    {IIdentityXform::iid, "Identity Xform"},     {ILSRXform::iid, "LSR Xform"},
    {IPictometryXform::iid, "Pictometry Xform"}, {IPolynomialXform::iid, "Polynomial Xform"},
    {IProjectiveXform::iid, "Projective Xform"}, {IRPCXform::iid, "RPC Xform"},
    {ISplineXform::iid, "Spline Xform"},         {ISPOT5Xform::iid, "SPOT5 Xform"},
};

// The class declares no data members of its own: an edit is stored in the raster that the caller
// passes, and separate calls share nothing through this object. Most methods test their pointers
// first and then do the work inside `guarded`, where `check` and `fail` may end it early. Edits of
// transforms read the steps as a `TransformChain`, change that local chain and store it with
// `EditedRaster::set`.
class RasterGeometryProc final
    : public Object<RasterGeometryProc, IRasterGeometryProc3, IRasterGeometryProc4, IDatasetXformOps> {
public:
    static constexpr Guid clsid = classes::RasterGeometryProc;
    static constexpr auto className = "RasterGeometryProc";
    static constexpr bool raisesErrors = true;

    // Flip and Mirror are one operation, `turnOver`, and differ only in its flag.
    HRESULT Flip(IRaster* raster) override {
        return guarded([&] { return turnOver(raster, true); });
    }
    HRESULT Mirror(IRaster* raster) override {
        return guarded([&] { return turnOver(raster, false); });
    }
    HRESULT Shift(double dx, double dy, IRaster* raster) override {
        // The six numbers are two rows of three. With dx = 5 and dy = -2 they are 1, 0, 5 and 0,
        // 1, -2: x and y keep their scale, and the last number of each row is the offset.
        return guarded([&] { return addAffine(raster, {1, 0, dx, 0, 1, dy}); });
    }
    HRESULT Rescale(double x, double y, IRaster* raster) override {
        return guarded([&] { return rescale(raster, x, y); });
    }
    HRESULT Rotate(IPoint* pivot, double degrees, IRaster* raster) override {
        return guarded([&] { return rotate(raster, pivot, degrees); });
    }
    HRESULT Warp(IPointCollection* source, IPointCollection* target, int32_t type, IRaster* raster) override {
        if (!source || !target) return E_POINTER;
        return guarded([&] { return warp(raster, source, target, type); });
    }
    HRESULT FitTwoPointSimilarity(IPointCollection* source, IPointCollection* target, IRaster* raster) override {
        if (!source || !target) return E_POINTER;
        return guarded([&] {
            int32_t sources = 0, targets = 0;
            check(source->get_PointCount(&sources));
            check(target->get_PointCount(&targets));
            // A similarity has four unknowns (a scale, an angle and two offsets), and two pairs of
            // points give just four equations. With other counts, such as three pairs, nothing is
            // fitted: the raster stays as it is and the caller gets S_FALSE, not an error.
            return sources == 2 && targets == 2 ? fitTwoPoints(raster, ControlPoints::of(source, target)) : S_FALSE;
        });
    }
    HRESULT MapPointsThroughEdits(IPointCollection* points, VARIANT_BOOL forward, IRaster* raster,
                                  IPointCollection** moved) override {
        // The points are moved as copies, so the caller's collection keeps its coordinates.
        return moveCopies(points, moved, [&](std::span<Coord> all) { return throughEdits(raster, all, forward != 0); });
    }
    HRESULT FitPolynomialReport(IPointCollection* source, IPointCollection* target, int32_t order, VARIANT_BOOL forward,
                                VARIANT_BOOL coefficients, VARIANT* result) override {
        if (!source || !target || !result) return E_POINTER;
        return guarded([&] {
            Variant report;
            // The report is built in a local variable, so the caller's VARIANT is written only
            // after `polynomialReport` has returned, though with whatever code it returned.
            // `detach` hands the contents to the caller. The plain assignment doesn't free what
            // the VARIANT held before.
            const HRESULT code = polynomialReport(source, target, order, forward != 0, coefficients != 0, report);
            *result = report.detach();
            return code;
        });
    }
    HRESULT Reset(IRaster* raster) override {
        return guarded([&] { return resetToDataset(raster); });
    }
    HRESULT SaveRaster(BSTR path, BSTR format, IRaster* raster) override {
        // Only the path is converted to UTF-8, as it is split into folder and name there. The
        // format stays a BSTR because `SaveAs` takes one.
        return guarded([&] { return saveRaster(raster, bstrToUtf8(path), format); });
    }
    HRESULT StoreGeoreference(IRaster* raster) override {
        return guarded([&] { return storeGeoreference(raster); });
    }
    HRESULT ClipToEnvelope(IEnvelope* envelope, IRaster* raster) override {
        if (!envelope) return E_POINTER;
        return guarded([&] { return clipTo(raster, envelope); });
    }
    HRESULT Reproject(ISpatialReference* reference, rstResamplingTypes method, VARIANT cellSize,
                      IRaster* raster) override {
        return guarded([&] { return reproject(raster, reference, method, cellSize); });
    }
    HRESULT Rectify(BSTR name, IWorkspace* workspace, BSTR format, double cellSize, ISpatialReference* reference,
                    IRaster* raster, IRaster** rectified) override {
        return rectifyWith(false, name, workspace, format, cellSize, reference, raster, rectified);
    }
    HRESULT RectifyMean(BSTR name, IWorkspace* workspace, BSTR format, double cellSize, ISpatialReference* reference,
                        IRaster* raster, IRaster** rectified) override {
        return rectifyWith(true, name, workspace, format, cellSize, reference, raster, rectified);
    }
    HRESULT Resample(rstResamplingTypes method, double cellSize, IRaster* raster) override {
        return guarded([&] { return resample(raster, method, cellSize); });
    }
    HRESULT IsSimpleGeoreference(IRaster* raster, VARIANT_BOOL* simple) override {
        if (!raster || !simple) return E_POINTER;
        return guarded([&] {
            // True is the answer unless `isSimple` changes it. The answer is handed over before
            // the result is returned, also when that isn't S_OK.
            bool is = true;
            const HRESULT result = isSimple(raster, is);
            give(simple, is);
            return result;
        });
    }

    HRESULT GetLevelCount(IRaster* raster, int32_t* count) override {
        if (!count) return E_POINTER;
        if (!raster) return E_INVALIDARG;
        return guarded([&] {
            const TransformChain chain = TransformChain::of(raster);
            // Level 0 counts as one even when there are no steps, and identities don't count. A
            // chain of an identity, a polynomial and another identity therefore has 2 levels.
            return give(count, 1 + static_cast<int32_t>(
                                       std::count_if(chain.steps.begin(), chain.steps.end(),
                                                     [](const auto& step) { return !isIdentity(step.get()); })));
        });
    }
    HRESULT GetLevelType(IRaster* raster, int32_t level, int32_t* type) override {
        if (!raster) return E_INVALIDARG;
        if (!type) return E_POINTER;
        return guarded([&] {
            // Level 0 isn't a step of the chain, so it is answered without looking for one.
            // Negative levels are treated like it.
            if (level <= 0) return give(type, 1);
            // Higher levels may be transforms of other kinds, which have no polynomial type to
            // report; those end in an error.
            const auto polynomial = levelOf(raster, level).query<IPolynomialXform>();
            if (!polynomial) fail(E_FAIL, "This transform is no polynomial.");
            return give(type, typeOf(polynomial.get()));
        });
    }
    HRESULT GetLevelCoefficients(IRaster* raster, VARIANT_BOOL forward, int32_t level, int32_t* type,
                                 VARIANT* coefficients) override {
        if (!raster) return E_INVALIDARG;
        if (!type || !coefficients) return E_POINTER;
        return guarded([&] {
            // As in `FitPolynomialReport`, the table reaches the caller's VARIANT only once the
            // call has returned, and then belongs to the caller.
            Variant table;
            const HRESULT result = levelCoefficients(raster, forward != 0, level, *type, table);
            *coefficients = table.detach();
            return result;
        });
    }
    HRESULT AddPolynomialLevel(IRaster* raster, VARIANT_BOOL replace, int32_t order, VARIANT coefficients) override {
        return guarded([&] { return addLevel(raster, replace != 0, order, coefficients); });
    }
    HRESULT ConvertPoints(int32_t count, const WKSPoint* from, VARIANT_BOOL toPixel, IRaster* raster,
                          WKSPoint* to) override {
        // This has to come before the copying below, which reads and writes `count` points through
        // both pointers.
        if (lacksArray(count, from, to)) return E_POINTER;
        return guarded([&] {
            // The conversion works in place, so the points are first copied to the output, and the
            // input stays unchanged. When the conversion fails, the output has already been
            // overwritten, and callers must go by the returned code.
            std::copy_n(from, count, to);
            return convertPoints(raster, coordsOf(count, to), toPixel != 0);
        });
    }
    HRESULT ConvertPointCollection(IPointCollection* from, VARIANT_BOOL toPixel, IRaster* raster,
                                   IPointCollection** to) override {
        return moveCopies(from, to, [&](std::span<Coord> all) { return convertPoints(raster, all, toPixel != 0); });
    }

    HRESULT DescribeTransforms(IRaster* raster, IArray** transforms, IStringArray** names) override {
        if (!raster || !transforms || !names) return E_POINTER;
        *transforms = nullptr;
        *names = nullptr;
        return guarded([&] {
            Ref<IGeodataXform> whole;
            check(queryAs<IRaster2>(raster)->get_GeodataXform(whole.out()));
            // A raster without a transform isn't an error: both outputs stay null.
            if (!whole) return;
            // A composite is described by its steps. Any other transform is treated as a list of
            // one, so that the loop below serves both cases.
            const std::vector<Ref<IGeodataXform>> steps =
                whole.query<ICompositeXform>() ? TransformChain::of(whole.get()).steps : std::vector{whole};
            const Ref<IArray> objects = newArray();
            std::vector<std::string> texts;
            // A step that answers none of the listed interfaces is left out of both arrays.
            // Objects and names thus stay in step with each other, but a position in them need not
            // be the index that `InsertTransform` and `RemoveTransform` expect.
            for (const auto& step : steps)
                for (const TypeName& type : typeNames) {
                    // Receives the reference that a successful query returns. Being declared
                    // inside the loop, it releases that reference before the next query. Only the
                    // success matters, as the step itself is stored.
                    Ref<IUnknown> answer;
                    if (step->QueryInterface(type.id, reinterpret_cast<void**>(answer.out())) != S_OK) continue;
                    check(objects->Add(step.get()));
                    texts.push_back(type.name);
                    // Without this, a step that answers several of the interfaces would be listed
                    // once for each.
                    break;
                }
            give(transforms, objects);
            give(names, newStringArray(texts));
        });
    }
    HRESULT AppendTransform(IRaster* raster, IGeodataXform* transform) override {
        // Without a transform there is nothing to append, which counts as success. This is decided
        // before the raster is looked at.
        return transform ? editRaster(raster, [&](TransformChain& chain) { chain.append(transform); }) : S_OK;
    }
    HRESULT InsertTransform(IRaster* raster, IGeodataXform* transform, int32_t index) override {
        if (!transform) return S_OK;
        return editRaster(raster, [&](TransformChain& chain) {
            // An index outside the chain means the end. With three steps, index 1 inserts before
            // the second one, while 3 and -1 both append. The test for negative values must come
            // before the cast, which would turn them into huge numbers.
            if (index < 0 || static_cast<size_t>(index) >= chain.steps.size()) return chain.append(transform);
            chain.steps.insert(chain.steps.begin() + index, Ref(transform));
        });
    }
    // Doesn't use `editRaster`, as that stores the chain in every case and has no way to report
    // that there was nothing to remove.
    HRESULT RemoveTransform(IRaster* raster, int32_t index) override {
        if (!raster) return E_INVALIDARG;
        return guarded([&] {
            TransformChain chain = TransformChain::of(raster);
            const auto count = static_cast<int32_t>(chain.steps.size());
            // An empty chain has to leave here: the fallback below would otherwise compute the
            // position -1.
            if (count == 0) return S_FALSE;
            // An index outside the chain removes the last step. With three steps, index 1 removes
            // the second one, while 7 and -1 both remove the third.
            chain.steps.erase(chain.steps.begin() + (index >= 0 && index < count ? index : count - 1));
            return EditedRaster(raster).set(chain);
        });
    }
    HRESULT ClearTransforms(IRaster* raster) override {
        // An empty chain is stored like any other edit, through `EditedRaster::set`.
        return editRaster(raster, [](TransformChain& chain) { chain = {}; });
    }

    HRESULT HasControlPointTransform(IRaster* raster, VARIANT_BOOL* has) override {
        if (!has) return E_POINTER;
        *has = VARIANT_FALSE;
        // The work runs only if the dataset has a candidate step. Otherwise the answer stays
        // false, and the call returns S_FALSE. A candidate counts only if its control points can
        // be obtained with S_OK.
        return withControlPoints(raster, [&](IGeodataXform* xform) {
            Ref<IPointCollection> source, target;
            return give(has, controlPointsOf(xform, source, target) == S_OK);
        });
    }
    HRESULT GetControlPoints(IRaster* raster, IPointCollection** source, IPointCollection** target) override {
        if (!source || !target) return E_POINTER;
        return withControlPoints(raster, [&](IGeodataXform* xform) {
            Ref<IPointCollection> from, to;
            const HRESULT result = controlPointsOf(xform, from, to);
            give(source, from);
            give(target, to);
            return result;
        });
    }
    HRESULT RemoveControlPointTransform(IRaster* raster) override {
        return guarded([&] {
            const EditedRaster edited(raster);
            // A raster without a dataset has nothing to remove and gives S_FALSE, whereas the
            // methods that use `withControlPoints` fail in that case.
            return edited.dataset ? edited.set(withoutControlPoints(edited)) : S_FALSE;
        });
    }
    HRESULT GetControlPointTransformType(IRaster* raster, int32_t* type) override {
        if (!type) return E_POINTER;
        return withControlPoints(raster, [&](IGeodataXform* xform) { return give(type, typeOf(xform)); });
    }
    HRESULT MapPointsThroughControlPointTransform(IPointCollection* points, VARIANT_BOOL forward, IRaster* raster,
                                                  IPointCollection** moved) override {
        return moveCopies(points, moved,
                          [&](std::span<Coord> all) { return throughControlPoints(raster, all, forward != 0); });
    }

private:
    // Reads the chain, lets `edit` change it in place and stores it. The raster is touched only
    // after `edit` has finished, so an edit that fails leaves it as it was. What `edit` returns is
    // ignored.
    template<class Edit> HRESULT editRaster(IRaster* raster, Edit&& edit) {
        if (!raster) return E_POINTER;
        return guarded([&] {
            TransformChain chain = TransformChain::of(raster);
            edit(chain);
            return EditedRaster(raster).set(chain);
        });
    }
    // Calls `work` with the step of the dataset that may have been fitted to control points; S_FALSE without one.
    template<class Work> HRESULT withControlPoints(IRaster* raster, Work&& work) {
        if (!raster) return E_POINTER;
        return guarded([&] {
            const EditedRaster edited(raster);
            if (!edited.dataset) fail(E_FAIL, "The raster has no dataset.");
            // This is the chain of the dataset, not the raster's edited one that `editRaster`
            // works on. It also owns the step given to `work`, which must not keep the bare
            // pointer after it returns.
            const TransformChain own = edited.ownChain();
            const ptrdiff_t step = controlPointStep(own);
            return step < 0 ? S_FALSE : work(own.steps[static_cast<size_t>(step)].get());
        });
    }
    // `move` changes the coordinates in place through a span, so it can't add or remove points.
    // Any result but S_OK, even a success such as S_FALSE, is passed on without a collection, and
    // `*moved` stays null.
    template<class Move> HRESULT moveCopies(IPointCollection* points, IPointCollection** moved, Move&& move) {
        if (!points || !moved) return E_POINTER;
        *moved = nullptr;
        return guarded([&] {
            std::vector<Coord> all = pointsOf(points);
            if (all.empty()) fail(E_FAIL, "There are no points.");
            const HRESULT result = move(std::span(all));
            return result == S_OK ? give(moved, newPoints(all)) : result;
        });
    }
    HRESULT rectifyWith(bool mean, BSTR name, IWorkspace* workspace, BSTR format, double cellSize,
                        ISpatialReference* reference, IRaster* raster, IRaster** rectified) {
        if (!raster || !rectified || !workspace) return E_POINTER;
        *rectified = nullptr;
        return guarded([&] {
            Ref<IRaster> made;
            // The names are converted inside `guarded` too, so that a failure there is handled
            // like one of the work. The result may be S_FALSE with no raster, if the saved dataset
            // can't supply one.
            const HRESULT result =
                rectify(raster, bstrToUtf8(name), workspace, bstrToUtf8(format), cellSize, reference, mean, made);
            give(rectified, made);
            return result;
        });
    }
};
REGISTER_CLASS(RasterGeometryProc);

}  // namespace
}  // namespace vexa
