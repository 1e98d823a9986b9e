/*
 * Fits transforms to pairs of control points and puts them into the chain of a raster. In warp,
 * the new transform takes the place of the one that the dataset's control points gave, and
 * EditedRaster stores the changed chain. Kinds of transforms are told apart by one number, which
 * fittedXform turns into an object and typeOf reads back from one. polynomialReport makes its own
 * fit and touches no raster.
 */
#include "platform/com/activation.h"
#include "xform/geometry_edits.h"
#include "xform/poly2.h"

namespace vexa {
namespace {

Ref<IGeodataXform> fittedXform(IPointCollection* source, IPointCollection* target, int32_t type) {
    const auto defined = [&](const auto& made) {
        check(made->DefineFromControlPoints(source, target));
        return made.template query<IGeodataXform>();
    };
    if (type == -3) return defined(create<IProjectiveXform>(classes::ProjectiveXform));
    if (type == -1) return defined(create<IAdjustXform>(classes::AdjustXform));
    if (type == 0) return defined(create<ISplineXform>(classes::SplineXform));
    const auto polynomial = create<IPolynomialXform>(classes::PolynomialXform);
    // Here -2 becomes the order that stands for a mere shift, and typeOf turns it back. The types
    // 1 to 3 are the order itself.
    check(polynomial->DefineFromControlPoints(source, target, type == -2 ? Poly2::shift : type));
    const ControlPoints points = ControlPoints::of(source, target);
    // A fit can succeed although the points are badly spread, so the higher orders get this second
    // test. Order 1 and the shift are let through without it.
    if (type > 1 && Poly2::errorGrowth(type, points.from, points.to) > Poly2::mostErrorGrowth)
        fail(E_FAIL, "The control points hardly settle a polynomial of order " + std::to_string(type) +
                         ": their errors would bend the raster between them. Add points there, or take a lower order.");
    return polynomial;
}

// The RMS distance by which points move when they are transformed forward and back.
double roundTripError(IGeodataXform& xform, IPointCollection* source) {
    std::vector<Coord> points = pointsOf(source), moved = points;
    // Forward and then back, so the error is measured on the source side, in its units. It is not
    // finite if a point can't be transformed, which the caller has to test.
    moveThrough(xform, TransformForward, moved);
    moveThrough(xform, TransformReverse, moved);
    return Residuals::fromDifferences(moved, points).rms;
}

}  // namespace

int32_t typeOf(IGeodataXform* xform) {
    int32_t order = 0;
    if (const auto polynomial = queryAs<IPolynomialXform>(xform)) {
        check(polynomial->get_Order(&order));
        return order == Poly2::shift ? -2 : order;
    }
    // An approximation counts as -1 whatever it wraps, since its content isn't looked at here.
    if (queryAs<IAdjustXform>(xform) || queryAs<IApproximationXform>(xform)) return -1;
    if (queryAs<ISplineXform>(xform)) return 0;
    // The 100 stands for all kinds that aren't fitted to points. controlPointStep relies on every
    // other result being smaller.
    return queryAs<IProjectiveXform>(xform) ? -3 : 100;
}

// Looks only at the last step, and judges it by its kind. A polynomial made from coefficients
// passes as well, so callers must still ask controlPointsOf whether there are points.
ptrdiff_t controlPointStep(const TransformChain& chain) {
    return !chain.steps.empty() && typeOf(chain.steps.back().get()) < 100
               ? static_cast<ptrdiff_t>(chain.steps.size()) - 1
               : -1;
}

HRESULT controlPointsOf(IGeodataXform* xform, Ref<IPointCollection>& source, Ref<IPointCollection>& target) {
    Ref<IGeodataXform> innerXform(xform);
    // Only one approximation is opened, and the points are then those of the transform within. The
    // caller may use them only after S_OK.
    if (const auto approximation = innerXform.query<IApproximationXform>())
        check(approximation->get_GeodataXform(innerXform.out()));
    if (const auto polynomial = innerXform.query<IPolynomialXform>())
        return polynomial->GetControlPoints(source.out(), target.out());
    if (const auto adjusting = innerXform.query<IAdjustXform>())
        return adjusting->GetControlPoints(source.out(), target.out());
    if (const auto projective = innerXform.query<IProjectiveXform>())
        return projective->GetControlPoints(source.out(), target.out());
    if (const auto spline = innerXform.query<ISplineXform>())
        return spline->GetControlPoints(source.out(), target.out());
    return S_FALSE;
}

TransformChain withoutControlPoints(const EditedRaster& raster) {
    TransformChain own = raster.ownChain();
    const ptrdiff_t step = controlPointStep(own);
    Ref<IPointCollection> source, target;
    // Both tests are needed: a last step of the right kind that gives no control points is part of
    // the dataset's georeference and stays in the chain.
    if (step >= 0 && controlPointsOf(own.steps[static_cast<size_t>(step)].get(), source, target) == S_OK)
        own.steps.erase(own.steps.begin() + step);
    return own;
}

HRESULT warp(IRaster* raster, IPointCollection* source, IPointCollection* target, int32_t type) {
    const EditedRaster editedRaster(raster);
    if (type < -4 || type > 3) fail(E_INVALIDARG, "There is no such kind of warp.");
    const Ref<IGeodataXform> warpXform = fittedXform(source, target, type);
    Ref<ISpatialReference> reference = knownReferenceOf(target);
    // The reference of the target points wins if it is known. Otherwise the points are taken to be
    // in the raster's present reference.
    check(warpXform->putref_SpatialReference((reference ? reference : editedRaster.reference()).get()));

    // This starts from the dataset's chain and not from the raster's, so a second warp replaces
    // the first one, and other edits of the raster are dropped.
    TransformChain chain = withoutControlPoints(editedRaster);
    chain.append(warpXform.get());
    // The margin below needs the dataset's native extent, and only polynomials of order 2 and 3
    // get one.
    if (!editedRaster.dataset || type < 2) return editedRaster.set(chain);

    // The two directions of a polynomial aren't exactly inverse. The extent gets a margin for that, so that nothing is
    // lost at the edge.
    const Ref<IGeodataXform> whole = chain.combinedXform();
    const double miss = roundTripError(*warpXform, source);
    // A cell of 1 by 1 sent through the whole chain shows how long one source unit is on the map.
    // With a miss of 0.5 and a width of 30, the margin is 15 to each side.
    double width = 1, height = 1;
    check(whole->TransformCellsize(TransformForward, &width, &height, newEnvelope(editedRaster.nativeExtent()).get()));
    editedRaster.set(whole.get(), std::isfinite(miss) ? Coord{width * miss, height * miss} : Coord{0, 0});
    return S_OK;
}

HRESULT polynomialReport(IPointCollection* source, IPointCollection* target, int32_t order, bool forward,
                         bool coefficients, Variant& result) {
    const auto polynomial = create<IPolynomialXform>(classes::PolynomialXform);
    const HRESULT defined = polynomial->DefineFromControlPoints(source, target, order >= 1 && order <= 3 ? order : 0);
    // A fit that failed raises its error here. Any other result but S_OK is passed on, and
    // `result` stays as it was.
    if (defined != S_OK) return check(defined);
    const vexaTransformDirection direction = forward ? TransformForward : TransformReverse;
    if (coefficients) return check(polynomial->GetCoefficients(direction, result.out()));
    Variant table;
    check(polynomial->GetResiduals(direction, table.out()));
    const auto residuals = columnsOf(table);

    // Pairs with not-a-number were left out of the fit, but have a row in the report.
    const std::vector<Coord> from = pointsOf(source), to = pointsOf(target);
    std::vector<double> columns[7];
    for (size_t i = 0, nextFitted = 0; i < from.size(); ++i) {
        // One value that isn't finite makes the whole sum not finite, so a single test covers all
        // four.
        const bool isFitted = std::isfinite(from[i].x + from[i].y + to[i].x + to[i].y);
        columns[0].push_back(from[i].x);
        columns[1].push_back(from[i].y);
        columns[2].push_back(to[i].x);
        columns[3].push_back(to[i].y);
        // The residuals have rows for fitted pairs only, so they need an index of their own. Of
        // three pairs with the second left out, the rows get residual 0, not-a-number and residual
        // 1.
        for (size_t k = 0; k < 3; ++k) columns[4 + k].push_back(isFitted ? residuals[k][nextFitted] : NAN);
        nextFitted += isFitted;
    }
    result = tableOf({columns[0], columns[1], columns[2], columns[3], columns[4], columns[5], columns[6]});
    return S_OK;
}

}  // namespace vexa
