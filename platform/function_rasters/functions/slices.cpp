// Selects slices of a multidimensional raster, or changes the order in which they are stored.
#include "platform/function_rasters/chosen_slices.h"
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/raster_store/slices/slices.h"

namespace vexa {
namespace {

class SliceFilterFunctionArguments final
    : public FunctionArguments<SliceFilterFunctionArguments, ISliceFilterFunctionArguments> {
public:
    static constexpr Guid clsid = classes::SliceFilterFunctionArguments;
    static constexpr auto className = "SliceFilterFunctionArguments";

    ARGUMENT_OBJECT(IUnknown, Raster);
    ARGUMENT_OBJECT(IMultidimensionalDefinition, Definition);
};
REGISTER_CLASS(SliceFilterFunctionArguments);

class SliceOrderFunctionArguments final
    : public FunctionArguments<SliceOrderFunctionArguments, ISliceOrderFunctionArguments> {
public:
    static constexpr Guid clsid = classes::SliceOrderFunctionArguments;
    static constexpr auto className = "SliceOrderFunctionArguments";

    ARGUMENT_OBJECT(IUnknown, Raster);
};
REGISTER_CLASS(SliceOrderFunctionArguments);

class SliceFilterFunction final : public RasterFunction<SliceFilterFunction> {
public:
    static constexpr Guid clsid = classes::SliceFilterFunction;
    static constexpr auto className = "SliceFilterFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        const ChosenSlices choice(inputs.object<IMultidimensionalDefinition>("Definition").get());
        const Pixels pixels = inputs.raster();
        int32_t count = 0;
        if (const auto slices = inputs.slices().query<ISliceQuery>()) check(slices->get_SliceCount(&count));
        if (count < 1) fail(E_INVALIDARG, "The raster has no slices to choose from.");
        return pixels;
    }
};
REGISTER_CLASS(SliceFilterFunction);

class SliceOrderFunction final : public RasterFunction<SliceOrderFunction> {
public:
    static constexpr Guid clsid = classes::SliceOrderFunction;
    static constexpr auto className = "SliceOrderFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        const Pixels source = inputs.raster();
        if (!inputs.slices()) return source;
        std::optional<Slices> slices = slicesOfInfo(inputs.slices().get());
        if (!slices) fail(E_NOTIMPL, "The slices of this raster can't be put in another order.");
        slices->layout = SlicesTogether;
        inputs.setSlices(newMultidimensionalInfo(std::move(*slices)));
        return source;
    }
};
REGISTER_CLASS(SliceOrderFunction);

}  // namespace
}  // namespace vexa
