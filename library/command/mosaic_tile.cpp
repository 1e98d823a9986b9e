// The command "Mosaic": merges a tile with the present pixels of its output. Tiles may overlap, so reading, merging and
// writing are locked as one step against other threads and processes.
#include "command/commander.h"
#include "command/new_command.h"
#include "command/tile_job.h"
#include "mosaic/overlap.h"
#include "mosaic/seams.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/convert.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/value_scale.h"
#include "platform/raster_store/write_claim.h"

#include <algorithm>
#include <optional>

namespace vexa {
namespace {

// What becomes of pixels that the output already has: `first` replaces them by the new tile, `last` keeps them.
enum class Merge : int32_t { first = 1, last, least, greatest, mean, blend, sum };

// `weights` are those of the present pixels for blending. They are empty when the tile has no seam; then the new pixels
// are kept.
template<class T>
void mergeInto(const PlaneView<T>& newPixels, const PlaneView<T>& oldPixels, Merge rule,
               const std::vector<double>& weights) {
    // A cell has one bit in the mask but may have several values side by side: with 2 elements,
    // cell 3 owns the values 6 and 7.
    const auto each = static_cast<size_t>(newPixels.elements);
    for (size_t i = 0; i < newPixels.size(); ++i) {
        // Without an old pixel the new one stays as it is, even if it is NoData.
        if (!oldPixels.mask.isValid(i)) continue;
        const bool hasOnlyOld = !newPixels.mask.isValid(i);
        for (size_t k = i * each; k < (i + 1) * each; ++k) {
            T& value = newPixels.pixels[k];
            const T oldValue = oldPixels.pixels[k];
            // Where only the old pixel is valid it is taken under every rule. `first` has no
            // branch of its own, so valid new pixels stay and old ones just fill the gaps. Mean
            // and sum are computed as double because a small type would overflow: 200 and 100 in 8
            // bits give 300 and then a mean of 150.
            if (hasOnlyOld || rule == Merge::last) value = oldValue;
            else if (rule == Merge::least) value = std::min(value, oldValue);
            else if (rule == Merge::greatest) value = std::max(value, oldValue);
            else if (rule == Merge::mean)
                value = pixelValue<T>((static_cast<double>(value) + static_cast<double>(oldValue)) / 2);
            else if (rule == Merge::blend && !weights.empty()) value = blended(value, oldValue, weights[i]);
            else if (rule == Merge::sum)
                value = pixelValue<T>(static_cast<double>(value) + static_cast<double>(oldValue));
        }
        // Set after the values were copied, so that the cell now counts as valid with its old
        // contents.
        if (hasOnlyOld) newPixels.mask.set(i);
    }
}

// Changes `fresh` in place and leaves `before` alone. Planes are paired by index and viewed with
// the same value type, so both lists need the same bands, size and pixel type.
void merge(const std::vector<Plane>& fresh, const std::vector<Plane>& before, Merge rule) {
    for (size_t i = 0; i < fresh.size(); ++i) {
        std::vector<double> weights;
        // Computed for each band by itself, since the bands' masks can differ.
        if (rule == Merge::blend) weights = seamWeights(before[i], fresh[i], 0, 0, BlendZone());
        visitPlane(fresh[i],
                   [&](auto view) { mergeInto(view, before[i].as<typename decltype(view)::Value>(), rule, weights); });
    }
}

// Reads in parts, so that the caller sees progress and can cancel.
Ref<IPixelBlock> readInParts(const SourceBands& pixels, const CellWindow& cells, rstPixelType type) {
    const auto width = static_cast<int32_t>(cells.columns), height = static_cast<int32_t>(cells.rows);
    const Ref<IPixelBlock> block = newPixelBlock({pixels.count, width, height, type});
    const std::vector<Plane> targetPlanes = planesOf(block.get());
    RasterStatusHelper status;
    status.FireStart(cells.columns * cells.rows, messageText(message::generatingRaster));
    // A window of 3000 by 600 cells is read in four parts, 2048 or 952 wide and 512 or 88 high.
    // Each is read at the window's origin plus x and y, but stored at x and y alone. The steps add
    // up to the total given to FireStart.
    forEachTile(width, height, 2048, 512, [&](int32_t x, int32_t y, int32_t columns, int32_t rows) {
        const Ref<IPixelBlock> part = readBlock(pixels, {cells.column + x, cells.row + y, columns, rows}, type);
        const std::vector<Plane> planes = planesOf(part.get());
        for (size_t i = 0; i < planes.size(); ++i) copyPart(planes[i], 0, 0, targetPlanes[i], x, y, columns, rows);
        status.FireSteps(int64_t{columns} * rows);
    });
    return block;
}

// Reads the cells of a raster; null when all of them are NoData.
Ref<IPixelBlock> tileOf(const Ref<IRaster>& raster, const CellWindow& cells, int32_t bands, rstPixelType type,
                        const PixelSource& output) {
    const SourceBands pixels = storedAs(pixelsOf(raster.get()), output);
    if (pixels.count != bands) fail(E_INVALIDARG, "The output has another number of bands than the source.");
    const Ref<IPixelBlock> block = readInParts(pixels, cells, type);
    const std::vector<Plane> planes = planesOf(block.get());
    // One valid cell in one band is enough to keep the tile. For null the callers return S_FALSE
    // and write nothing.
    const bool any = std::ranges::any_of(planes, [](const Plane& plane) { return plane.mask.countValid() > 0; });
    return any ? block : nullptr;
}

// Returns the merged tile as a block, for callers who write it themselves.
HRESULT mergedTile(const Args& args, const Ref<IRaster>& raster, Merge rule, Variant& result) {
    // Opens the output with the tile's own arguments by putting it in the place of the source, so
    // both cover the same cells. This is done in a copy, which leaves the caller's arguments
    // unchanged. Nearest keeps present pixels from being mixed with their neighbours.
    const Ref<IPropertySet> output = copyOfValues(args.set());
    setProperty(output.get(), "Raster", args.value("OutputURI"));
    setProperty(output.get(), "SourceMdDef", args.value("MdDef"));
    setProperty(output.get(), "ResamplingType", static_cast<int32_t>(ResampleNearest));
    const Ref<IRaster> there = rasterOfTile(Args(Variant(output)));
    const SourceBands storedPixels = pixelsOf(there.get());
    // Bands are counted from 1 in firstBand but from 0 in the list, so band 1 is found at index 0.
    const rstPixelType type =
        storedPixels.source->shape()->bands.at(static_cast<size_t>(storedPixels.firstBand - 1)).type;
    const GridGeometry grid = gridOf(raster.get());
    const CellWindow all{0, 0, grid.columns, grid.rows};
    const Ref<IPixelBlock> block = tileOf(raster, all, storedPixels.count, type, *storedPixels.source);
    if (!block) return S_FALSE;
    const Ref<IPixelBlock> old = readBlock(storedPixels, all, type);
    merge(planesOf(block.get()), planesOf(old.get()), rule);
    result = Variant(block);
    return S_OK;
}

HRESULT mosaic(const Args& args, Variant& result) {
    const auto rule = static_cast<Merge>(args.number<int32_t>("MosaicOperator", 1));
    // The rules are numbered without gaps from 1 to 7, so testing both ends is enough. Without the
    // argument the rule is 1, `first`.
    if (rule < Merge::first || rule > Merge::sum) fail(E_INVALIDARG, "There is no such \"MosaicOperator\".");
    args.required("OutputURI");
    const Ref<IRaster> raster = rasterOfTile(args);
    if (args.flag("AsPixelBlock")) return mergedTile(args, raster, rule, result);
    const auto output = outputOfTile(args);
    if (!output) return S_FALSE;
    // Must come before the tile is read: output->cells is a window in the output's grid, and on
    // another grid it would select other ground.
    setGrid(raster.get(), output->grid);
    const auto bands = static_cast<int32_t>(output->bands.size());
    const Ref<IPixelBlock> block = tileOf(raster, output->cells, bands, output->type, *output->file);
    if (!block) return S_FALSE;

    const std::vector<Plane> newPlanes = planesOf(block.get());
    // Held until the function returns. The source was read before it, so others don't wait for
    // that, but the present pixels must be read after it, or a tile written in between would be
    // overwritten with older ones.
    const WriteTurn turn(output->file->path());
    if (RasterStatusHelper().IsCancelled()) fail(E_ABORT);  // the wait for others may have been long
    // With `first` and no gap in any band the old pixels could not change the result, so they are
    // not read. A single invalid cell makes them necessary.
    if (rule != Merge::first ||
        std::ranges::any_of(newPlanes, [](const Plane& plane) { return !plane.mask.allValid(); })) {
        const Ref<IPixelBlock> old = output->readPart(output->cells);
        merge(newPlanes, planesOf(old.get()), rule);
    }
    output->keepValid(newPlanes);
    const uint64_t losses = output->file->losses();
    output->write(output->cells, newPlanes);
    // Flushed while the turn is still held, so that whoever comes next finds this tile in the
    // output.
    output->file->flush(losses);
    return S_OK;
}
CommandHandler merging{"Mosaic", &mosaic, tileArguments, "OutputURI [MosaicOperator:number AsPixelBlock:flag]"};

}  // namespace
}  // namespace vexa
