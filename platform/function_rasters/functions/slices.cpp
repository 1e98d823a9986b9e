// Slices of a raster that has several: some of them, and all in another order.
#include "platform/core/record.h"
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/raster_store/slices.h"

namespace vexa {
namespace {

class SliceFilterFunctionArguments final
    : public FunctionArguments<SliceFilterFunctionArguments, ISliceFilterFunctionArguments> {
public:
    static constexpr Guid clsid = classes::SliceFilterFunctionArguments;
    static constexpr auto className = "SliceFilterFunctionArguments";

    HRESULT get_Raster(IUnknown** raster) override { return object("Raster", raster); }
    HRESULT putref_Raster(IUnknown* raster) override { return putObject("Raster", raster); }
    HRESULT get_Definition(IMultidimensionalDefinition** definition) override {
        return object("Definition", definition);
    }
    HRESULT putref_Definition(IMultidimensionalDefinition* definition) override {
        return putObject("Definition", definition);
    }
};
REGISTER_CLASS(SliceFilterFunctionArguments);

class SliceOrderFunctionArguments final
    : public FunctionArguments<SliceOrderFunctionArguments, ISliceOrderFunctionArguments> {
public:
    static constexpr Guid clsid = classes::SliceOrderFunctionArguments;
    static constexpr auto className = "SliceOrderFunctionArguments";

    HRESULT get_Raster(IUnknown** raster) override { return object("Raster", raster); }
    HRESULT putref_Raster(IUnknown* raster) override { return putObject("Raster", raster); }
};
REGISTER_CLASS(SliceOrderFunctionArguments);

class SliceFilterFunction final : public RasterFunction<SliceFilterFunction> {
public:
    static constexpr Guid clsid = classes::SliceFilterFunction;
    static constexpr auto className = "SliceFilterFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        Ref<IUnknown> input = inputs.dataset("Raster");
        if (const auto dataset = input.query<IRasterDataset2>(); dataset && !input.query<IMultidimensionalRaster>()) {
            Ref<IRaster> raster;
            check(dataset->CreateFullRaster(raster.out()));
            input = raster;
        }
        // A copy: the caller's raster goes on to show what it shows.
        const auto sliced = input.query<IMultidimensionalRaster>()
                                ? copyOfObject(input.get()).query<IMultidimensionalRaster>()
                                : Ref<IMultidimensionalRaster>();
        if (!sliced) fail(E_INVALIDARG, "The raster has no slices to choose from.");
        check(
            sliced->putref_MultidimensionalDefinition(inputs.object<IMultidimensionalDefinition>("Definition").get()));
        Ref<IMultidimensionalInfo> chosen;
        check(sliced->get_MultidimensionalInfo(chosen.out()));
        int32_t count = 0;
        if (const auto slices = chosen.query<ISliceQuery>()) check(slices->get_SliceCount(&count));
        if (count < 1) fail(E_INVALIDARG, "The raster has none of the slices that are asked for.");
        inputs.setSlices(chosen);
        return pixelsBehind(Variant(sliced));
    }
};
REGISTER_CLASS(SliceFilterFunction);

class SliceOrderFunction final : public RasterFunction<SliceOrderFunction> {
public:
    static constexpr Guid clsid = classes::SliceOrderFunction;
    static constexpr auto className = "SliceOrderFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        const Pixels source = inputs.raster();
        if (inputs.slices()) inputs.setSlices(inLayout(inputs.slices().get(), SlicesTogether));
        return source;
    }
};
REGISTER_CLASS(SliceOrderFunction);

}  // namespace
}  // namespace vexa
