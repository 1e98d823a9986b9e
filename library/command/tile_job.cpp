/*
 * Prepares the two ends of a tile command: a source raster set to the tile's extent, size and
 * reference, and the cells that the tile covers in an existing output file. rasterOfTile
 * configures the source in a fixed order, since slices and pyramid level replace the object that
 * later settings go to. outputOfTile finds the file, the window of cells and the band numbers, and
 * the OutputTile methods use these to read, write and merge pixels. The planes handed to those
 * methods follow the order of `bands`: planes[i] belongs to the file's band bands[i], counted from
 * 1.
 */
#include "command/tile_job.h"

#include <vexa/xforms.h>

#include "command/dataset_lock.h"
#include "command/open_input.h"
#include "command/raster_sources.h"
#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_store/slices/band_slices.h"
#include "platform/raster_store/raster_input.h"
#include "raster/raster_band.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

struct Tile {
    Box2 extent;
    // May be null; then the source keeps its own reference and the output's isn't compared.
    Ref<ISpatialReference> reference;
    int32_t width, height;
};

Tile tileOf(const Args& args) {
    Tile tile;
    const auto extent = args.object<IEnvelope>("Extent");
    tile.extent = boxOf(extent.get());
    tile.width = args.required("Width").number("Width", 0);
    tile.height = args.required("Height").number("Height", 0);
    // The extent is tested by a negated "greater than zero", so that NaN is refused too, which "<=
    // 0" would let through.
    if (tile.width < 1 || tile.height < 1 || !(tile.extent.width() > 0 && tile.extent.height() > 0))
        fail(E_INVALIDARG, "The tile has no extent, width or height.");
    check(extent.query<IGeometry>()->get_SpatialReference(tile.reference.out()));
    return tile;
}

// A file is judged by the slices of its bands alone. Any other dataset is asked itself, and if it
// lacks that interface, the raster made from it is asked. If neither can answer, `has` keeps its
// first value and the result is false.
bool hasSlices(const Ref<IRasterDataset2>& dataset) {
    if (const auto file = fileBehind(dataset)) return slicesOfBands(*file).has_value();
    VARIANT_BOOL has = VARIANT_FALSE;
    if (const auto computed = dataset.query<IMultidimensionalDataset>()) check(computed->get_IsMultidimensional(&has));
    else if (const auto images = rasterOf(dataset.get(), false).query<IMultidimensionalRaster2>())
        check(images->get_IsMultidimensional(&has));
    return has != VARIANT_FALSE;
}

}  // namespace

Ref<IRaster> rasterOfTile(const Args& args) {
    auto dataset = openInput<IRasterDataset2>(args, "Raster", true);
    const Tile tile = tileOf(args);
    auto slices = args.object<IMultidimensionalDefinition>("SourceMdDef");
    // The output's slices are chosen in the source as well, unless it is a plain raster that is written into one.
    if (!slices && args.has("MdDef") && hasSlices(dataset)) slices = args.object<IMultidimensionalDefinition>("MdDef");
    if (slices) dataset = withSlices(dataset.get(), slices.get());  // slices first, because a pyramid level has none
    Ref<IRaster> raster = rasterOf(dataset.get(), false);
    const std::string xform = args.text("xf");
    const bool isInImageSpace = xform == "COPY" || xform == "DROP";
    // With the identity transform the tile's extent counts in the image's own pixels. The tile's
    // reference must not be set in this case, which is why it is left out below.
    if (isInImageSpace)
        check(raster.query<IRaster2>()->put_GeodataXform(create<IGeodataXform>(classes::IdentityXform).get()));
    // The reference, grid and resampling go to the raster that levelOf returns, so they have to be
    // set after this step.
    raster = levelOf(raster, args.number<int32_t>("LOD", 0));
    if (!isInImageSpace && tile.reference)
        check(raster.query<IRasterProps>()->put_SpatialReference(tile.reference.get()));
    // The extent's coordinates belong to the reference set just before. An extent 512 units wide
    // with a Width of 256 gives cells of 2 units.
    setGrid(raster.get(), GridGeometry::divided(tile.extent, tile.width, tile.height));
    // A missing argument means 0, nearest. A negative one, such as -1, leaves the raster's own
    // method in place.
    if (const int32_t method = args.number("ResamplingType", 0); method >= 0)
        check(raster->put_ResampleMethod(static_cast<rstResamplingTypes>(method)));
    return raster;
}

std::optional<OutputTile> outputOfTile(const Args& args) {
    const Tile tile = tileOf(args);
    const auto dataset = openInput<IRasterDataset>(args, "OutputURI", true);
    OutputTile output;
    output.file = fileBehind(dataset);
    if (!output.file)
        fail(E_INVALIDARG, "Tiles are written into a file, and " + completeName(dataset.get()) + " is none.");
    const auto info = output.file->info();
    // The references are compared only if both are known, and without their heights. A tile or
    // file with an unknown reference is accepted as it is.
    const SpatialReference wanted = systemOf(tile.reference.get());
    if (wanted.isKnown() && info->reference.isKnown() &&
        !wanted.sameAs(info->reference, SpatialReference::exceptHeights))
        fail(E_INVALIDARG, "The tile is in another spatial reference than its output.");

    const GridGeometry whole = info->grid();
    // Only cells that exist in the output remain, so the window can be smaller than Width by
    // Height. A window of 256 columns that starts at column -56 keeps the 200 columns from 0 on.
    const CellWindow window =
        whole.window(tile.extent, CellRounding::nearest).intersection({0, 0, whole.columns, whole.rows});
    if (window.isEmpty()) return std::nullopt;
    output.grid = whole;
    output.cells = window;
    const auto slices = slicesOfBands(*output.file);
    const auto chosen = args.object<IMultidimensionalDefinition>("MdDef");
    // Slices count from 0 and the file's bands from 1, so slice 0 is band 1. If the file has no
    // slices, "MdDef" has no effect here and all bands are taken.
    if (slices && chosen)
        for (const size_t slice : slices->slicesIn(rangesOf(chosen.get())))
            output.bands.push_back(static_cast<int32_t>(slice) + 1);
    else
        for (size_t band = 0; band < info->bands.size(); ++band) output.bands.push_back(static_cast<int32_t>(band) + 1);
    // The first band's type serves for the blocks of all bands. A file without bands makes at()
    // throw.
    output.type = info->bands.at(0).type;
    return output;
}

namespace {

// Calls work(i, count) for each run of consecutive bands that begins with bands[i].
template<class Work> void forEachRun(std::span<const int32_t> bands, Work&& work) {
    // For the bands {3, 4, 5, 9} this calls work(0, 3) and then work(3, 1). Numbers that repeat or
    // go down begin a new run. The inner loop sets `count` to at least 1, so the outer loop always
    // moves on.
    for (size_t i = 0, count = 0; i < bands.size(); i += count) {
        for (count = 1; i + count < bands.size() && bands[i + count] == bands[i] + static_cast<int32_t>(count);)
            ++count;
        work(i, count);
    }
}

}  // namespace

// The part is given in cells of the whole output, not from the tile's corner. The new block has
// one plane for each entry of `bands`, and each run of consecutive bands is read by a single call.
Ref<IPixelBlock> OutputTile::readPart(const CellWindow& part) const {
    const Ref<IPixelBlock> block =
        newPixelBlock({static_cast<int32_t>(bands.size()), static_cast<int32_t>(part.columns),
                       static_cast<int32_t>(part.rows), type});
    const std::vector<Plane> planes = planesOf(block.get());
    const CellArea area = asArea(part);
    forEachRun(bands, [&](size_t i, size_t count) { file->read(bands[i], area, std::span(planes).subspan(i, count)); });
    return block;
}

// There must be a plane for each entry of `bands`, since the runs are cut out of `planes` without
// a check. Only the corner of `part` is passed on.
void OutputTile::write(const CellWindow& part, std::span<const Plane> planes) const {
    forEachRun(bands, [&](size_t i, size_t count) {
        writeInside(*file, bands[i], static_cast<double>(part.column), static_cast<double>(part.row),
                    planes.subspan(i, count));
    });
}

namespace {

// In images with several bands of whole numbers, a valid pixel that has the NoData value takes the next value: the
// difference isn't visible, but a hole would be.
void stepAsideInPicture(const Plane& plane, double noData) {
    visitPlane(plane, [&](auto view) {
        using T = typename decltype(view)::Value;
        if constexpr (std::is_integral_v<T>) {
            // A NoData value of -9999 or 0.5 can't occur in a plane of bytes, so nothing can
            // collide with it. The test must come before the cast, which is undefined for a number
            // outside the type's range.
            if (!rangeOf(plane.type).holds(noData) || std::nearbyint(noData) != noData) return;
            const T mark = static_cast<T>(noData), other = neighbouringValue(mark);
            view.forEachValid([&](T& value) { value = value == mark ? other : value; });
        }
    });
}

}  // namespace

void OutputTile::keepValid(std::span<const Plane> planes) const {
    const auto info = file->info();
    for (size_t i = 0; i < planes.size(); ++i) {
        const BandInfo& band = info->bands.at(static_cast<size_t>(bands.at(i)) - 1);
        if (!band.noData) continue;
        // The choice depends on how many planes come in one call: three colour bands together
        // count as a picture, but the same bands passed one by one don't. An alpha band adds to
        // the number, yet goes to stepAside itself.
        const bool isOfPicture = planes.size() > 2 && isInteger(planes[i].type) && !band.isAlpha;
        (isOfPicture ? stepAsideInPicture : stepAside)(planes[i], *band.noData);
        // Classes with the NoData value are NoData in the file, so statistics of the tile must not count them.
        if (band.validity == BandInfo::Validity::byNoData) maskNoData(planes[i], *band.noData);
    }
}

// Takes the old pixels from the file as it is now, so it has to run before write replaces them.
// Without holes it returns before reading anything.
void OutputTile::fillHoles(std::span<const Plane> planes, const CellWindow& part) const {
    if (std::ranges::all_of(planes, [](const Plane& plane) { return plane.mask.allValid(); })) return;
    const Ref<IPixelBlock> there = readPart(part);
    for (size_t band = 0; band < planes.size(); ++band)
        visitPlane(planes[band], [&](auto view) {
            // The old plane is viewed with the element type of the new one, so the given planes
            // are expected to have the output's type.
            const auto old = planeOf(there.get(), static_cast<int32_t>(band)).as<typename decltype(view)::Value>();
            const auto each = static_cast<size_t>(view.elements);
            for (size_t i = 0; i < view.size(); ++i) {
                // Only a pixel that is missing in the tile and present in the output is copied; a
                // hole in both stays a hole.
                if (view.mask.isValid(i) || !old.mask.isValid(i)) continue;
                // A pixel may consist of several elements. With two of them, pixel 5 begins at
                // index 10.
                std::copy_n(old.pixels + i * each, each, view.pixels + i * each);
                view.mask.set(i);
            }
        });
}

// The caller chooses the block's type; the number of planes comes from the source, which fills
// them in place.
Ref<IPixelBlock> readBlock(const SourceBands& pixels, const CellWindow& cells, rstPixelType type) {
    const Ref<IPixelBlock> block =
        newPixelBlock({pixels.count, static_cast<int32_t>(cells.columns), static_cast<int32_t>(cells.rows), type});
    pixels.read(asArea(cells), planesOf(block.get()));
    return block;
}

}  // namespace vexa
