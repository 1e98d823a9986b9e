// The command "GenerateRaster": writes a tile into an existing dataset, or returns it as a block. On request it returns
// statistics or unique values of the tile, which the caller merges with those of other tiles.
#include <vexa/statistics.h>

#include "command/commander.h"
#include "command/holes.h"
#include "command/tile_job.h"
#include "platform/com/activation.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/scoped_settings.h"
#include "platform/raster_store/value_scale.h"
#include "platform/raster_store/write_claim.h"

#include <algorithm>

namespace vexa {
namespace {

// Collects statistics or unique values block by block, if the command asks for them.
class Counts {
public:
    // `alone`: nothing is written, only statistics are computed. Then there is time for covariances between bands.
    Counts(const Args& args, int32_t bands, bool alone)
        : covariances_(alone && bands > 1 ? VARIANT_TRUE : VARIANT_FALSE) {
        const bool statistics = args.flag("ComputeStatistics");
        if (!statistics && !args.flag("ComputeUniqueValues")) return;
        if (!statistics) {
            values_ = create<IUniqueValues>(classes::UniqueValues);
            return;
        }
        bands_ = newArray();
        for (int32_t i = 0; i < bands; ++i) {
            const auto one = create<IStatsHistogram3>(classes::StatsHistogram);
            if (covariances_) check(one->SetCovarianceCount(bands));
            check(bands_->Add(one.get()));
        }
    }
    void add(IPixelBlock* block) const {
        if (bands_)
            check(create<IRasterCalcStatsHistogramImpl>(classes::RasterCalcStatsHistogram)
                      ->ComputeFromPixelBlockEx(block, VARIANT_TRUE, covariances_, bands_.get()));
        if (values_)
            check(create<IRasterCalcUniqueValues3>(classes::RasterCalcUniqueValues)
                      ->AddFromPixelBlock(block, 0, values_.get()));
    }
    Ref<IUnknown> counter() const { return bands_ ? Ref<IUnknown>(bands_) : Ref<IUnknown>(values_); }

private:
    const VARIANT_BOOL covariances_;
    Ref<IArray> bands_;
    Ref<IUniqueValues> values_;
};

rstPixelType typeOf(const Ref<IRaster>& raster) {  // a type that holds the values of all bands
    rstPixelType type{};
    check(raster.query<IRasterProps>()->get_PixelType(&type));
    return type;
}

Ref<IPixelBlock> readWhole(const Ref<IRaster>& raster) {
    const GridGeometry grid = gridOf(raster.get());
    return readBlock(pixelsOf(raster.get()), {0, 0, grid.columns, grid.rows}, typeOf(raster));
}

// Reads and counts in blocks that fit into the processor's cache.
void countAll(const Ref<IRaster>& raster, const Counts& counts) {
    const GridGeometry grid = gridOf(raster.get());
    const SourceBands pixels = pixelsOf(raster.get());
    const rstPixelType type = typeOf(raster);
    RasterStatusHelper status;
    status.FireStart(int64_t{grid.columns} * grid.rows, messageText(message::computingStatistics));
    forEachTile(grid.columns, grid.rows, 1024, 256, [&](int32_t x, int32_t y, int32_t columns, int32_t rows) {
        counts.add(readBlock(pixels, {x, y, columns, rows}, type).get());
        status.FireSteps(int64_t{columns} * rows);
    });
}

// `keepsOld`: where the raster has NoData, the output keeps its pixels.
void writeInto(const OutputTile& output, const Ref<IRaster>& raster, const Counts& counts, bool keepsOld) {
    setGrid(raster.get(), output.grid);
    const SourceBands pixels = storedAs(pixelsOf(raster.get()), *output.file);
    // Writes whole blocks of the output, since a compressed block that two parts share would be compressed twice.
    const auto info = output.file->info();
    const BandInfo& band = info->bands[0];
    const auto blocksIn = [](int64_t most, int64_t block) {
        return std::max<int64_t>(1, (most + block - 1) / block) * block;
    };
    const CellWindow& outputCells = output.cells;
    const int64_t maxCells =
        // Fewer pixels at a time for files with many bands.
        (1 << 28) / (int64_t{bytesPerPixel(output.type)} * std::ssize(output.bands));
    const int64_t partColumns = blocksIn(std::min<int64_t>({outputCells.columns, 2048, maxCells / band.blockHeight}),
                                         band.blockWidth),
                  partRows =
                      blocksIn(std::min<int64_t>({outputCells.rows, 512, maxCells / partColumns}), band.blockHeight);
    const uint64_t losses = output.file->losses();
    RasterStatusHelper status;
    status.FireStart(outputCells.columns * outputCells.rows, messageText(message::generatingRaster));
    CellWindow part;
    for (part.row = outputCells.row; part.row < outputCells.row + outputCells.rows; part.row += part.rows) {
        part.rows = std::min(partRows - part.row % partRows, outputCells.row + outputCells.rows - part.row);
        for (part.column = outputCells.column; part.column < outputCells.column + outputCells.columns;
             part.column += part.columns) {
            part.columns = std::min(partColumns - part.column % partColumns,
                                    outputCells.column + outputCells.columns - part.column);
            const Ref<IPixelBlock> block = readBlock(pixels, part, output.type);
            const std::vector<Plane> planes = planesOf(block.get());
            const auto isEmpty = [](const Plane& plane) { return !plane.mask.anyValid(); };
            const auto isFull = [](const Plane& plane) { return plane.mask.allValid(); };
            const bool isNeeded = !keepsOld || !std::ranges::all_of(planes, isEmpty);
            const bool needsOld = keepsOld && !std::ranges::all_of(planes, isFull);
            std::optional<WriteTurn> turn;
            // Full parts wait, too: others that keep old cells would write these over them.
            if (keepsOld && isNeeded) turn.emplace(output.file->path());
            if (needsOld && (isNeeded || counts.counter())) output.fillHoles(planes, part);
            output.keepValid(planes);
            counts.add(block.get());
            if (isNeeded) output.write(part, planes);
            if (turn) output.file->flush(losses);
            status.FireSteps(part.columns * part.rows);
        }
    }
    output.file->flush(losses);  // reports a full disk as this command's failure, not later when the file is closed
}

HRESULT generateRaster(const Args& args, Variant& result) {
    ScopedRasterEnvironmentSetting settings("AllowMaxBundleDownload", args.flag("AllowMaxBundleDownload"));
    if (const auto heights = args.object<IUnknown>("_DEM")) settings.PutProperty("_DEM", Variant(heights));
    const std::string target = args.text("OutputURI");
    const Ref<IRaster> raster = rasterOfTile(args);
    if (target.empty()) {
        result = Variant(readWhole(raster));
        return S_OK;
    }
    leaveOut(raster.get(), args.value("IgnoreValues").list<double>());
    int32_t bands = 0;
    check(raster.query<IRasterImpl>()->get_BandCount(&bands));
    const Counts counts(args, bands, target == "*");
    if (target == "*") {
        if (counts.counter()) countAll(raster, counts);
        result = counts.counter() ? Variant(counts.counter()) : Variant(readWhole(raster));
        return S_OK;
    }
    if (const auto output = outputOfTile(args)) {
        if (std::ssize(output->bands) != bands)
            fail(E_INVALIDARG, "The output has another number of bands than the source.");
        writeInto(*output, raster, counts, args.text("Options") == "NOFILL=1");
    }
    if (counts.counter()) result = Variant(counts.counter());
    return S_OK;
}
CommandHandler generating{"GenerateRaster", &generateRaster, tileArguments,
                          "[OutputURI:text ComputeStatistics:flag ComputeUniqueValues:flag IgnoreValues:numbers "
                          "AllowMaxBundleDownload:flag _DEM Options:text]"};

}  // namespace
}  // namespace vexa
