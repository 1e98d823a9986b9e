// The object with which hosts generate, measure and merge rasters tile by tile. It only holds settings; every run
// starts anew.
#include <vexa/generation.h>
#include <vexa/xforms.h>

#include "learning/generate/fill_tiles.h"
#include "learning/generate/measure_tiles.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/raster_store/raster_input.h"

#include <algorithm>

namespace vexa {
namespace {

// Raises an error instead of returning null, so the methods below call it inside guarded, as they
// must answer with an HRESULT.
Ref<IRasterDataset> datasetOf(IUnknown* object) {
    const auto dataset = openedInput(Variant(Ref(object))).query<IRasterDataset>();
    if (!dataset) fail(E_INVALIDARG, "The source is no dataset, so no tiles can be made of it.");
    return dataset;
}

Ref<IEnvelope> extentOf(IUnknown* object) {  // null: the whole raster
    const auto extent = queryAs<IEnvelope>(object);
    // An object of another kind is an error. Taken as null, it would silently extend the run to
    // the whole raster.
    if (object && !extent) fail(E_INVALIDARG, "The extent is no envelope.");
    return extent;
}

// The properties only fill settings_, which the methods that do the work pass on. Settings
// therefore stay in force from one run to the next: a host that has set "_Fill_" in the options
// must reset it before it generates a whole raster again.
class GenerateRasterHelper final : public Object<GenerateRasterHelper, IGenerateRasterHelper, ILogSupport> {
public:
    static constexpr Guid clsid = classes::GenerateRasterHelper;
    static constexpr auto className = "GenerateRasterHelper";
    static constexpr bool raisesErrors = true;

    HRESULT Generate(IUnknown* input, IUnknown* extent, IUnknown* output, ITrackCancel* cancel) override {
        if (!input || !output) return E_INVALIDARG;
        return guarded([&] {
            // The empty last member means that there is no mosaic operator, so the tiles replace
            // the output's pixels.
            fillTiles(settings_, {datasetOf(input), datasetOf(output), extentOf(extent), {}}, cancel);
        });
    }

    PROPERTY(int32_t, InstanceCount, settings_.workers.count);
    HRESULT get_CommanderOptions(IUnknown** options) override { return give(options, settings_.workers.options); }
    // Another options object also drops the executor, so a host must set the options first and its
    // commander afterwards. Setting the same object again changes nothing and keeps the commander.
    HRESULT putref_CommanderOptions(IUnknown* options) override {
        if (sameObject(options, settings_.workers.options.get())) return S_OK;
        settings_.workers.executor = nullptr;
        return keep(settings_.workers.options, options);
    }
    HRESULT get_BundleFactor(int32_t* blocks) override { return give(blocks, settings_.factor); }
    HRESULT put_BundleFactor(int32_t blocks) override {
        return blocks < 1 ? E_INVALIDARG : keep(settings_.factor, blocks);
    }
    PROPERTY(int32_t, ResamplingType, settings_.resampling);
    // With a level of 0 or more, Generate builds pyramids from the output's own pixels and ignores
    // the extent; input and output must then be the same file. A negative level fills tiles.
    // Mosaic fills tiles at any level, as it passes an operator.
    PROPERTY(int32_t, LOD, settings_.level);
    PROPERTY(VARIANT_BOOL, ComputeStatistics, settings_.statistics);
    HRESULT get_Commander(IUnknown** commander) override {
        return give(commander, settings_.workers.executor.query<ICommandRunner>());
    }
    // Shares one field with DistributedCommander, so the property that was set last counts for
    // both.
    HRESULT put_Commander(IUnknown* commander) override {
        return keep(settings_.workers.executor, queryAs<ICommandExecution>(commander));
    }
    HRESULT get_DistributedCommander(IUnknown** commander) override {
        return give(commander, settings_.workers.executor);
    }
    HRESULT putref_DistributedCommander(IUnknown* commander) override { return put_Commander(commander); }
    PROPERTY_OBJECT(IUnknown, TemplateRasterInfo, settings_.shape);
    PROPERTY(int32_t, BundleScale, settings_.scale);
    // Creates the set when it is first asked for, so that a host has something to put its options
    // into without making a set itself.
    HRESULT get_Options(IPropertySet** options) override {
        if (!options) return E_POINTER;
        return guarded([&] {
            if (!settings_.options) settings_.options = newPropertySet();
            return give(options, settings_.options);
        });
    }
    HRESULT putref_Options(IPropertySet* options) override { return keep(settings_.options, options); }
    // fillTiles adds a message to this log for a tile that failed, also if a later pass may still
    // fill it.
    HRESULT putref_Log(IUnknown* log) override { return keep(settings_.log, queryAs<ILog>(log)); }

    HRESULT ComputeStatisticsHistogram(IUnknown* raster, IUnknown* extent, int32_t skipX, int32_t skipY,
                                       VARIANT ignoreValues, ITrackCancel* cancel) override {
        if (!raster) return E_INVALIDARG;
        return guarded([&] {
            measureTiles(
                settings_, datasetOf(raster),
                {extentOf(extent), std::max(skipX, 1), std::max(skipY, 1), Variant(ignoreValues).list<double>()},
                cancel);
        });
    }
    HRESULT BuildRasterAttributeTable(IUnknown* raster, ITrackCancel* cancel) override {
        if (!raster) return E_INVALIDARG;
        return guarded([&] { countTiles(settings_, datasetOf(raster), cancel); });
    }

    HRESULT CanMosaic(IUnknown* raster, VARIANT_BOOL* can) override {
        // Set first, so that the caller has a defined answer even if the check below raises an
        // error.
        if (can) *can = VARIANT_FALSE;
        return guarded([&] {
            const bool yes = canMosaic(queryAs<IRaster2>(raster));
            if (can) *can = yes ? VARIANT_TRUE : VARIANT_FALSE;
            // The answer is also the return value, for callers that pass no pointer. S_FALSE is a
            // success code, so a test for failure alone doesn't reveal a "no".
            return yes ? S_OK : S_FALSE;
        });
    }
    HRESULT Mosaic(IUnknown* raster, int32_t mosaicOperator, IUnknown* output, ITrackCancel* cancel) override {
        return guarded([&] {
            const auto shownRaster = queryAs<IRaster2>(raster);
            // This also covers a null raster, for which canMosaic returns false, so shownRaster
            // can be used below.
            if (!output || !canMosaic(shownRaster))
                fail(E_INVALIDARG, "Only a dataset's own pixels can be merged into another.");
            Ref<IRasterDataset> dataset;
            Ref<IEnvelope> extent;
            check(shownRaster->get_RasterDataset(dataset.out()));
            check(shownRaster.query<IRasterProps>()->get_Extent(extent.out()));
            // The source is the dataset behind the raster, not the raster itself. The raster
            // contributes only its extent: if it shows a quarter of the dataset, only the output's
            // tiles around that quarter are filled.
            fillTiles(settings_, {dataset, datasetOf(output), extent, mosaicOperator}, cancel);
        });
    }

private:
    // Mosaic reads the dataset and not the raster, so a transformation that only the raster has
    // would be lost. The raster must therefore have a plain one, or the same as its dataset.
    static bool canMosaic(const Ref<IRaster2>& raster) {
        Ref<IRasterDataset> dataset;
        Ref<IGeodataXform> xform, datasetXform;
        if (!raster) return false;
        check(raster->get_RasterDataset(dataset.out()));
        if (!dataset) return false;
        check(raster->get_GeodataXform(xform.out()));
        if (isPlain(xform)) return true;
        if (const auto placed = dataset.query<IGeoDataset2>()) check(placed->get_GeodataXform(datasetXform.out()));
        const auto clone = xform.query<IClone>();
        VARIANT_BOOL same = VARIANT_FALSE;
        // If the dataset has no transformation, or the raster's can't be compared, the answer
        // stays false.
        if (datasetXform && clone) check(clone->IsEqual(datasetXform.query<IClone>().get(), &same));
        return same;
    }
    static bool isPlain(const Ref<IGeodataXform>& xform) {  // at most a projection between references
        if (!xform || xform.query<IIdentityXform>() || xform.query<ICoordinateXform>()) return true;
        const auto chain = xform.query<ICompositeXform>();
        int32_t count = 0;
        if (!chain) return false;
        check(chain->get_Count(&count));
        // One step that isn't plain spoils the chain. Steps may be chains themselves, hence the
        // recursion; a chain without steps is plain.
        for (int32_t i = 0; i < count; ++i) {
            Ref<IGeodataXform> step;
            check(chain->get_Xform(i, step.out()));
            if (!isPlain(step)) return false;
        }
        return true;
    }

    TileSettings settings_;
};
REGISTER_CLASS(GenerateRasterHelper);

}  // namespace
}  // namespace vexa
