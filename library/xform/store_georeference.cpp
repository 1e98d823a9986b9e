#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/function_rasters/function_file.h"
#include "platform/geometry/extent_through.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/raster_settings.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/raster_source.h"
#include "platform/raster_store/world_file.h"
#include "xform/file_place.h"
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

// Where all programs look: into a world file, or else, where the format passes that over, into the file or what GDAL keeps
// beside it. What is left for our companion is the answer; null: nothing.
Ref<IGeodataXform> storeForAll(const std::string& path, const std::string& worldFile, const EditedRaster& edited,
                               IGeodataXform& way) {
    const std::shared_ptr<RasterSource> file = RasterSource::open(path);
    const GridGeometry cells = file->info()->grid();
    const auto place = sixNumbersOf(&way, cells);
    if (!place) return Ref(&way);
    const Ref<ISpatialReference> reference = lastReferenceOf(way);
    const bool isKnown = systemOf(reference.get()).isKnown();
    const auto left = [&] {
        file->refresh();
        return untoldWay(*file->info(), &way, cells);
    };

    std::string before;
    const bool wasThere = readFileIfThere(worldFile, before);
    const auto takeBack = [&] {
        if (worldFile.empty()) return;
        wasThere ? replaceFile(worldFile, before) : removeFile(worldFile);
        file->refresh();
    };
    if (!worldFile.empty()) replaceFile(worldFile, worldFileText(*place));
    try {
        if (isKnown) check(edited.dataset.query<IGeoDatasetSchemaEdit>()->AlterSpatialReference(reference.get()));
        if (!left()) return nullptr;
    } catch (...) {  // numbers without what they are measured in would be a wrong place
        takeBack();
        throw;
    }
    takeBack();
    try {
        FilePlace{systemOf(reference.get()), place, {}, {}}
            .in(formatNamed(file->info()->driver), cells.columns, cells.rows)
            .tellIn(*file);
    } catch (const Failure& failure) {
        if (failure.code() != E_NOTIMPL) throw;
    }
    return left();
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
    Bstr path;
    check(dataset->get_CompleteName(path.out()));
    const Ref<IGeodataXform> way = chain.whole();
    // Whoever warps the image again begins with its control points, which six numbers have no room for.
    Ref<IGeodataXform> left = way;
    if (!chain.steps.empty() && !hasLinks(way.get()) && hasNoPlace(edited, columns, rows))
        left = storeForAll(path.str(), worldFileOf(path.str()), edited, *way);
    if (!left) {  // the raster lies where its dataset does now
        if (const auto place = edited.raster.query<IRasterSettings>()) {
            RasterSettings said;
            check(place->GetSettings(&said));
            said.xform.reset();
            check(place->PutSettings(said));
        }
        return S_OK;
    }
    check(schema->AlterGeodataXform(left.get()));
    if (const auto reopening = dataset.query<IRasterDataset4>()) check(reopening->Reopen());
    return S_OK;
}

}  // namespace vexa
