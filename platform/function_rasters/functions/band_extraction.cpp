// Some bands of a raster, in any order.
#include "platform/core/containers.h"
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"

namespace vexa {
namespace {

class BandExtractionFunctionArguments final
    : public FunctionArguments<BandExtractionFunctionArguments, IBandExtractionFunctionArguments> {
public:
    static constexpr Guid clsid = classes::BandExtractionFunctionArguments;
    static constexpr auto className = "BandExtractionFunctionArguments";

    HRESULT get_Raster(IUnknown** raster) override { return object("Raster", raster); }
    HRESULT putref_Raster(IUnknown* raster) override { return putObject("Raster", raster); }
    HRESULT get_Bands(ILongArray** bands) override { return object("Bands", bands); }
    HRESULT putref_Bands(ILongArray* bands) override { return putObject("Bands", bands); }
};
REGISTER_CLASS(BandExtractionFunctionArguments);

class BandExtractionFunction final : public RasterFunction<BandExtractionFunction> {
public:
    static constexpr Guid clsid = classes::BandExtractionFunction;
    static constexpr auto className = "BandExtractionFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        std::vector<int32_t> bands = valuesOf(inputs.object<ILongArray>("Bands").get());
        for (int32_t& band : bands) ++band;
        return selectBands(inputs.raster(), bands);
    }
};
REGISTER_CLASS(BandExtractionFunction);

}  // namespace
}  // namespace vexa
