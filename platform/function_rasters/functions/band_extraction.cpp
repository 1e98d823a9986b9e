// Some bands of a raster, in any order.
#include "platform/com/text.h"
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

    ARGUMENT_OBJECT(IUnknown, Raster);
    ARGUMENT_OBJECT(ILongArray, Bands);
};
REGISTER_CLASS(BandExtractionFunctionArguments);

class BandExtractionFunction final : public RasterFunction<BandExtractionFunction> {
public:
    static constexpr Guid clsid = classes::BandExtractionFunction;
    static constexpr auto className = "BandExtractionFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        std::vector<int32_t> bands =
            inputs.value("Bands").empty() ? numbersOf(inputs) : valuesOf(inputs.object<ILongArray>("Bands").get());
        for (int32_t& band : bands) ++band;
        return selectBands(inputs.raster(), bands);
    }

private:
    static std::vector<int32_t> numbersOf(const FunctionInputs& inputs) {
        const auto names = inputs.object<IStringArray>("BandNames");
        const auto bands = inputs.dataset("Raster").query<IRasterBandCollection>();
        if (!names || !bands) fail(E_INVALIDARG, "No band is selected.");
        int32_t count = 0;
        std::vector<std::string> own;
        check(bands->get_Count(&count));
        for (int32_t i = 0; i < count; ++i) {
            Ref<IRasterBand> band;
            Bstr name;
            check(bands->Item(i, band.out()));
            check(band->get_BandName(name.out()));
            own.push_back(name.str());
        }
        std::vector<int32_t> numbers;
        for (const std::string& name : valuesOf(names.get())) {
            const auto found = std::ranges::find_if(own, [&](const auto& one) { return equalNoCase(one, name); });
            if (found == own.end()) fail(E_INVALIDARG, "The raster has no band " + name + ".");
            numbers.push_back(static_cast<int32_t>(found - own.begin()));
        }
        return numbers;
    }
};
REGISTER_CLASS(BandExtractionFunction);

}  // namespace
}  // namespace vexa
