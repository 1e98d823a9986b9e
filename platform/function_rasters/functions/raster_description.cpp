// Gives a raster another place: the transform, extent or reference of a description replaces its own.
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/geometry/objects.h"

namespace vexa {
namespace {

class RasterDescriptionFunctionArguments final
    : public FunctionArguments<RasterDescriptionFunctionArguments, IRasterDescriptionFunctionArguments> {
public:
    static constexpr Guid clsid = classes::RasterDescriptionFunctionArguments;
    static constexpr auto className = "RasterDescriptionFunctionArguments";

    ARGUMENT_OBJECT(IUnknown, Raster);
    ARGUMENT_OBJECT(IRasterInfo, RasterDescription);
};
REGISTER_CLASS(RasterDescriptionFunctionArguments);

class RasterDescriptionFunction final : public RasterFunction<RasterDescriptionFunction> {
public:
    static constexpr Guid clsid = classes::RasterDescriptionFunction;
    static constexpr auto className = "RasterDescriptionFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        const Pixels source = inputs.raster();
        const auto description = inputs.object<IRasterInfo>("RasterDescription");
        if (!description) return source;
        Ref<IGeodataXform> xform;
        check(description->get_GeodataXform(xform.out()));
        if (xform) {  // the extent follows from the transform
            inputs.setPlace(xform);
            return source;
        }
        SourceShape shape = *source->shape();
        Ref<IEnvelope> extent;
        Ref<ISpatialReference> reference;
        check(description->get_Extent(extent.out()));
        check(description->get_SpatialReference(reference.out()));
        if (const Box2 box = boxOf(extent.get()); !box.isEmpty())
            shape.grid = GridGeometry::divided(box, shape.grid.columns, shape.grid.rows);
        if (const SpatialReference known = systemOf(reference.get()); known.isKnown()) shape.reference = known;
        return withShape(source, std::move(shape));
    }
};
REGISTER_CLASS(RasterDescriptionFunction);

}  // namespace
}  // namespace vexa
