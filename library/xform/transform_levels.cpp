/*
 * Reads and adds the transforms of a raster by level, and moves points between its pixels, its
 * dataset and the map. The functions differ in the part of the chain they use: convertPoints takes
 * all steps, throughEdits those after the dataset's own, and throughControlPoints those from the
 * dataset's control point step onwards. Points are changed in place, and stay as they were when
 * S_FALSE is returned.
 */
#include "platform/com/activation.h"
#include "platform/raster_core/grid_geometry.h"
#include "xform/geometry_edits.h"

namespace vexa {
namespace {

// The dataset's cells in its own coordinates, before all transforms.
GridGeometry nativeGrid(const EditedRaster& editedRaster) {
    const auto bands = editedRaster.dataset.query<IRasterBandCollection>();
    Ref<IRasterBand> band;
    int32_t columns = 0, rows = 0;
    if (!bands || bands->Item(0, band.out()) != S_OK) fail(E_FAIL, "The raster has no dataset with bands.");
    check(band.query<IRasterProps>()->get_Width(&columns));
    check(band.query<IRasterProps>()->get_Height(&rows));
    return GridGeometry::divided(editedRaster.nativeExtent(), columns, rows);
}

// The steps of the raster's chain after those of its dataset.
TransformChain editsOf(const EditedRaster& edited, size_t ownSteps) {
    TransformChain chain = TransformChain::of(edited.raster.query<IRaster>().get());
    // The raster's chain is taken to begin with the dataset's steps, and only their number is
    // compared. With three steps on the raster and one on the dataset, the last two remain as
    // edits.
    if (ownSteps > chain.steps.size()) fail(E_INVALIDARG, "The raster has fewer transforms than its dataset.");
    chain.steps.erase(chain.steps.begin(), chain.steps.begin() + static_cast<ptrdiff_t>(ownSteps));
    return chain;
}
void move(const TransformChain& chain, std::span<Coord> points, bool forward) {
    // Without steps the points stay untouched, and no identity object is made for them.
    if (!chain.steps.empty())
        moveThrough(*chain.combinedXform(), forward ? TransformForward : TransformReverse, points);
}

}  // namespace

Ref<IGeodataXform> levelOf(IRaster* raster, int32_t level) {
    for (const auto& step : TransformChain::of(raster).steps)
        if (!isIdentity(step.get()) && --level == 0) return step;
    fail(E_INVALIDARG, "The raster has no such transform.");
}

HRESULT levelCoefficients(IRaster* raster, bool forward, int32_t level, int32_t& type, Variant& coefficients) {
    // A positive level means a step of the raster's chain. Any other level asks for the
    // georeference of the dataset itself, which is put together below.
    if (level > 0) {
        const auto polynomial = levelOf(raster, level).query<IPolynomialXform>();
        if (!polynomial) fail(E_FAIL, "This transform is no polynomial.");
        const HRESULT result =
            check(polynomial->GetCoefficients(forward ? TransformForward : TransformReverse, coefficients.out()));
        type = typeOf(polynomial.get());
        return result;
    }
    // Converts between map coordinates and columns and rows, which count from the corner of the upper left cell.
    const EditedRaster edited(raster);
    if (!edited.dataset) return S_FALSE;
    const GridGeometry grid = nativeGrid(edited);
    // Rows count downwards while y grows upwards, hence the negative height. With cells of 10 and
    // a corner at 500, 2000, column 3 and row 2 give 530, 1980.
    Affine toMap{grid.cellWidth, 0, grid.left, 0, -grid.cellHeight, grid.top};
    const TransformChain own = edited.ownChain();
    if (own.steps.size() == 1)
        if (const auto polynomial = own.steps[0].query<IPolynomialXform>()) {
            const std::optional<Affine> affine = affineOf(*polynomial);
            if (!affine) return S_FALSE;
            // The cells are placed first and the polynomial is applied to the result. A polynomial
            // that has no affine form can't be told in a table of order 1, so it ends with S_FALSE
            // above.
            toMap = affine->after(toMap);
        }
    const Affine t = forward ? toMap.inverse() : toMap;
    const double x[]{t.c, t.a, t.b}, y[]{t.f, t.d, t.e};
    coefficients = tableOf({x, y});
    type = 1;
    return S_OK;
}

HRESULT addLevel(IRaster* raster, bool replace, int32_t order, const VARIANT& coefficients) {
    const EditedRaster editedRaster(raster);
    const auto polynomial = create<IPolynomialXform>(classes::PolynomialXform);
    // The coefficients are those of the reverse direction, from the map to the image. The forward
    // ones are left null.
    check(polynomial->DefineFromCoefficients(nullptr, &coefficients, order));
    check(polynomial->putref_SpatialReference(editedRaster.reference().get()));
    // Replacing drops the whole chain, including the dataset's steps, and sets only the transform.
    // Appending goes through EditedRaster::set, which also fits the grid.
    if (replace) return check(editedRaster.raster->put_GeodataXform(polynomial.get()));
    TransformChain chain = TransformChain::of(raster);
    chain.append(polynomial.get());
    return editedRaster.set(chain);
}

HRESULT convertPoints(IRaster* raster, std::span<Coord> points, bool toPixel) {
    const EditedRaster edited(raster);
    if (!edited.dataset) return S_FALSE;
    const GridGeometry grid = nativeGrid(edited);
    const TransformChain chain = TransformChain::of(raster);
    if (toPixel) {
        move(chain, points, false);
        for (Coord& p : points) {
            const Coord cells = grid.cellsAt(p);
            // Whole numbers stand for the centres of cells, while the grid counts from the corner.
            // With cells of 10 and a left edge at 500, column 3 lies at 535, and 535 is 3.5 cells
            // from the edge, which gives 3 again.
            p = {cells.x - 0.5, cells.y - 0.5};
        }
    } else {
        for (Coord& p : points)
            p = {grid.left + (p.x + 0.5) * grid.cellWidth, grid.top - (p.y + 0.5) * grid.cellHeight};
        move(chain, points, true);
    }
    return S_OK;
}

HRESULT throughEdits(IRaster* raster, std::span<Coord> points, bool forward) {
    const EditedRaster edited(raster);
    if (!edited.dataset) fail(E_INVALIDARG, "The raster has no dataset.");
    move(editsOf(edited, edited.ownChain().steps.size()), points, forward);
    return S_OK;
}

HRESULT throughControlPoints(IRaster* raster, std::span<Coord> points, bool forward) {
    const EditedRaster edited(raster);
    const TransformChain own = edited.ownChain();
    const ptrdiff_t step = controlPointStep(own);
    Ref<IPointCollection> source, target;
    if (step < 0 || controlPointsOf(own.steps[static_cast<size_t>(step)].get(), source, target) != S_OK) return S_FALSE;
    // Only the steps before the control point step are removed, so the points pass through that
    // step as well. If the dataset has A and a warp W, and the raster adds E, the points go
    // through W and E.
    move(editsOf(edited, static_cast<size_t>(step)), points, forward);
    return S_OK;
}

}  // namespace vexa
