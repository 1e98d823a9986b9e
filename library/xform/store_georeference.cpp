#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/function_rasters/function_file.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/raster_source.h"
#include "xform/geometry_edits.h"

namespace vexa {
namespace {

// An image that nobody has placed yet: its map is its own pixels.
bool hasNoPlace(const EditedRaster& edited, int32_t columns, int32_t rows) {
    Ref<ISpatialReference> reference;
    check(edited.dataset->get_SpatialReference(reference.out()));
    const Box2 box = edited.nativeExtent();
    return !systemOf(reference.get()).isKnown() && edited.ownChain().steps.empty() && box.width() == columns &&
           box.height() == rows && std::fabs(box.xMin) <= 0.5 && std::fabs(box.yMax) <= 0.5;
}

// The six lines that all programs read: how x and y change along a column and a row, and the upper left cell's centre.
std::string worldFileText(const Affine& affine, const Box2& native, int32_t columns, int32_t rows) {
    const double width = native.width() / columns, height = native.height() / rows;
    const Coord first = affine({native.xMin + width / 2, native.yMax - height / 2});
    std::string text;
    for (const double line :
         {affine.a * width, affine.d * width, -affine.b * height, -affine.e * height, first.x, first.y})
        text += numberText(line) + "\n";
    return text;
}

// False, and the world file as it was, when the raster's format doesn't look at such files.
bool storeInWorldFile(const std::string& path, const std::string& worldFile, const EditedRaster& edited,
                      IPolynomialXform& polynomial, int32_t columns, int32_t rows) {
    Variant table;
    check(polynomial.GetCoefficients(TransformForward, table.out()));
    const auto c = columnsOf(table);
    Ref<ISpatialReference> reference, told;
    check(polynomial.get_SpatialReference(reference.out()));
    const bool isKnown = systemOf(reference.get()).isKnown();
    const Box2 there = edited.extentThrough(polynomial);

    std::string before;
    const bool wasThere = readFileIfThere(worldFile, before);
    const auto takeBack = [&] {
        wasThere ? replaceFile(worldFile, before) : removeFile(worldFile);
        RasterSource::open(path)->refresh();
    };
    replaceFile(worldFile, worldFileText({c[0][1], c[0][2], c[0][0], c[1][1], c[1][2], c[1][0]}, edited.nativeExtent(),
                                         columns, rows));
    try {
        if (isKnown) check(edited.dataset.query<IGeoDatasetSchemaEdit>()->AlterSpatialReference(reference.get()));
        RasterSource::open(path)->refresh();
        Ref<IEnvelope> extent;
        check(edited.dataset->get_Extent(extent.out()));
        check(edited.dataset->get_SpatialReference(told.out()));
        const double near = 0.01 * there.width() / columns;
        const Box2 now = boxOf(extent.get());
        if (now.grown(near, near).holds(there) && there.grown(near, near).holds(now) &&
            systemOf(told.get()).isKnown() == isKnown)
            return true;
    } catch (...) {  // numbers without what they are measured in would be a wrong place
        takeBack();
        throw;
    }
    takeBack();
    return false;
}

// The chain of a function raster, with this way to the map as its outermost function.
Ref<IFunctionTemplate> placedChain(IFunctionRasterDataset& dataset, IGeodataXform* xform) {
    FunctionChain chain;
    check(dataset.get_Function(chain.function.out()));
    check(dataset.get_FunctionArguments(chain.arguments.out()));
    check(dataset.get_Properties(chain.properties.out()));
    const auto arguments = create<IRasterFunctionArguments>(classes::GeometricFunctionArguments);
    if (chain.arguments.query<IGeometricFunctionArguments>()) {  // it has one: the new way takes the place of the old
        Ref<IStringArray> names;
        check(chain.arguments->get_Names(names.out()));
        for (const std::string& name : valuesOf(names.get())) {
            Variant value;
            check(chain.arguments->GetValue(Bstr(name), value.out()));
            check(arguments->PutValue(Bstr(name), value.get()));
        }
    } else {
        Ref<IFunctionTemplate> below;
        check(dataset.get_Template(below.out()));
        check(arguments->PutValue(Bstr("Raster"), Variant(Ref<IUnknown>(below)).get()));
        chain.function = create<IUnknown>(classes::GeometricFunction);
    }
    const auto place = arguments.query<IGeometricFunctionArguments>();
    check(place->putref_GeodataXform(xform));
    check(place->put_CombineXform(VARIANT_FALSE));
    return newTemplate({chain.function, arguments, chain.properties});
}

// A function raster that was read from a file is stored there before it changes.
void storeInChain(const Ref<IFunctionRasterDataset>& chain, IGeodataXform* xform) {
    const Ref<IFunctionTemplate> placed = placedChain(*chain, xform);
    const auto dataset = chain.query<IRasterDataset2>();
    Bstr path;
    check(dataset->get_CompleteName(path.out()));
    if (isFunctionFile(path.str())) {
        writeFunctionFile(path.str(), placed.get());
        check(dataset->OpenFromFile(path));
    } else {
        check(chain->Init(placed.get(), nullptr));
    }
}

}  // namespace

HRESULT storeGeoreference(IRaster* raster) {
    const EditedRaster edited(raster);
    Ref<IRasterDataset> dataset;
    check(edited.raster->get_RasterDataset(dataset.out()));
    const auto schema = dataset.query<IGeoDatasetSchemaEdit2>();
    if (const auto computed = dataset.query<IFunctionRasterDataset>()) {
        const Ref<IGeodataXform> whole = TransformChain::of(raster).whole();
        VARIANT_BOOL can = VARIANT_FALSE;  // an image of a catalog keeps its place there
        if (schema) check(schema->get_CanAlterGeodataXform(&can));
        if (can) check(schema->AlterGeodataXform(whole.get()));
        else storeInChain(computed, whole.get());
        return S_OK;
    }
    if (!edited.dataset || !schema) return S_FALSE;
    const TransformChain chain = TransformChain::of(raster);

    Ref<IRasterBand> band;
    int32_t columns = 0, rows = 0;
    check(dataset.query<IRasterBandCollection>()->Item(0, band.out()));
    check(band.query<IRasterProps>()->get_Width(&columns));
    check(band.query<IRasterProps>()->get_Height(&rows));
    const auto polynomial = chain.steps.size() == 1 ? chain.steps[0].query<IPolynomialXform>() : nullptr;
    int32_t order = 0;
    if (polynomial) check(polynomial->get_Order(&order));
    // Whoever warps the image again begins with its control points, which a world file has no room for.
    Ref<IPointCollection> source, target;
    const bool hasPoints = polynomial && polynomial->GetControlPoints(source.out(), target.out()) == S_OK;

    Bstr path;
    check(dataset->get_CompleteName(path.out()));
    const std::string worldFile = worldFileOf(bstrToUtf8(path));
    if (order == 1 && !hasPoints && !worldFile.empty() && hasNoPlace(edited, columns, rows) &&
        storeInWorldFile(path.str(), worldFile, edited, *polynomial, columns, rows))
        return S_OK;
    check(schema->AlterGeodataXform(chain.whole().get()));
    if (const auto reopening = dataset.query<IRasterDataset4>()) check(reopening->Reopen());
    return S_OK;
}

}  // namespace vexa
