// Stacks the bands of several rasters into one raster.
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"

namespace vexa {
namespace {

class BandCompositeFunctionArguments final
    : public FunctionArguments<BandCompositeFunctionArguments, IBandCompositeFunctionArguments> {
public:
    static constexpr Guid clsid = classes::BandCompositeFunctionArguments;
    static constexpr auto className = "BandCompositeFunctionArguments";

    // The function below asks for this argument by the same name, "Rasters", so the two must
    // change together.
    ARGUMENT_OBJECT(IArray, Rasters);
};
REGISTER_CLASS(BandCompositeFunctionArguments);

class BandCompositeFunction final : public RasterFunction<BandCompositeFunction> {
public:
    static constexpr Guid clsid = classes::BandCompositeFunction;
    static constexpr auto className = "BandCompositeFunction";

    // Keeps nothing of its own: the result is whatever `joinBands` makes of the list, which is
    // passed on in the order in which `rastersInMap` returns it.
    static Pixels compute(const FunctionInputs& inputs) {
        const std::vector<Pixels> rasters = inputs.rastersInMap("Rasters");
        // An empty list ends here, so `joinBands` is given at least one raster.
        if (rasters.empty()) fail(E_INVALIDARG, "There are no rasters to take bands from.");
        return joinBands(rasters);
    }
};
REGISTER_CLASS(BandCompositeFunction);

}  // namespace
}  // namespace vexa
