/*
 * Works out how a raster is split into tiles and which of them are processed.
 * TileSettings::runOver builds a TileRun with tile sizes, coordinates and common arguments;
 * placesOf then needs that run to bring the boundary and the mask into tile coordinates and pick
 * the tiles that both select. The free functions supply the shape, transform and slices of a
 * dataset. commandOptions adds the message and GPU instance to what the workers' own options hold.
 */
#include "learning/generate/tile_settings.h"

#include <vexa/environment.h>
#include <vexa/mosaic.h>

#include "platform/com/activation.h"
#include "platform/core/messages.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/pixel_source_object.h"
#include "platform/raster_store/slices/band_slices.h"
#include "platform/raster_store/raster_input.h"
#include "xform/through.h"

#include <algorithm>

namespace vexa {
namespace {

// Where a block is a single line, a tile contains several blocks.
int32_t tileSide(int32_t block, int64_t factor, int32_t cells) {
    // The side is a whole number of blocks and at least 256 cells, or 1024 for a factor below 1:
    // blocks of 100 with factor 0 give 1100. It is capped at the raster's size rounded up to whole
    // blocks, so a raster of 250 cells gets 300.
    const int64_t one = std::max(block, 1), least = factor < 1 ? 1024 : 256;
    const int64_t side = std::max(one * std::max<int64_t>(factor, 1), (least + one - 1) / one * one);
    return static_cast<int32_t>(std::min<int64_t>(side, (cells + one - 1) / one * one));
}

// Only a non-empty polygon restricts the tiles; no area, an empty one or another kind of shape
// selects them all.
std::vector<TilePlace> touchedBy(const TileRun& run, const Ref<IGeometry>& area) {
    const Shape shape = area ? areaOnTiles(area.get(), run) : Shape();
    return shape.kind == ShapeKind::polygon && !shape.isEmpty() ? run.tiles.placesTouching(shape)
                                                                : TileGrid::placesIn(run.tiles.allTiles());
}

}  // namespace

SourceShape shapeOf(const Ref<IRasterDataset>& dataset) {
    if (const auto file = fileBehind(dataset)) return shapeOf(*file->info());
    return pixelsOf(rasterBehind(Variant(dataset)).get()).shape();
}

Ref<IGeodataXform> transformOf(const Ref<IRasterDataset>& dataset) {
    Ref<IGeodataXform> transform;
    if (const auto placed = dataset.query<IGeoDataset2>()) check(placed->get_GeodataXform(transform.out()));
    return transform;
}

Shape areaOnTiles(IGeometry* area, const TileRun& run) {
    if (!run.transform) return shapeIn(area, run.reference.get());
    Ref<ISpatialReference> map;
    check(run.transform->get_SpatialReference(map.out()));
    const Shape shown = shapeIn(area, map.get());
    // Such a shape doesn't restrict the tiles in touchedBy, so it isn't taken back through the
    // transform.
    if (shown.kind != ShapeKind::polygon || shown.isEmpty()) return shown;
    return shapeOf(footprintThrough(*run.transform, TransformReverse, newGeometry(shown).get(), 100).get());
}

Ref<IEnvelope> extentOnTiles(const Ref<IEnvelope>& extent, const TileRun& run) {
    return extent && run.transform ? newEnvelope(extentOf(areaOnTiles(extent.query<IGeometry>().get(), run))) : extent;
}

TileRun TileSettings::runOver(const Ref<IRasterDataset>& dataset, const SourceShape& raster, size_t slices) const {
    TileRun run;
    const GridGeometry& grid = raster.grid;
    int32_t blockFactor = 1;
    if (slices > 0) {
        // The number of slices goes above the low 8 bits, which hold the pixel type: 3 slices give
        // 3 << 8 | type.
        const auto type = static_cast<rstPixelType>(std::min<size_t>(slices, 0x7FFF) << 8 | raster.bands.at(0).type);
        const auto isTooLarge = [&](int32_t times) {
            return ExceedsMaxBlockSize(tileSide(raster.blockWidth, int64_t{factor} * times, grid.columns),
                                       tileSide(raster.blockHeight, int64_t{factor} * times, grid.rows), type);
        };
        // Takes the largest factor up to scale whose tile passes the size check: if 8 and 7 are
        // too large and 6 fits, it is 6. A factor of 1 is accepted unchecked, which ends the loop.
        for (blockFactor = std::clamp(scale, 1, 1024); blockFactor > 1 && isTooLarge(blockFactor);) --blockFactor;
    }
    run.tiles = {grid, tileSide(raster.blockWidth, int64_t{factor} * blockFactor, grid.columns),
                 tileSide(raster.blockHeight, int64_t{factor} * blockFactor, grid.rows)};
    if (property(options.get(), "ProcessFullImage", false)) {
        run.tiles.width = grid.columns;
        run.tiles.height = grid.rows;
    }
    if (fileBehind(dataset)) run.transform = transformOf(dataset);
    // With a transform, the tiles' coordinates aren't map coordinates, so the reference stays
    // null.
    if (!run.transform) run.reference = newReference(raster.reference);
    run.commonArguments = newPropertySet();
    put(run, "ResamplingType", resampling);
    put(run, "LOD", halvings());
    passOn(options.get(), run.commonArguments.get());
    put(run, "AllowMaxBundleDownload", property(options.get(), "_allowMaxBundleDownload_", false));
    // An xf from the options wins over DROP, which goes with tiles laid out in the coordinates
    // before the transform.
    if (const Variant value = property(options.get(), "xf"); !value.empty()) put(run, "xf", value);
    else if (run.transform) put(run, "xf", "DROP");
    // Raster settings belong to a thread, so workers get them as arguments.
    if (workers.count > 0 || workers.executor) {
        Variant heights;
        const auto environment = create<IRasterEnvironment>(classes::RasterEnvironment);
        if (!failed(environment->GetProperty(Bstr("_DEM"), heights.out())) && heights.object<IUnknown>())
            put(run, "_DEM", heights);
    }
    return run;
}

std::vector<Ref<IMultidimensionalDefinition>> slicesIn(const Ref<IRasterDataset>& dataset) {
    std::vector<Ref<IMultidimensionalDefinition>> definitions;
    const auto file = fileBehind(dataset);
    const std::optional<Slices> slices = file ? slicesOfBands(*file) : std::nullopt;
    // Each band must have a slice of its own, because measureTiles uses the slice's index as a
    // band index. If 12 bands share 4 distinct slices, the list is empty and the raster is treated
    // as one without slices.
    if (!slices || slices->distinct().size() != slices->size()) return definitions;
    for (size_t i = 0; i < slices->size(); ++i)
        definitions.push_back(newDefinition(slices->placeOf(i), static_cast<int32_t>(i)));
    return definitions;
}

std::vector<TilePlace> placesUnmasked(const Ref<IRasterDataset>& dataset, const TileRun& run) {
    Ref<IGeometry> mask;
    auto holder = dataset.query<IRasterMaskPrivate>();
    // The first band is asked for a mask only if the dataset itself doesn't offer the interface.
    if (const auto bands = dataset.query<IRasterBandCollection>(); bands && !holder) {
        Ref<IRasterBand> first;
        if (!failed(bands->Item(0, first.out()))) holder = first.query<IRasterMaskPrivate>();
    }
    // A mask that can't be read counts as none, so all tiles remain.
    if (holder && failed(holder->get_FirstMask(mask.out()))) mask = nullptr;
    return touchedBy(run, mask);
}

std::vector<TilePlace> TileSettings::placesOf(const Ref<IRasterDataset>& dataset, const TileRun& run) const {
    // A Boundary among the options takes the place of the mosaic's own.
    auto area = property(options.get(), "Boundary").object<IGeometry>();
    if (const auto catalog = dataset.query<IMosaicDataset>(); catalog && !area)
        check(catalog->get_Boundary(area.out()));
    std::vector<TilePlace> both;
    // Both lists must be sorted by rowAfterRow, so the functions that list places have to keep
    // that order.
    std::ranges::set_intersection(touchedBy(run, area), placesUnmasked(dataset, run), std::back_inserter(both), {},
                                  &rowAfterRow, &rowAfterRow);
    return both;
}

CommandOptions TileSettings::commandOptions(const TileSource& source, int32_t message, ITrackCancel* cancel) const {
    CommandOptions terms = workers.commandOptions(source.value, source.stays, cancel);
    terms.message = messageText(message);
    if (const Variant text = property(options.get(), "ProgressMessage"); text.type() == VT_BSTR)
        terms.message = text.text();
    // The commands get this value through passOn; the finish arguments are a separate set and need
    // it too.
    if (const Variant job = property(options.get(), "_GPUInstance_"); !job.empty())
        setProperty(terms.finish.get(), "GpuInstance", job);
    return terms;
}

}  // namespace vexa
