// The object that has rasters made, measured and merged tile by tile. It only keeps settings: each run begins anew.
#include <vexa/generation.h>
#include <vexa/mosaic.h>
#include <vexa/statistics.h>
#include <vexa/xforms.h>

#include "command/new_command.h"
#include "command/pyramids_statistics.h"
#include "learning/generate/bundle_log.h"
#include "learning/generate/tile_run.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/record.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_store/raster_input.h"

#include <nlohmann/json.hpp>

#include <algorithm>

namespace vexa {
namespace {

constexpr auto someFailed = static_cast<HRESULT>(0x80048058), noLog = static_cast<HRESULT>(0x80048059),
               tooManyFailed = static_cast<HRESULT>(0x8004805A);
constexpr char logName[] = "log";  // of the key property that keeps it with the output

Ref<IRasterDataset> datasetOf(IUnknown* object) {
    const auto dataset = openedInput(Variant(Ref(object))).query<IRasterDataset>();
    if (!dataset) fail(E_INVALIDARG, "Tiles are made of datasets.");
    return dataset;
}

SourceShape shapeOf(const Ref<IRasterDataset>& dataset) {
    if (const auto file = fileBehind(dataset)) return vexa::shapeOf(*file->info());
    return pixelsOf(rasterBehind(Variant(dataset)).get()).shape();
}

// So many blocks a side; below 1 as many as make 1024 cells. Where blocks are mere lines, several are taken together.
int32_t bundleSide(int32_t block, int32_t factor, int32_t cells) {
    const int64_t one = std::max(block, 1), least = factor < 1 ? 1024 : 256;
    const int64_t side = std::max(one * std::max(factor, 1), (least + one - 1) / one * one);
    return static_cast<int32_t>(std::min<int64_t>(side, (cells + one - 1) / one * one));
}

// What the tiles of a raster have in common, merged one after the other.
class TileStatistics {
public:
    explicit TileStatistics(int32_t bands) : all_(newArray()) {
        for (int32_t i = 0; i < bands; ++i) {
            const auto one = create<IStatsHistogram3>(classes::StatsHistogram);
            check(one->SetCovarianceCount(bands));
            check(all_->Add(one.get()));
        }
    }
    void add(const CommandResult& result) const {
        if (const auto found = result.value.object<IArray>())
            check(merger_->MergeStatsHistograms(found.get(), all_.get()));
    }
    void keepWith(const Ref<IRasterDataset>& dataset, int32_t skipX, int32_t skipY,
                  const std::vector<double>& ignored) const {
        for (const auto& one : objectsOf<IStatsHistogram3>(all_.get())) {
            check(one->Finish());
            check(one->FinishCovariances());
        }
        keepStatistics(dataset, all_.get(), skipX, skipY, ignored);
    }

private:
    const Ref<IArray> all_;
    const Ref<IRasterCalcStatsHistogramImpl> merger_ =
        create<IRasterCalcStatsHistogramImpl>(classes::RasterCalcStatsHistogram);
};

class GenerateRasterHelper final : public Object<GenerateRasterHelper, IGenerateRasterHelper, ILogSupport> {
public:
    static constexpr Guid clsid = classes::GenerateRasterHelper;
    static constexpr auto className = "GenerateRasterHelper";
    static constexpr bool raisesErrors = true;

    HRESULT Generate(IUnknown* input, IUnknown* extent, IUnknown* output, ITrackCancel* cancel) override {
        if (!input || !output) return E_INVALIDARG;
        return guarded([&] { generate({}, datasetOf(input), queryAs<IEnvelope>(extent), datasetOf(output), cancel); });
    }

    PROPERTY(int32_t, InstanceCount, workers_.count);
    HRESULT get_CommanderOptions(IUnknown** options) override { return give(options, workers_.options); }
    HRESULT putref_CommanderOptions(IUnknown* options) override {
        if (sameObject(options, workers_.options.get())) return S_OK;
        workers_.executor = nullptr;
        return keep(workers_.options, options);
    }
    HRESULT get_BundleFactor(int32_t* blocks) override { return give(blocks, factor_); }
    HRESULT put_BundleFactor(int32_t blocks) override { return blocks < 1 ? E_INVALIDARG : keep(factor_, blocks); }
    PROPERTY(int32_t, ResamplingType, resampling_);
    PROPERTY(int32_t, LOD, level_);
    PROPERTY(VARIANT_BOOL, ComputeStatistics, statistics_);
    HRESULT get_Commander(IUnknown** commander) override {
        return give(commander, workers_.executor.query<ICommandRunner>());
    }
    HRESULT put_Commander(IUnknown* commander) override {
        return keep(workers_.executor, queryAs<ICommandExecution>(commander));
    }
    HRESULT get_DistributedCommander(IUnknown** commander) override { return give(commander, workers_.executor); }
    HRESULT putref_DistributedCommander(IUnknown* commander) override { return put_Commander(commander); }
    PROPERTY_OBJECT(IUnknown, TemplateRasterInfo, template_);
    PROPERTY(int32_t, BundleScale, scale_);
    HRESULT get_Options(IPropertySet** options) override {
        if (!options) return E_POINTER;
        return guarded([&] {
            if (!options_) options_ = newPropertySet();
            return give(options, options_);
        });
    }
    HRESULT putref_Options(IPropertySet* options) override { return keep(options_, options); }
    HRESULT putref_Log(IUnknown* log) override { return keep(log_, queryAs<ILog>(log)); }

    HRESULT ComputeStatisticsHistogram(IUnknown* raster, IUnknown* extent, int32_t skipX, int32_t skipY,
                                       VARIANT ignoreValues, ITrackCancel* cancel) override {
        if (!raster) return E_INVALIDARG;
        return guarded([&] {
            const auto dataset = datasetOf(raster);
            const std::vector<double> ignored = Variant(ignoreValues).list<double>();
            skipX = std::max(skipX, 1), skipY = std::max(skipY, 1);
            measure(dataset, queryAs<IEnvelope>(extent), skipX, skipY, ignored, cancel);
        });
    }
    HRESULT BuildRasterAttributeTable(IUnknown* raster, ITrackCancel* cancel) override {
        if (!raster) return E_INVALIDARG;
        return guarded([&] {
            const auto dataset = datasetOf(raster);
            const auto storage = dataset.query<IRasterStorage>();
            if (!storage) fail(E_INVALIDARG, "This kind of dataset keeps no attribute table.");
            const SourceShape shape = shapeOf(dataset);
            TileRun run = runOver(shape, factor_);
            run.places = TileGrid::listed(run.tiles.all());
            const TileSource source(dataset);
            const auto total = create<IUniqueValues3>(classes::UniqueValues);
            put(run, "Raster", source.value);
            put(run, "OutputURI", "*");
            put(run, "ComputeUniqueValues", true);
            put(run, "LOD", 0);
            runTiles(run, terms(source, 744, cancel), [&](TilePlace, CommandResult& result) {
                if (const auto found = result.value.object<IUniqueValues>()) check(total->Merge(found.get()));
            });
            check(storage->PutUniqueValues(0, total.get()));
            check(storage->Finish());
        });
    }

    HRESULT CanMosaic(IUnknown* raster, VARIANT_BOOL* can) override {
        if (can) *can = VARIANT_FALSE;
        return guarded([&] {
            const bool yes = canMosaic(queryAs<IRaster2>(raster));
            if (can) *can = yes ? VARIANT_TRUE : VARIANT_FALSE;
            return yes ? S_OK : S_FALSE;
        });
    }
    HRESULT Mosaic(IUnknown* raster, int32_t mosaicOperator, IUnknown* output, ITrackCancel* cancel) override {
        return guarded([&] {
            const auto shown = queryAs<IRaster2>(raster);
            if (!output || !canMosaic(shown))
                fail(E_INVALIDARG, "Only a dataset's own pixels can be merged into another.");
            Ref<IRasterDataset> dataset;
            Ref<IEnvelope> extent;
            check(shown->get_RasterDataset(dataset.out()));
            check(shown.query<IRasterProps>()->get_Extent(extent.out()));
            generate(mosaicOperator, dataset, extent, datasetOf(output), cancel);
        });
    }

private:
    static void put(const TileRun& run, const char* name, const Variant& value) {
        setProperty(run.common.get(), name, value);
    }
    Variant option(std::string_view name) const { return property(options_.get(), name); }

    TileRun runOver(const SourceShape& shape, int32_t factor) const {
        TileRun run;
        const GridGeometry& grid = shape.grid;
        run.tiles = {grid, bundleSide(shape.blockWidth, factor, grid.columns),
                     bundleSide(shape.blockHeight, factor, grid.rows)};
        if (property(options_.get(), "ProcessFullImage", false))
            run.tiles.width = grid.columns, run.tiles.height = grid.rows;
        run.reference = newReference(shape.reference);
        run.common = newPropertySet();
        put(run, "ResamplingType", resampling_);
        put(run, "LOD", level_ + 1);
        passOn(options_.get(), run.common.get());
        put(run, "AllowMaxBundleDownload", property(options_.get(), "_allowMaxBundleDownload_", false));
        if (const Variant value = option("xf"); !value.empty()) put(run, "xf", value);
        return run;
    }

    // Tiles in which the dataset shows something: where the caller says, or where a catalog has images.
    std::vector<TilePlace> placesOf(const Ref<IRasterDataset>& dataset, const TileRun& run) const {
        auto area = option("Boundary").object<IGeometry>();
        if (const auto catalog = dataset.query<IMosaicDataset>(); catalog && !area)
            check(catalog->get_Boundary(area.out()));
        const Shape shape = area ? shapeIn(area.get(), run.reference.get()) : Shape();
        return shape.kind == ShapeKind::polygon && !shape.isEmpty() ? run.tiles.touched(shape)
                                                                    : TileGrid::listed(run.tiles.all());
    }

    CommandTerms terms(const TileSource& source, int32_t message, ITrackCancel* cancel) const {
        CommandTerms terms = workers_.terms(source.value, source.stays, cancel);
        terms.message = messageText(message);
        if (const Variant text = option("ProgressMessage"); text.type() == VT_BSTR) terms.message = text.text();
        return terms;
    }

    void measure(const Ref<IRasterDataset>& dataset, const Ref<IEnvelope>& extent, int32_t skipX, int32_t skipY,
                 const std::vector<double>& ignored, ITrackCancel* cancel, bool everywhere = false) const {
        SourceShape shape = shapeOf(dataset);
        if (extent) {
            const CellWindow part = shape.grid.window(boxIn(extent.get(), newReference(shape.reference).get()))
                                        .common({0, 0, shape.grid.columns, shape.grid.rows});
            if (part.isEmpty()) fail(E_INVALIDARG, "The raster has no pixels in this area.");
            shape.grid = GridGeometry::divided(shape.grid.extentOf(part), static_cast<int32_t>(part.columns),
                                               static_cast<int32_t>(part.rows));
        }
        const auto coarser = [&](int32_t cells, int32_t skip) {
            return std::max(1, (cells >> std::clamp(level_ + 1, 0, 30)) / skip);
        };
        shape.grid = GridGeometry::divided(shape.grid.extent(), coarser(shape.grid.columns, skipX),
                                           coarser(shape.grid.rows, skipY));
        TileRun run = runOver(shape, factor_);
        run.places = everywhere ? TileGrid::listed(run.tiles.all()) : placesOf(dataset, run);
        const TileSource source(dataset);
        put(run, "Raster", source.value);
        put(run, "ResamplingType", static_cast<int32_t>(ResampleNearest));
        put(run, "OutputURI", "*");
        put(run, "ComputeStatistics", true);
        if (!ignored.empty()) put(run, "IgnoreValues", Variant(ignored));
        const TileStatistics statistics(static_cast<int32_t>(shape.bands.size()));
        runTiles(run, terms(source, 630, cancel), [&](TilePlace, CommandResult& result) { statistics.add(result); });
        statistics.keepWith(dataset, skipX, skipY, ignored);
    }

    static bool canMosaic(const Ref<IRaster2>& raster) {
        Ref<IRasterDataset> dataset;
        Ref<IGeodataXform> xform, own;
        if (!raster) return false;
        check(raster->get_RasterDataset(dataset.out()));
        if (!dataset) return false;
        check(raster->get_GeodataXform(xform.out()));
        if (isPlain(xform)) return true;
        check(dataset.query<IGeoDataset2>()->get_GeodataXform(own.out()));
        const auto clone = xform.query<IClone>();
        VARIANT_BOOL same = VARIANT_FALSE;
        if (own && clone) check(clone->IsEqual(own.query<IClone>().get(), &same));
        return same;
    }
    static bool isPlain(const Ref<IGeodataXform>& xform) {  // from one reference to another at most
        if (!xform || xform.query<IIdentityXform>() || xform.query<ICoordinateXform>()) return true;
        const auto chain = xform.query<ICompositeXform>();
        int32_t count = 0;
        if (!chain) return false;
        check(chain->get_Count(&count));
        for (int32_t i = 0; i < count; ++i) {
            Ref<IGeodataXform> step;
            check(chain->get_Xform(i, step.out()));
            if (!isPlain(step)) return false;
        }
        return true;
    }

    // With an operator it is merged with what the output holds.
    void generate(std::optional<int32_t> mosaicOperator, const Ref<IRasterDataset>& input, const Ref<IEnvelope>& extent,
                  const Ref<IRasterDataset>& output, ITrackCancel* cancel) const {
        const int32_t retries = std::max(0, property(options_.get(), "_Retry_", 0));
        const bool fills = property(options_.get(), "_Fill_", 0) != 0, isLogged = retries > 0 || fills;
        const auto properties = output.query<IRasterKeyProperties>();
        const SourceShape shape = shapeOf(output);
        TileRun run = runOver(shape, factor_);
        BundleLog log{run.tiles, {}};
        run.places = mosaicOperator ? placesOf(input, run) : TileGrid::listed(run.tiles.all());
        const CellWindow wanted = extent ? run.tiles.window(boxIn(extent.get(), run.reference.get())) : run.tiles.all();
        std::erase_if(run.places, [&](const TilePlace& at) {
            return wanted.common({at.column, at.row, 1, 1}).isEmpty();
        });
        if (fills) {
            log = storedLog(properties, run.tiles);
            run.tiles = log.tiles;
            run.places = log.toFill();
            const CellWindow all = run.tiles.all();
            if (run.places.empty() || std::ranges::any_of(run.places, [&](const TilePlace& at) {
                    return at.column >= all.columns || at.row >= all.rows;
                }))
                fail(noLog, errorMessage(noLog));
        }

        const TileSource source(input);
        const auto file = fileBehind(output);
        if (file && file == fileBehind(input)) {
            if (level_ < 0 || mosaicOperator) fail(E_INVALIDARG, "A raster isn't made of itself.");
            check(output.query<IRasterStorage>()->BuildPyramids(
                level_ + 1, static_cast<rstResamplingTypes>(resampling_), nullptr, 75));
            return;
        }
        put(run, "Raster", source.value);
        if (file) put(run, "OutputURI", file->path());
        if (mosaicOperator) {
            if (!file) fail(E_INVALIDARG, "Rasters are merged into files.");
            run.command = "Mosaic";
            put(run, "MosaicOperator", *mosaicOperator);
        }
        const bool isWhole = !mosaicOperator &&
                             static_cast<int64_t>(run.places.size()) == run.tiles.all().columns * run.tiles.all().rows;
        const TileStatistics statistics(static_cast<int32_t>(shape.bands.size()));
        if (statistics_ && isWhole && file) put(run, "ComputeStatistics", true);

        Ref<IRaster> written;  // by this thread, where workers can't
        if (!file) written = rasterBehind(Variant(output));
        CommandTerms how = terms(source, 738, cancel);
        if (file) setProperty(how.finish.get(), "OutputURI", file->path());
        how.failuresToo = isLogged;
        const auto forgetLog = [&] {
            Variant old;
            if (properties && !failed(properties->GetProperty(Bstr(logName), old.out())))
                check(properties->RemoveProperty(Bstr(logName)));
        };
        if (isWhole && !fills) forgetLog();  // should this run end early, the few tiles of an older one aren't all
        for (int32_t pass = 0; pass <= retries && !run.places.empty(); ++pass) {
            log.passes.emplace_back();
            const auto tolerated = std::max<size_t>(2, static_cast<size_t>(run.places.size() * 0.05 + 0.5));
            std::vector<TilePlace> failures;
            runTiles(run, how, [&](TilePlace place, CommandResult& result) {
                try {
                    result.checkStatus();
                } catch (const Failure& failure) {
                    if (result.status == E_ABORT || result.status == E_CANCELLED) throw;
                    tell(failure);
                    log.record(place, result.status, failure.text());
                    failures.push_back(place);
                    if (failures.size() > tolerated) fail(tooManyFailed, failure.text());
                    return;
                }
                statistics.add(result);
                if (written) write(written, result);
            });
            run.places = std::move(failures);
        }

        if (!run.places.empty()) {
            if (properties) check(properties->SetProperty(Bstr(logName), Variant(newJsonObject(log.toJson()))));
            fail(someFailed, numberText(run.places.size()) + " failed bundles");
        }
        if (fills) forgetLog();  // of the run that this one has made up for
        if (!statistics_) return;
        if (isWhole && file) statistics.keepWith(output, 1, 1, {});
        else measure(output, nullptr, 1, 1, {}, cancel, true);  // also of what was there
    }

    // Cut as it was then, whatever the settings of now.
    static BundleLog storedLog(const Ref<IRasterKeyProperties>& properties, const TileGrid& tiles) {
        Variant value;
        if (!properties || failed(properties->GetProperty(Bstr(logName), value.out())))
            fail(noLog, errorMessage(noLog));
        const auto stored = value.object<IJSONObject>();
        if (!stored) fail(noLog, errorMessage(noLog));
        BundleLog log;
        try {
            log = BundleLog::fromJson(jsonOf(stored.get()));
        } catch (const Failure& failure) {
            fail(noLog, failure.text());
        }
        GridGeometry cells = log.tiles.cells;
        cells.columns = tiles.cells.columns, cells.rows = tiles.cells.rows;
        if (!(cells == tiles.cells)) fail(noLog, "The log of failed bundles belongs to another raster.");
        log.tiles.cells = cells;
        return log;
    }

    void tell(const Failure& failure) const {
        if (log_) log_->AddMessage(2, failure.code(), Bstr(failure.text()));
    }

    static void write(const Ref<IRaster>& raster, const CommandResult& result) {
        const auto block = result.value.object<IPixelBlock>();
        if (!block) return;
        rstPixelType type{};
        check(raster.query<IRasterProps>()->get_PixelType(&type));
        BlockShape shape = vexa::shapeOf(block.get());
        shape.type = type;
        const Ref<IPixelBlock> stored = newPixelBlock(shape);
        for (int32_t i = 0; i < shape.planes; ++i) convertPlane(planeOf(block.get(), i), planeOf(stored.get(), i));
        const Args args = result.args();
        check(raster.query<IRasterEdit>()->Write(newPnt(args.number("Column", 0), args.number("Row", 0)).get(),
                                                 stored.get()));
        check(raster.query<IRasterEdit>()->Refresh());
    }

    Workers workers_;
    int32_t factor_ = 4, resampling_ = 0, level_ = -1, scale_ = 1;
    VARIANT_BOOL statistics_ = VARIANT_FALSE;
    Ref<IUnknown> template_;
    Ref<IPropertySet> options_;
    Ref<ILog> log_;
};
REGISTER_CLASS(GenerateRasterHelper);

}  // namespace
}  // namespace vexa
