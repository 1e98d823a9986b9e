// Clips a raster to an area, or to what lies outside of it.
#include "platform/function_rasters/clipped_source.h"
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/geometry/objects.h"
#include "platform/tables/area_input.h"

namespace vexa {
namespace {

class ClipFunctionArguments final : public FunctionArguments<ClipFunctionArguments, IClipFunctionArguments> {
public:
    static constexpr Guid clsid = classes::ClipFunctionArguments;
    static constexpr auto className = "ClipFunctionArguments";

    ARGUMENT_OBJECT(IUnknown, Raster);
    ARGUMENT_OBJECT(IGeometry, ClippingGeometry);
    ARGUMENT_NUMBER(vexaClippingType, ClippingType, ClipKeepInside);
    ARGUMENT_OBJECT(IEnvelope, Extent);
};
REGISTER_CLASS(ClipFunctionArguments);

class ClipFunction final : public RasterFunction<ClipFunction> {
public:
    static constexpr Guid clsid = classes::ClipFunction;
    static constexpr auto className = "ClipFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        // The number comes from outside and may be no member of the enumeration, so it is checked
        // before use.
        const auto type = inputs.number<vexaClippingType>("ClippingType", ClipKeepInside);
        if (type != ClipKeepInside && type != ClipKeepOutside)
            fail(E_INVALIDARG, "There is no clipping type " + std::to_string(type) + ".");
        const Pixels source = inputs.rasterInMap();
        const Ref<IGeometry> geometry = areaFromInput(inputs.value("ClippingGeometry"));
        const auto extent = inputs.object<IEnvelope>("Extent");
        if (!geometry && !extent) fail(E_INVALIDARG, "There is no area to clip the raster by.");

        const SourceShape shape = *source->shape();
        // The geometry decides what is clipped, and the extent takes its place only if there is
        // none. The area is brought into the reference of the raster, in which the grid is
        // measured.
        Shape area = shapeIn(geometry ? geometry.get() : extent.query<IGeometry>().get(), shape.reference);
        // Points and lines are refused, as they enclose no cells.
        if (area.kind != ShapeKind::polygon || area.isEmpty())
            fail(E_INVALIDARG, "The shape to clip the raster by has no area.");
        // A given extent sets the size of the result for both clipping types. Without one, keeping
        // the inside shrinks the grid to the bounds of the area, while keeping the outside leaves
        // the whole grid. So a geometry kept outside, with an extent, gives that extent with a
        // hole in it.
        GridGeometry grid = shape.grid;
        if (extent)
            grid = partOf(grid, grid.window(extentOf(shapeIn(extent.query<IGeometry>().get(), shape.reference))));
        else if (type == ClipKeepInside) grid = partOf(grid, grid.window(extentOf(area)));
        // The area is moved away here, so the grid has to be worked out before.
        return clippedSource(source, grid, std::move(area), type == ClipKeepInside);
    }
};
REGISTER_CLASS(ClipFunction);

}  // namespace
}  // namespace vexa
