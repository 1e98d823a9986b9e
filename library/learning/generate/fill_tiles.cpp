#include "learning/generate/fill_tiles.h"

#include <vexa/empty_raster.h>
#include <vexa/mosaic.h>

#include "command/dataset_lock.h"
#include "command/images_below.h"
#include "learning/generate/bundle_log.h"
#include "learning/generate/measure_tiles.h"
#include "platform/com/numbers.h"
#include "platform/core/messages.h"
#include "platform/geometry/objects.h"
#include "platform/mosaic/mosaic_store.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_core/raster_info_object.h"
#include "platform/raster_store/raster_input.h"
#include "raster/value_table.h"
#include "common/raster_log.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <array>
#include <cmath>
#include <filesystem>

namespace vexa {
namespace {

constexpr auto someFailed = static_cast<HRESULT>(0x80048058), noLog = static_cast<HRESULT>(0x80048059),
               tooManyFailed = static_cast<HRESULT>(0x8004805A);

// Stores the log of failed tiles in the output's key properties.
class KeptLog {
public:
    KeptLog(const Ref<IRasterDataset>& output, const TileGrid& tiles)
        : properties_(output.query<IRasterKeyProperties>()), tiles_(tiles) {}

    // Reads the log with the tile size of its own run, whatever the current settings are. Raises `noLog` if there is
    // none, or if it belongs to another raster.
    BundleLog readLog() const {
        const auto stored = value().object<IJSONObject>();
        if (!stored) fail(noLog, errorMessage(noLog));
        BundleLog log;
        try {
            log = BundleLog::fromJson(jsonOf(stored.get()));
        } catch (const Failure& failure) {
            fail(noLog, failure.text());
        }
        GridGeometry cells = log.tiles.cells;
        cells.columns = tiles_.cells.columns;
        cells.rows = tiles_.cells.rows;
        if (!(cells == tiles_.cells)) fail(noLog, "The log of failed bundles belongs to another raster.");
        log.tiles.cells = cells;
        const CellWindow all = log.tiles.allTiles();
        const std::vector<TilePlace> places = log.toFill();
        if (places.empty() || std::ranges::any_of(places, [&](const TilePlace& at) {
                return at.column >= all.columns || at.row >= all.rows;
            }))
            fail(noLog, errorMessage(noLog));
        return log;
    }
    std::optional<BundleLog> readAny() const {
        try {
            return readLog();
        } catch (const Failure& failure) {
            if (failure.code() != noLog) throw;
            return std::nullopt;
        }
    }
    void keep(const BundleLog& log) const {
        if (log.passes.back().empty()) forget();
        else if (properties_) check(properties_->SetProperty(name, Variant(newJsonObject(log.toJson()))));
    }
    void forget() const {  // a property of this name that is no BundleLog stays
        const auto stored = value().object<IJSONObject>();
        if (!stored) return;
        const Json json = jsonOf(stored.get());
        if (json.contains("type") && json["type"] == "BundleLog") check(properties_->RemoveProperty(name));
    }

private:
    Variant value() const {
        Variant value;
        if (!properties_ || failed(properties_->GetProperty(name, value.out()))) return {};
        return value;
    }

    const Bstr name{"log"};
    const Ref<IRasterKeyProperties> properties_;
    const TileGrid tiles_;
};

// For an output that workers can't open: the raster into which the calling thread writes. If it has no size yet, it
// gets the one that the caller describes.
Ref<IRaster> localOutput(const Ref<IRasterDataset>& output, const Ref<IUnknown>& description) {
    const Ref<IRaster> raster = rasterBehind(Variant(output));
    const auto properties = raster.query<IRasterProps>();
    int32_t width = 0, height = 0;
    check(properties->get_Width(&width));
    check(properties->get_Height(&height));
    VARIANT_BOOL isEmpty = VARIANT_TRUE;
    if (width > 0 && height > 0) {
        Ref<IPnt> cell;
        check(properties->MeanCellSize(cell.out()));
        const auto [x, y] = coordsOf(cell.get());
        check(create<IEmptyRasterDef>(classes::EmptyRasterDef)->IsEmptyCellSize(x, y, &isEmpty));
    }
    if (!isEmpty) return raster;
    const auto info = description.query<IRasterInfo>();
    if (!info) fail(E_PENDING, "The output has no cells yet, and nobody describes them.");
    const SourceShape shape = shapeOf(info.get());
    check(properties->put_Width(shape.grid.columns));
    check(properties->put_Height(shape.grid.rows));
    check(properties->put_Extent(newEnvelope(shape.grid.extent(), newReference(shape.reference).get()).get()));
    return raster;
}

bool hasPixelCoordinates(const SourceShape& raster) {  // without a reference or place in the map
    return !raster.reference.isKnown() && raster.grid.left == -0.5 && raster.grid.top == 0.5;
}

// An output with a geometric transformation has no regular grid in the map, so that the source is copied pixel by
// pixel. The source must have the same transformation, or its tiles would only empty the output.
void checkLiesLike(const TileFilling& job, const SourceShape& output, const Ref<IGeodataXform>& outputXform) {
    const Ref<IGeodataXform> inputXform = transformOf(job.input);
    if (!outputXform) {
        if (hasPixelCoordinates(output) != (!inputXform && hasPixelCoordinates(shapeOf(job.input))))
            fail(E_INVALIDARG, "Only one of the source and the output has a place in the map.");
        return;
    }
    VARIANT_BOOL same = VARIANT_FALSE;
    if (inputXform) check(outputXform.query<IClone>()->IsEqual(inputXform.query<IClone>().get(), &same));
    if (!same) fail(E_INVALIDARG, "The output doesn't lie upright in the map, and the source doesn't lie like it.");
}

// Whether the extents may overlap, also if their longitudes differ by 360 degrees. True if it can't be determined.
bool mayTouch(const Ref<IEnvelope>& one, const Ref<IEnvelope>& other) {
    Ref<ISpatialReference> first, second;
    check(one->get_SpatialReference(first.out()));
    check(other->get_SpatialReference(second.out()));
    const bool onEarth = first && second && systemOf(first.get()).isKnown() && systemOf(second.get()).isKnown();
    try {
        const auto degrees = onEarth ? newReference(SpatialReference::fromCode(4326)) : Ref<ISpatialReference>();
        const Box2 a = boxIn(one.get(), degrees.get()), b = boxIn(other.get(), degrees.get());
        if (!std::isfinite(a.width() + a.height() + b.width() + b.height())) return true;
        return std::ranges::any_of(std::array{0, -360, 360}, [&](int turn) {
            return (turn == 0 || onEarth) && a.touches({b.xMin + turn, b.yMin, b.xMax + turn, b.yMax});
        });
    } catch (const Failure&) {
        return true;
    }
}

void write(const Ref<IRaster>& raster, const CommandResult& result) {
    const auto block = result.value.object<IPixelBlock>();
    if (!block) return;
    rstPixelType type{};
    check(raster.query<IRasterProps>()->get_PixelType(&type));
    BlockShape shape = shapeOf(block.get());
    shape.type = type;
    const Ref<IPixelBlock> storedBlock = newPixelBlock(shape);
    Variant noData;
    const bool hasNoData = !failed(raster.query<IRasterProps>()->get_NoDataValue(noData.out()));
    for (int32_t i = 0; i < shape.planes; ++i) {
        const Plane plane = planeOf(storedBlock.get(), i);
        convertPlane(planeOf(block.get(), i), plane);
        if (const auto value = hasNoData ? noDataOf(noData, i) : std::nullopt) stepAside(plane, *value);
    }
    const Args args = result.args();
    check(raster.query<IRasterEdit>()->Write(newPnt(args.number("Column", 0), args.number("Row", 0)).get(),
                                             storedBlock.get()));
    check(raster.query<IRasterEdit>()->Refresh());
}

// Extends the area to whole blocks of the output, which are written as quickly as parts of them.
std::vector<CellWindow> blocksTouched(const Ref<IEnvelope>& extent, const TileRun& run, const SourceShape& output) {
    const TileGrid blocks{run.tiles.cells, std::max(1, output.blockWidth), std::max(1, output.blockHeight)};
    std::vector<CellWindow> parts;
    for (const Box2& box : boxesIn(extent.get(), run.reference.get(), blocks.cells.extent())) {
        const CellWindow touched = blocks.window(box);
        parts.push_back({touched.column * blocks.width, touched.row * blocks.height, touched.columns * blocks.width,
                         touched.rows * blocks.height});
    }
    return parts;
}

bool isCatalogOf(const Ref<IRasterDataset>& dataset, const std::filesystem::path& image) {
    if (!dataset.query<IMosaicDataset>()) return false;
    const auto images = MosaicStore::open(completeName(dataset.get()), Database::read).images();
    return std::ranges::any_of(images, [&](const std::filesystem::path& one) {
        std::error_code none;
        return one.filename() == image.filename() && std::filesystem::equivalent(one, image, none);
    });
}

int32_t option(const TileSettings& settings, const char* name) { return property(settings.options.get(), name, 0); }

// The source must not depend on the output, as tiles would then contain the results of earlier tiles.
void checkSource(const TileFilling& job, const std::shared_ptr<RasterSource>& file) {
    const auto isOutput = [&](const Ref<IRasterDataset>& dataset) { return file && file == fileBehind(dataset); };
    if (std::ranges::any_of(imagesBelow(job.input.get()), isOutput) || (file && isCatalogOf(job.input, file->path())))
        fail(E_INVALIDARG, "The output is the source itself, or one of the rasters that the source is made of.");
}

// The tiles of a new run: those that the given extent touches and the input's mask doesn't exclude.
std::vector<TilePlace> placesToFill(const TileSettings& settings, const TileFilling& job, const TileRun& run) {
    std::vector<TilePlace> places =
        job.mosaicOperator ? settings.placesOf(job.input, run) : placesUnmasked(job.input, run);
    if (!job.extent) return places;
    std::vector<CellWindow> wanted;
    for (const Box2& box : boxesIn(job.extent.get(), run.reference.get(), run.tiles.cells.extent()))
        wanted.push_back(run.tiles.window(box));
    std::erase_if(places, [&](const TilePlace& at) {
        return std::ranges::all_of(wanted, [&](const CellWindow& part) {
            return part.intersection({at.column, at.row, 1, 1}).isEmpty();
        });
    });
    return places;
}

bool fillsWholeOutput(const TileRun& run) {
    const auto isUncut = [&](const TilePlace& at) { return run.cellsOf(at) == run.tiles.cellsOf(at); };
    return static_cast<int64_t>(run.places.size()) == run.tiles.allTiles().columns * run.tiles.allTiles().rows &&
           std::ranges::all_of(run.places, isUncut);
}

// Raises an error if source and output don't overlap: the run would overwrite the output with NoData.
void checkSourceShowsOutput(const TileFilling& job) {
    Ref<IEnvelope> there, own;
    check(rasterBehind(Variant(job.output)).query<IRasterProps>()->get_Extent(there.out()));
    check(rasterBehind(Variant(job.input)).query<IRasterProps>()->get_Extent(own.out()));
    if (!mayTouch(there, own)) fail(E_INVALIDARG, "The source shows nothing of the output's area.");
}

// Sets the arguments that the commands of all tiles have in common.
void describeCommands(TileRun& run, const TileSettings& settings, const TileFilling& job, const TileSource& source,
                      const std::shared_ptr<RasterSource>& file, const SourceShape& output) {
    put(run, "Raster", source.value);
    if (file && property(settings.options.get(), "xf").empty()) {
        checkLiesLike(job, output, run.transform);
        if (!run.transform && !job.mosaicOperator) checkSourceShowsOutput(job);
    }
    if (file) put(run, "OutputURI", file->path());
    if (job.mosaicOperator) {
        run.command = "Mosaic";
        put(run, "MosaicOperator", *job.mosaicOperator);
    }
}

// One pass over the tiles of a run. Failed tiles are noted in the log.
class Pass {
public:
    Pass(const TileSettings& settings, BundleLog& log, size_t tolerated)
        : settings_(settings), log_(log), maxFailures_(tolerated) {
        log_.passes.emplace_back();
    }
    template<class Take> void run(const TileRun& run, const CommandOptions& terms, Take&& take) {
        runTiles(run, terms, [&](TilePlace place, size_t, CommandResult& result) {
            if (isDone(place, result)) take(result);
        });
    }
    std::vector<TilePlace> failures;
    std::string reason;  // message of the last failure

private:
    bool isDone(const TilePlace& place, CommandResult& result) {
        try {
            result.checkStatus();
            return true;
        } catch (const Failure& failure) {
            if (result.status == E_ABORT || result.status == E_CANCELLED) throw;
            if (settings_.log) settings_.log->AddMessage(2, failure.code(), Bstr(failure.text()));
            WriteRasterLog("GenerateRasterHelper::Generate: RasterCommandResult failed, status = " +
                           numberText(failure.code()) + ": " + failure.text());
            reason = failure.text();
            log_.record(place, result.status, reason);
            failures.push_back(place);
            if (failures.size() > maxFailures_) fail(tooManyFailed, failure.text());
            return false;
        }
    }

    const TileSettings& settings_;
    BundleLog& log_;
    const size_t maxFailures_;  // number of failures after which the run is aborted
};

void checkAllFilled(const TileRun& run, const std::string& reason) {
    if (run.places.empty()) return;
    WriteRasterLog("GenerateRasterHelper::Generate: failed bundle count = " + numberText(run.places.size()));
    fail(someFailed, numberText(run.places.size()) + " failed bundles. " + reason);
}

// Builds the pyramid level instead, which is made of the raster's own pixels.
void buildLevel(const TileSettings& settings, const TileFilling& job) {
    const auto file = fileBehind(job.output);
    if (!file || file != fileBehind(job.input))
        fail(E_INVALIDARG, "The output isn't the source, though a pyramid level is made of a raster's own pixels.");
    check(job.output.query<IRasterStorage>()->BuildPyramids(
        settings.halvings(), static_cast<rstResamplingTypes>(settings.resampling), nullptr, 75));
}

// One run over the tiles of an output. The steps are called in their order.
class Filling {
public:
    Filling(const TileSettings& settings, const TileFilling& job)
        : settings_(settings), job_(job), file_(fileBehind(job.output)) {
        checkSource(job_, file_);
        if (merges_ && !file_) fail(E_INVALIDARG, "The output is no file, so rasters can't be merged into it.");
        if (!file_) localRaster_ = localOutput(job_.output, settings.shape);
        shape_ = file_ ? shapeOf(*file_->info()) : pixelsOf(localRaster_.get()).shape();
        if (file_ && shapeOf(job_.input).bands.size() != shape_.bands.size())
            fail(E_INVALIDARG, "The output has another number of bands than the source.");
    }

    void chooseTiles() {
        run_ = settings_.runOver(job_.output, shape_, slicesIn(job_.input).size());
        job_.extent = extentOnTiles(job_.extent, run_);
        if (job_.extent && !property(settings_.options.get(), "ProcessFullImage", false))
            run_.parts = blocksTouched(job_.extent, run_, shape_);
        log_.tiles = run_.tiles;
        keptLog_.emplace(job_.output, run_.tiles);
        if (fillsRest_) {
            log_ = keptLog_->readLog();
            run_.tiles = log_.tiles;
            run_.places = log_.toFill();
        } else {
            run_.places = placesToFill(settings_, job_, run_);
        }
        // A run that completes another one clears what that one was to clear.
        keepsCells_ = option(settings_, "NOFILL") != 0 && !log_.clears;
        log_.clears = !keepsCells_ && !merges_;
        isWhole_ = !merges_ && fillsWholeOutput(run_);
    }

    void fill(ITrackCancel* cancel) {
        const TileSource source(job_.input);
        describeCommands(run_, settings_, job_, source, file_, shape_);
        if (keepsCells_) put(run_, "Options", "NOFILL=1");
        const TileStatistics statistics(static_cast<int32_t>(shape_.bands.size()), false);
        if (settings_.statistics && isWhole_ && file_) put(run_, "ComputeStatistics", true);
        CommandOptions terms = settings_.commandOptions(source, message::generatingRaster, cancel);
        if (file_) setProperty(terms.finish.get(), "OutputURI", file_->path());
        terms.failuresToo = retries_ > 0 || fillsRest_;
        terms.renewAfter = option(settings_, "_Recycle_");
        if (terms.renewAfter > 0) put(run_, "_RECYCLE@", terms.renewAfter);  // read by hosts' own workers

        const std::vector<TilePlace> tried = merges_ ? std::vector<TilePlace>() : run_.places;
        const std::optional<BundleLog> older = fillsRest_ || isWhole_ ? std::nullopt : keptLog_->readAny();
        // Deletes the old log. If this run ends early, far more tiles are missing than the log lists.
        if (isWhole_ && !fillsRest_) keptLog_->forget();
        const std::string reason = tryTiles(terms, statistics);
        if (older) log_.join(*older, tried);
        if (!log_.passes.empty()) keptLog_->keep(log_);
        checkAllFilled(run_, reason);
        updateFacts(statistics, cancel);
    }

private:
    // Fills the tiles, and tries those that fail again. Leaves the failed ones in the run, and returns why the last one
    // failed.
    std::string tryTiles(const CommandOptions& terms, const TileStatistics& statistics) {
        // Tiles that have failed before may all fail again: the log still tells what is missing.
        const size_t maxFailures =
            fillsRest_ ? run_.places.size() : std::max<size_t>(2, static_cast<size_t>(run_.places.size() * 0.05 + 0.5));
        std::string reason;
        for (int32_t pass = 0; pass <= retries_ && !run_.places.empty(); ++pass) {
            // Tiles that are merged need the old pixels. If the file has lost some of them, holes or zeros would
            // remain.
            if (file_ && (merges_ || keepsCells_)) file_->checkIsWhole();
            Pass currentPass(settings_, log_, maxFailures);
            currentPass.run(run_, terms, [&](const CommandResult& result) {
                statistics.add(result);
                if (localRaster_) write(localRaster_, result);
            });
            run_.places = std::move(currentPass.failures);
            reason = std::move(currentPass.reason);
        }
        return reason;
    }

    // Updates what is stored of the pixels: the counts in the attribute table, and the statistics.
    void updateFacts(const TileStatistics& statistics, ITrackCancel* cancel) {
        if (file_ && file_->info()->bands[0].hasTable)
            if (const auto counted = openValueTable(file_, 1)) counted->count();
        if (!settings_.statistics) return;
        if (isWhole_ && file_) statistics.keepWith(job_.output, 1, 1, {});
        else
            measureTiles(settings_, job_.output, {.everywhere = true},
                         cancel);  // includes pixels that were there before
    }

    const TileSettings& settings_;
    TileFilling job_;
    const std::shared_ptr<RasterSource> file_;  // null if workers can't open the output
    Ref<IRaster> localRaster_;                  // into which the calling thread writes then
    const int32_t retries_ = std::max(0, option(settings_, "_Retry_"));
    const bool fillsRest_ = option(settings_, "_Fill_") != 0, merges_ = job_.mosaicOperator.has_value();
    SourceShape shape_;
    TileRun run_;
    BundleLog log_;
    std::optional<KeptLog> keptLog_;
    bool isWhole_ = false, keepsCells_ = false;
};

}  // namespace

void fillTiles(const TileSettings& settings, const TileFilling& job, ITrackCancel* cancel) {
    if (settings.level >= 0 && !job.mosaicOperator) return buildLevel(settings, job);
    Filling filling(settings, job);
    filling.chooseTiles();
    filling.fill(cancel);
}

}  // namespace vexa
