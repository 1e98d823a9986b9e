// The command "SplitRaster": writes a tile of a raster as a new dataset, clipped on request.
#include <vexa/focal_filters.h>
#include <vexa/pixel_filter.h>

#include "command/commander.h"
#include "command/pyramids_statistics.h"
#include "command/tile_job.h"
#include "platform/com/activation.h"
#include "platform/com/numbers.h"
#include "platform/core/path.h"
#include "platform/core/record.h"
#include "platform/geometry/objects.h"
#include "platform/geometry/projection.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_store/formats.h"
#include "platform/tables/area_input.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Returns false when nothing is left. The caller's geometry isn't changed.
bool clip(IRaster* raster, IGeometry* area, double overlap) {
    Ref<IGeometry> shape = copyOf(Ref(area));
    Ref<ISpatialReference> reference;
    check(queryAs<IRasterProps>(raster)->get_SpatialReference(reference.out()));
    Ref<ISpatialReference> own;  // without a reference, the area is in that of the raster
    check(shape->get_SpatialReference(own.out()));
    // Projected before the buffer is made, so that the overlap is in the units of the raster's
    // reference.
    if (reference && own) check(shape->Project(reference.get()));
    if (overlap > 0) {
        Ref<IGeometry> wider;
        check(shape.query<ITopologicalOperator>()->Buffer(overlap, wider.out()));
        shape = wider;
    }
    const GridGeometry grid = gridOf(raster);
    shape = newGeometry(inTurnOf(grid.extent(), shapeOf(shape.get()), systemOf(reference.get())), reference.get());
    Ref<IEnvelope> around;
    check(shape->get_Envelope(around.out()));
    // The window covers the envelope of the area in whole cells and is cut to the raster. It is
    // empty when the area lies outside.
    const CellWindow window =
        grid.window(boxOf(around.get()), CellRounding::covering).intersection({0, 0, grid.columns, grid.rows});
    if (window.isEmpty()) return false;
    // The new extent is made of whole cells of the old grid, so the cells keep their size and
    // place.
    setGrid(raster, GridGeometry::divided(grid.extentOf(window), static_cast<int32_t>(window.columns),
                                          static_cast<int32_t>(window.rows)));
    // The window only cuts out a rectangle. The filter handles the cells in it that lie outside
    // the shape.
    const auto filter = create<IClipFilter>(classes::ClipFilter);
    check(filter->Add(shape.get()));
    check(queryAs<IPixelOperation>(raster)->putref_PixelFilter(filter.query<IPixelFilter>().get()));
    return true;
}

// The raster's pixel type, or the next wider one that holds the NoData value. 32-bit integers need 64-bit floats to
// keep all digits.
rstPixelType typeFor(double noData, rstPixelType type) {
    // Fixed before the loop, because type changes in it. An 8-bit raster with a NoData value of
    // -9999 goes through PT_U16 and PT_U32 and ends at PT_F32, while one that starts as PT_U32
    // ends at PT_F64. Steps of 2 keep signed types signed and unsigned ones unsigned.
    const rstPixelType widest = type == PT_U32 || type == PT_S32 ? PT_F64 : PT_F32;
    while (isInteger(type) && !rangeOf(type).holds(noData))
        type = type == PT_U32 || type == PT_S32 ? widest : type < PT_U8 ? PT_U8 : type + 2;
    return type;
}

// A "NoData" argument comes first. Without it, a clipped tile, or one with "ComputeNoData", uses
// the raster's own value or else a computed one. Otherwise the raster stays as it is.
void setNoData(IRaster* raster, const Args& args, bool isClipped) {
    const auto properties = queryAs<IRasterProps>(raster);
    std::optional<double> value;
    if (const std::string text = args.text("NoData"); !text.empty()) {
        double number = 0;
        if (!readNumber(text, number)) fail(E_INVALIDARG, "\"NoData\" is no number.");
        value = number;
    } else if (isClipped || args.flag("ComputeNoData")) {
        Variant noDataValue;
        check(properties->get_NoDataValue(noDataValue.out()));
        if (noDataValue.empty()) {  // if no NoData value can be found, the tile gets a mask
            const HRESULT computed = queryAs<IRasterPrivate>(raster)->ComputeNoDataValue(noDataValue.out());
            if (computed != E_NOTIMPL) check(computed);
        }
        value = noDataOf(noDataValue, 0);
    }
    if (!value) return;
    rstPixelType type{};
    check(properties->get_PixelType(&type));
    // The type is widened before the value is set, so that it can hold the value.
    check(properties->put_PixelType(typeFor(*value, type)));
    check(properties->put_NoDataValue(Variant(*value)));
}

// Tells whether a band has at least one valid cell. It reads tiles of up to 1024 x 1024 cells, so
// a large raster is never in memory as a whole.
bool hasData(IRaster* raster) {
    const SourceBands pixels = pixelsOf(raster);
    const GridGeometry grid = gridOf(raster);
    bool hasAny = false;
    forEachTile(grid.columns, grid.rows, 1024, 1024, [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        // The loop has no way to stop early, so the remaining tiles return without reading.
        if (hasAny) return;
        // Only the masks are counted, so the smallest pixel type is enough.
        const Ref<IPixelBlock> block = readBlock(pixels, {x, y, width, height}, PT_U8);
        const std::vector<Plane> planes = planesOf(block.get());
        hasAny =
            std::any_of(planes.begin(), planes.end(), [](const Plane& plane) { return plane.mask.countValid() > 0; });
    });
    return hasAny;
}

// Prepares the raster, then saves it. If clipping leaves nothing, or no cell is valid, it returns
// S_OK with an untouched result and writes no dataset, so callers must expect an empty value.
HRESULT splitRaster(const Args& args, Variant& result) {
    const std::string format = args.text("Format");
    const bool grid = equalNoCase(format, "GRID");
    // A "BaseName" of "tile", a "Counter" of 7, a "TileName" of "A1" and an "Extension" of "tif"
    // give "tile7_A1.tif".
    std::string name = args.text("BaseName") + numberText(args.number("Counter", 0));
    if (const std::string tile = args.text("TileName"); !tile.empty()) name += "_" + tile;
    std::string extension = args.text("Extension");
    // An explicit extension wins over that of the format, and an empty format counts as TIFF here.
    if (const auto known = findFormat(format.empty() ? "TIFF" : format); known && extension.empty())
        extension = known->extension;
    // A GRID gets no extension. The dot is added only if the extension lacks one.
    if (!grid && !extension.empty()) name += (extension.starts_with('.') ? "" : ".") + extension;
    const std::string folder = args.text("OutputWorkspace");
    joinInside(folder, name);  // checks the name, whose parts come from outside

    const Ref<IRaster> raster = rasterOfTile(args);
    if (const auto reference = args.object<ISpatialReference>("SpatialReference")) {
        // Projects the tile into the requested reference. It keeps its number of columns and rows.
        const GridGeometry tile = gridOf(raster.get());
        // "Extent" is brought into the requested reference and divided by the old numbers of
        // columns and rows, so the cell size changes instead.
        const Box2 there = boxIn(args.object<IEnvelope>("Extent").get(), reference.get());
        check(raster.query<IRasterProps>()->put_SpatialReference(reference.get()));
        setGrid(raster.get(), GridGeometry::divided(there, tile.columns, tile.rows));
    }
    if (!args.value("Resample").empty())  // else "ResamplingType" says it
        check(raster->put_ResampleMethod(static_cast<rstResamplingTypes>(args.number("Resample", 0))));
    const Ref<IGeometry> area = areaFromInput(args.value("ClippingGeometry"));
    // Clipping comes before the NoData step, which has to know whether there is an area.
    if (area && !clip(raster.get(), area.get(), args.number("Overlap", 0.0))) return S_OK;
    setNoData(raster.get(), args, static_cast<bool>(area));
    // Checked after clipping and NoData, because both decide which cells are valid.
    if (!hasData(raster.get())) return S_OK;

    Ref<IWorkspace> workspace;
    Ref<IRasterDataset> dataset;
    check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(folder), 0, workspace.out()));
    // The status is kept because S_FALSE passes the check. Pyramids and statistics are still built
    // then, and the caller gets the status at the end.
    const HRESULT status = check(raster.query<ISaveAs2>()->SaveAsRasterDataset(
        Bstr(name), workspace.get(), Bstr(format), args.object<IRasterStorageDef>("StorageDef").get(), dataset.out()));
    if (args.flag("BuildPyramids")) buildPyramidsOf(dataset, args);
    if (!grid && args.flag("CalcualteStats")) computeStatisticsOf(dataset, args);
    result = nameOf(dataset);
    return status;  // S_FALSE if the raster is damaged
}
// The text lists the arguments that splitRaster reads itself. The shared lists are for those that
// its helpers read from the same args.
CommandHandler splitting{
    "SplitRaster",
    &splitRaster,
    tileArguments,
    "OutputWorkspace:text [Format:text Extension:text BaseName:text Counter:number TileName:text "
    "Resample:0=nearest|1=bilinear|2=cubic|3=majority|4=bilinear|5=blurred|6=blurred SpatialReference ClippingGeometry "
    "Overlap:number NoData ComputeNoData:flag "
    "StorageDef BuildPyramids:flag CalcualteStats:flag]",
    pyramidArguments,
    statisticsArguments};

}  // namespace
}  // namespace vexa
