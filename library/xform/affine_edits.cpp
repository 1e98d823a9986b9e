/*
 * Changes where a raster lies by editing its chain of transforms. An edit wraps the raster in an
 * EditedRaster, reads the chain into a local TransformChain, alters it there and hands it over
 * with set(), so a failure before set() leaves the raster's own chain as it was. New affine steps
 * go to the end of the chain and therefore act on coordinates that the earlier steps have already
 * moved. rotate() and the fallback of turnOver() share addAffine() for this. resetToDataset()
 * drops the edits again, and isSimple() just reads the chain.
 */
#include "pixel/sensor_heights.h"
#include "platform/geometry/planar.h"
#include "xform/geometry_edits.h"

namespace vexa {
namespace {

// Negative factors pass and mirror the raster. Zero would flatten an axis, so that no reverse
// direction exists.
void checkFactor(double factor) {
    if (!std::isfinite(factor) || factor == 0) fail(E_INVALIDARG, "A raster can't be scaled by 0.");
}

// The last step, if it is a polynomial of the first order that wasn't fitted to points: another affine edit can be
// merged into it.
Ref<IPolynomialXform> editableEnd(const TransformChain& chain) {
    // The test for an empty chain comes first because back() of an empty vector is undefined.
    const auto last = chain.steps.empty() ? nullptr : chain.steps.back().query<IPolynomialXform>();
    int32_t order = 0;
    Ref<IPointCollection> from, to;
    if (!last || last->get_Order(&order) != S_OK || order != 1) return nullptr;
    // S_OK here means that the step has control points. Merging replaces the step by a new affine
    // one, which would lose them.
    return last->GetControlPoints(from.out(), to.out()) == S_OK ? nullptr : last;
}

}  // namespace

// Reads the forward coefficients, one column for x and one for y, each with its constant first,
// while Affine has the constant third. Columns {10, 2, 0} and {5, 0, 3} become {2, 0, 10, 0, 3,
// 5}, which is x' = 2x + 10, y' = 3y + 5.
std::optional<Affine> affineOf(IPolynomialXform& xform) {
    Variant table;
    if (xform.GetCoefficients(TransformForward, table.out()) != S_OK) return {};
    const auto columns = columnsOf(table);
    if (columns.size() != 2 || columns[0].size() != 3) return {};
    return Affine{columns[0][1], columns[0][2], columns[0][0], columns[1][1], columns[1][2], columns[1][0]};
}

HRESULT addAffine(IRaster* raster, const Affine& affine) {
    const EditedRaster edited(raster);
    TransformChain chain = TransformChain::of(raster);
    chain.append(affineXform(affine, edited.reference().get()).get());
    return edited.set(chain);
}

HRESULT turnOver(IRaster* raster, bool upsideDown) {
    const EditedRaster editedRaster(raster);
    const Box2 box = editedRaster.extent();
    // Mirrors about the middle of the extent, so the extent itself stays in place: with y from 100
    // to 300, y' = 400 - y swaps the two edges.
    const Affine turn =
        upsideDown ? Affine{1, 0, 0, 0, -1, box.yMin + box.yMax} : Affine{-1, 0, box.xMin + box.xMax, 0, 1, 0};
    TransformChain chain = TransformChain::of(raster);
    if (const auto last = editableEnd(chain))
        if (const auto before = affineOf(*last)) {
            // The old step acts first, then the turn. Turning over twice therefore leaves one
            // step, 400 - (400 - y) = y, where appending would add two.
            chain.steps.back() = affineXform(turn.after(*before), editedRaster.reference().get());
            return editedRaster.set(chain);
        }
    return addAffine(raster, turn);
}

// Scales about the origin, then moves the upper left corner back to its place.
HRESULT rescale(IRaster* raster, double x, double y) {
    // Both factors are checked before the raster is touched.
    checkFactor(x);
    checkFactor(y);
    const EditedRaster editedRaster(raster);
    const Box2 oldExtent = editedRaster.extent();
    const Ref<ISpatialReference> reference = editedRaster.reference();
    TransformChain chain = TransformChain::of(raster);
    chain.append(affineXform({x, 0, 0, 0, y, 0}, reference.get()).get());
    // Without a dataset there is no old extent to return to, so the scaling about the origin is
    // kept as it is.
    if (!editedRaster.dataset) return editedRaster.set(chain);
    // Measured through the chain that already scales but doesn't shift yet. If xMin goes from 100
    // to 200 under a factor of 2, the next step shifts x by -100.
    const Box2 after = editedRaster.extentThrough(*chain.combinedXform());
    chain.append(
        affineXform({1, 0, oldExtent.xMin - after.xMin, 0, 1, oldExtent.yMin - after.yMin}, reference.get()).get());
    return editedRaster.set(chain);
}

// Without a pivot the raster turns about the centre of its extent. The remainder brings the angle
// between -180 and 180, so 450 becomes 90 and 270 becomes -90. It is not-a-number for an infinite
// angle, hence the check.
HRESULT rotate(IRaster* raster, IPoint* pivot, double degrees) {
    if (!std::isfinite(degrees)) fail(E_INVALIDARG, "A turn needs an angle.");
    Coord centre = EditedRaster(raster).extent().centre();
    if (pivot) check(pivot->QueryCoords(&centre.x, &centre.y));
    return addAffine(raster, Affine::turn(centre, std::remainder(degrees, 360)));
}

// Two pairs settle a turn, one scale for both axes, and a shift. With another number of pairs the
// raster stays unchanged and the result is S_FALSE.
HRESULT fitTwoPoints(IRaster* raster, const ControlPoints& points) {
    const EditedRaster editedRaster(raster);
    if (points.size() != 2) return S_FALSE;
    const Coord p = points.from[0], q = points.to[0];
    const double dx = p.x - points.from[1].x, dy = p.y - points.from[1].y, du = q.x - points.to[1].x,
                 dv = q.y - points.to[1].y, size = dx * dx + dy * dy;
    // Equal source points would divide by zero below; equal targets would give a = b = 0 and
    // collapse the raster into a point.
    if (size == 0 || (du == 0 && dv == 0)) fail(E_INVALIDARG, "The two points lie in one place.");
    // Solves du = a dx + b dy, dv = -b dx + a dy. For (0, 0) to (10, 10) and (1, 0) to (10, 12),
    // the differences are dx = -1, dy = 0, du = 0, dv = -2, so a = 0 and b = -2. The constants
    // below put p on q, and (1, 0) then lands on (10, 12).
    const double a = (du * dx + dv * dy) / size, b = (du * dy - dv * dx) / size;
    TransformChain chain = withoutControlPoints(editedRaster);
    chain.append(
        affineXform({a, b, q.x - a * p.x - b * p.y, -b, a, q.y + b * p.x - a * p.y}, editedRaster.reference().get())
            .get());
    return editedRaster.set(chain);
}

HRESULT resetToDataset(IRaster* raster) {
    const EditedRaster editedRaster(raster);
    if (!editedRaster.dataset) return S_OK;
    Ref<IGeodataXform> datasetXform;
    check(editedRaster.dataset->get_GeodataXform(datasetXform.out()));

    // The elevation settings aren't part of the georeference, so they are kept.
    Ref<IGeodataXform> now;
    check(editedRaster.raster->get_GeodataXform(now.out()));
    // The raster's sensor model may sit inside other transforms, whereas the dataset's transform
    // has to be one itself. Heights are carried over when both exist.
    const auto from = innerXform<ISensorXform>(now.get()), to = datasetXform.query<ISensorXform>();
    if (from && to) {
        if (const Ref<IRaster> elevation = elevationOf(from.get())) check(to->putref_DEM(elevation.get()));
        HeightSettings::of(*from).giveTo(*to);
    }
    editedRaster.set(from && to ? datasetXform.get() : nullptr);
    return S_OK;
}

// Simple means that each step is a shift plus one equal factor for x and y. S_FALSE means that the
// question can't be answered, for an empty chain or an unknown kind of step; `simple` is still
// true then, so callers must look at the result first.
HRESULT isSimple(IRaster* raster, bool& simple) {
    simple = true;
    const TransformChain chain = TransformChain::of(raster);
    if (chain.steps.empty()) return S_FALSE;
    for (const auto& step : chain.steps) {
        const auto polynomial = step.query<IPolynomialXform>();
        if (step.query<ICoordinateXform>()) return simple = false, S_OK;
        if (!polynomial) return S_FALSE;
        int32_t order = 0;
        check(polynomial->get_Order(&order));
        const auto affine = order == 1 ? affineOf(*polynomial) : std::nullopt;
        // The comparison is exact. Factors -2 and -2 pass, but a raster mirrored in one axis, with
        // 1 and -1, doesn't.
        if (!affine || affine->b != 0 || affine->d != 0 || affine->a != affine->e) return simple = false, S_OK;
    }
    return S_OK;
}

}  // namespace vexa
