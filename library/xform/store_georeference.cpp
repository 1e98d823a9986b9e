#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/function_rasters/function_file.h"
#include "platform/geometry/extent_through.h"
#include "platform/raster_core/grid_geometry.h"
#include "platform/raster_core/raster_settings.h"
#include "platform/raster_store/dataset_files.h"
#include "platform/raster_store/georeference/georeference_files.h"
#include "platform/raster_store/path_tests.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_source.h"
#include "platform/raster_store/georeference/world_file.h"
#include "xform/file_place.h"
#include "xform/geometry_edits.h"

namespace vexa {
namespace {

constexpr std::array<double, 6> plainPixels{-0.5, 1, 0, 0.5, 0, -1};

// Whether the file isn't georeferenced yet: its map coordinates are its pixels. Some hosts tell its reference first. Only
// this system knows the place that bent control points gave it.
bool hasNoPlace(const EditedRaster& edited, const RasterInfo& file) {
    Ref<ISpatialReference> reference;
    check(edited.dataset->get_SpatialReference(reference.out()));
    const Box2 box = edited.nativeExtent();
    const TransformChain own = edited.ownChain();
    const bool hasOwnPoints = !file.transform && file.groundPoints.empty() && own.steps.size() == 1 &&
                              hasControlPoints(own.steps.front().get());
    return (!file.transform || !systemOf(reference.get()).isKnown()) && (own.steps.empty() || hasOwnPoints) &&
           box.width() == file.columns && box.height() == file.rows && std::fabs(box.xMin) <= 0.5 &&
           std::fabs(box.yMax) <= 0.5;
}

// Whether the chain begins with a step back to plain pixel coordinates. Scans that were georeferenced by control points
// have one: the file holds an affine georeference that all programs read, and the companion holds this step and the
// points. Without the points the scan is in pixel coordinates again, and has the reference of this step.
bool isBackToPixels(const TransformChain& chain, const RasterInfo& file) {
    if (!file.transform || chain.steps.empty() || hasControlPoints(chain.steps.front().get())) return false;
    const auto place = sixNumbersOf(chain.steps.front().get(), file.grid());
    return place && areSamePlace(*place, plainPixels, file.columns, file.rows);
}

// Sensor models are excluded: their chains begin with such a step, too, but their files have a georeference of their
// own.
bool isPlacedByPoints(const TransformChain& own, const RasterInfo& file) {
    const Ref<IGeodataXform> xform = own.combinedXform();
    return isBackToPixels(own, file) && hasControlPoints(xform.get()) && !innerXform<ISensorXform>(xform.get());
}

// Stores the georeference where all programs look for it: in a world file, or in the file itself (or GDAL's companion)
// if the format ignores world files. Returns the rest, which must be stored in the companion of this system; null if
// there is none.
Ref<IGeodataXform> storeForAll(RasterSource& file, const std::string& worldFile, const GridGeometry& cells,
                               const TransformChain& chain, const std::array<double, 6>& place,
                               ISpatialReference* formerReference) {
    const Ref<IGeodataXform> xform = chain.combinedXform();
    const SpatialReference reference = systemOf(lastReferenceOf(*xform).get());
    std::string before;
    const bool wasThere = readFileIfThere(worldFile, before);
    const auto takeBack = [&] {
        if (worldFile.empty()) return;
        wasThere ? replaceFile(worldFile, before) : removeFile(worldFile);
        file.refresh();
    };
    if (!worldFile.empty()) {
        replaceFile(worldFile, worldFileText(place));
        file.refresh();
    }
    const bool isRead =
        file.info()->transform && areSamePlace(*file.info()->transform, place, cells.columns, cells.rows);
    if (isRead) {
        try {
            if (reference.isKnown()) file.setReference(reference);
        } catch (...) {  // without a reference the numbers would be a wrong georeference
            takeBack();
            throw;
        }
    } else {
        takeBack();
        // A georeference by points must be removable, which file headers don't always allow.
        if (!hasControlPoints(xform.get())) {
            if (reference.isKnown()) file.setReference(reference);
            try {
                FilePlace{reference, place, {}, {}}
                    .inFormat(formatNamed(file.info()->driver), cells.columns, cells.rows)
                    .writeInto(file);
            } catch (const Failure& failure) {
                if (failure.code() != E_NOTIMPL) throw;
            }
        }
    }
    const auto info = file.info();
    Ref<IGeodataXform> left = transformForCompanion(*info, xform.get(), cells, true);
    if (!left || !info->transform || info->grid() != cells) return left;
    TransformChain whole = chain;
    whole.steps.insert(whole.steps.begin(), affineXform({}, formerReference));
    return whole.combinedXform();
}

// Removes the georeference of a scan when its control points are gone, or when they don't give an affine transform.
void forgetPlace(RasterSource& file, const std::string& worldFile, const SpatialReference& formerReference) {
    removeFile(worldFile);
    file.refresh();
    if (file.info()->transform) file.setTransform(plainPixels);
    // If only a .prj file told the reference, it is ignored by now, and there is nothing to remove.
    if (file.info()->reference != formerReference) file.setReference(formerReference);
}

// The chain of a function raster with this transform as its outermost function.
Ref<IFunctionTemplate> placedChain(IFunctionRasterDataset& dataset, IGeodataXform* xform) {
    FunctionChain chain;
    check(dataset.get_Function(chain.function.out()));
    check(dataset.get_FunctionArguments(chain.arguments.out()));
    check(dataset.get_Properties(chain.properties.out()));
    const auto arguments = create<IRasterFunctionArguments>(classes::GeometricFunctionArguments);
    // Replaces the transform of the present outermost function.
    if (chain.arguments.query<IGeometricFunctionArguments>()) {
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

// Stores the transform in the chain. If the chain was read from a function file, the file is written, too.
void storeInChain(const Ref<IFunctionRasterDataset>& chain, IGeodataXform* xform) {
    const Ref<IFunctionTemplate> placedTemplate = placedChain(*chain, xform);
    const auto dataset = chain.query<IRasterDataset2>();
    Bstr path;
    check(dataset->get_CompleteName(path.out()));
    if (isFunctionFile(path.str())) {
        writeFunctionFile(path.str(), placedTemplate.get());
        check(dataset->OpenFromFile(path));
    } else {
        check(chain->Init(placedTemplate.get(), nullptr));
    }
}

}  // namespace

HRESULT storeGeoreference(IRaster* raster) {
    const EditedRaster editedRaster(raster);
    Ref<IRasterDataset> dataset;
    check(editedRaster.raster->get_RasterDataset(dataset.out()));
    const auto schema = dataset.query<IGeoDatasetSchemaEdit2>();
    if (const auto computed = dataset.query<IFunctionRasterDataset>()) {
        const Ref<IGeodataXform> whole = TransformChain::of(raster).combinedXform();
        VARIANT_BOOL can = VARIANT_FALSE;  // an image of a catalog stores its georeference there
        if (schema) check(schema->get_CanAlterGeodataXform(&can));
        if (can) check(schema->AlterGeodataXform(whole.get()));
        else storeInChain(computed, whole.get());
        return S_OK;
    }
    if (!editedRaster.dataset || !schema) return S_FALSE;
    TransformChain chain = TransformChain::of(raster);

    Bstr path;
    check(dataset->get_CompleteName(path.out()));
    Ref<IGeodataXform> left = chain.combinedXform();
    const std::shared_ptr<RasterSource> file = IsSubDataset(path.str()) ? nullptr : fileBehind(dataset);
    const bool wasPlacedHere = file && isPlacedByPoints(editedRaster.ownChain(), *file->info()) &&
                               (chain.steps.empty() || isBackToPixels(chain, *file->info()));
    if (wasPlacedHere || (file && !chain.steps.empty() && hasNoPlace(editedRaster, *file->info()))) {
        const std::string worldFile = worldFileOf(path.str());
        Ref<ISpatialReference> formerReference;
        if (wasPlacedHere) check(editedRaster.ownChain().steps.front()->get_SpatialReference(formerReference.out()));
        else if (file->info()->reference.isKnown()) formerReference = newReference(file->info()->reference);
        GridGeometry cells = file->info()->grid();
        if (wasPlacedHere) cells = {-0.5, 0.5, 1, 1, cells.columns, cells.rows};
        if (wasPlacedHere && !chain.steps.empty()) chain.steps.erase(chain.steps.begin());
        const auto place = chain.steps.empty() ? std::nullopt : sixNumbersOf(chain.combinedXform().get(), cells);
        if (place) left = storeForAll(*file, worldFile, cells, chain, *place, formerReference.get());
        else if (wasPlacedHere) {
            forgetPlace(*file, worldFile, systemOf(formerReference.get()));
            left = chain.combinedXform();
        }
    }
    if (left) {
        check(schema->AlterGeodataXform(left.get()));
    } else if (wasPlacedHere) {  // storing an identity would put the scan into pixel coordinates
        storeXform(*file->info(), nullptr);
        file->refresh();
    }
    if (const auto place = editedRaster.raster.query<IRasterSettings>()) {
        RasterSettings said;  // its transform is the dataset's now, which may begin in other coordinates
        check(place->GetSettings(&said));
        said.xform.reset();
        check(place->PutSettings(said));
    }
    if (!left) return S_OK;
    if (const auto reopening = dataset.query<IRasterDataset4>()) check(reopening->Reopen());
    return S_OK;
}

}  // namespace vexa
