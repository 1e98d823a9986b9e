// One tile of a raster: into a dataset that is there, or into memory. On request with what its pixels add up to, which
// the caller merges with that of the other tiles.
#include <vexa/pixel_filter.h>
#include <vexa/pixel_filters.h>
#include <vexa/statistics.h>

#include "command/commander.h"
#include "command/holes.h"
#include "command/tile_job.h"
#include "platform/com/activation.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/scoped_settings.h"

namespace vexa {
namespace {

// Counts what passes through, a block at a time; nothing when nobody asked for it.
class Counts {
public:
    Counts(const Args& args, int32_t bands) {
        const bool statistics = args.flag("ComputeStatistics");
        if (!statistics && !args.flag("ComputeUniqueValues")) return;
        const auto counter = create<IStatsHistogramFilter>(classes::StatsHistogramFilter);
        if (statistics) {
            const Ref<IArray> all = newArray();
            for (int32_t i = 0; i < bands; ++i) {
                const auto one = create<IStatsHistogram3>(classes::StatsHistogram);
                check(one->SetCovarianceCount(bands));
                check(all->Add(one.get()));
            }
            check(counter->putref_StatsHistograms(all.get()));
            found_ = all;
        } else {
            const auto values = create<IUniqueValues>(classes::UniqueValues);
            check(counter->putref_UniqueValues(values.get()));
            found_ = values;
        }
        filter_ = counter.query<IPixelFilter>();
    }
    void add(IPixelBlock* block) const {
        if (filter_) check(filter_->Filter(block));
    }
    const Ref<IUnknown>& found() const { return found_; }

private:
    Ref<IPixelFilter> filter_;
    Ref<IUnknown> found_;
};

Ref<IPixelBlock> readWhole(const Ref<IRaster>& raster) {
    const auto properties = raster.query<IRasterProps>();
    int32_t width = 0, height = 0;
    rstPixelType type{};
    check(properties->get_Width(&width));
    check(properties->get_Height(&height));
    check(properties->get_PixelType(&type));
    return readBlock(pixelsOf(raster.get()), 0, 0, width, height, type);
}

void writeInto(const OutputTile& output, const Ref<IRaster>& raster, const Counts& counts) {
    setGrid(raster.get(), output.grid);
    const SourceBands pixels = pixelsOf(raster.get());
    // Whole blocks of the output: one that two tiles share is packed twice.
    const auto info = output.file->info();
    const auto blocksIn = [](int32_t most, int32_t block) { return std::max(1, (most + block - 1) / block) * block; };
    const int32_t wide = blocksIn(std::min(output.grid.columns, 2048), info->bands[0].blockWidth),
                  high = blocksIn(std::min(output.grid.rows, 512), info->bands[0].blockHeight);
    const uint64_t losses = output.file->losses();
    RasterStatusHelper status;
    status.FireStart(int64_t{output.grid.columns} * output.grid.rows, messageText(738));
    for (int32_t y = 0, rows; y < output.grid.rows; y += rows) {
        rows = std::min(high - (output.row + y) % high, output.grid.rows - y);
        for (int32_t x = 0, columns; x < output.grid.columns; x += columns) {
            columns = std::min(wide - (output.column + x) % wide, output.grid.columns - x);
            const Ref<IPixelBlock> block = readBlock(pixels, x, y, columns, rows, output.type);
            counts.add(block.get());
            output.file->write(1, output.column + x, output.row + y, planesOf(block.get()));
            status.FireSteps(int64_t{columns} * rows);
        }
    }
    output.file->flush(losses);  // a full disk is this command's failure, and not that of whoever closes the file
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
    const Counts counts(args, bands);
    if (target == "*") {
        const Ref<IPixelBlock> block = readWhole(raster);
        counts.add(block.get());
        result = counts.found() ? Variant(counts.found()) : Variant(block);
        return S_OK;
    }
    if (const auto output = outputOfTile(args)) {
        if (output->bands != bands) fail(E_INVALIDARG, "The output has another number of bands than the source.");
        writeInto(*output, raster, counts);
    }
    if (counts.found()) result = Variant(counts.found());
    return S_OK;
}
CommandHandler generating{"GenerateRaster", &generateRaster, tileArguments,
                          "[OutputURI:text ComputeStatistics:flag ComputeUniqueValues:flag IgnoreValues:numbers "
                          "AllowMaxBundleDownload:flag _DEM]"};

}  // namespace
}  // namespace vexa
