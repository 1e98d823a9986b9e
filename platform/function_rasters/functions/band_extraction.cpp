// Selects bands of a raster, in any order.
#include "platform/com/text.h"
#include "platform/core/containers.h"
#include "platform/function_rasters/chosen_slices.h"
#include "platform/function_rasters/function_arguments.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/raster_store/slices/slices.h"

namespace vexa {
namespace {

class BandExtractionFunctionArguments final
    : public FunctionArguments<BandExtractionFunctionArguments, IBandExtractionFunctionArguments> {
public:
    static constexpr Guid clsid = classes::BandExtractionFunctionArguments;
    static constexpr auto className = "BandExtractionFunctionArguments";

    ARGUMENT_OBJECT(IUnknown, Raster);
    // Numbers of bands, counted from 0.
    ARGUMENT_OBJECT(ILongArray, Bands);
};
REGISTER_CLASS(BandExtractionFunctionArguments);

class BandExtractionFunction final : public RasterFunction<BandExtractionFunction> {
public:
    static constexpr Guid clsid = classes::BandExtractionFunction;
    static constexpr auto className = "BandExtractionFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        // Numbers win over names: "BandNames" is looked at only if "Bands" has no value. Both ways
        // give numbers that count from 0.
        std::vector<int32_t> bands =
            inputs.value("Bands").empty() ? numbersOf(inputs) : valuesOf(inputs.object<ILongArray>("Bands").get());
        // This copy has to be taken before the numbers are raised, because slices count from 0 and
        // `selectBands` from 1. For the bands 2 and 0, `bandIndices` stays {2, 0} and `bands`
        // becomes {3, 1}.
        const std::vector<size_t> bandIndices(bands.begin(), bands.end());
        for (int32_t& band : bands) ++band;
        const Pixels source = inputs.raster(), result = selectBands(source, bands);
        const std::optional<Slices> slices = slicesOfInfo(inputs.slices().get());
        // The comparison is with the bands of the source, not of the result. With 12 slices and 12
        // bands, choosing {2, 0} leaves the third and the first slice, in this order.
        if (slices &&
            // If there are as many slices as bands, each band is a slice. Otherwise each slice has all these bands.
            slices->size() == source->shape()->bands.size())
            inputs.setSlices(newMultidimensionalInfo(slices->subset(bandIndices)));
        return result;
    }

private:
    // Finds the bands by name, regardless of case. If several bands share a name, the first one is
    // taken; a name that no band has is an error, so no band is dropped silently.
    static std::vector<int32_t> numbersOf(const FunctionInputs& inputs) {
        const auto names = inputs.object<IStringArray>("BandNames");
        if (!names) fail(E_INVALIDARG, "No band is selected.");
        const std::vector<std::string> own = bandNamesOf(inputs.dataset("Raster"));
        std::vector<int32_t> numbers;
        for (const std::string& name : valuesOf(names.get())) {
            const auto found = std::ranges::find_if(own, [&](const auto& one) { return equalNoCase(one, name); });
            if (found == own.end()) fail(E_INVALIDARG, "The raster has no band " + name + ".");
            // Counted from 0 like the values of "Bands", since `compute` adds one to either.
            numbers.push_back(static_cast<int32_t>(found - own.begin()));
        }
        return numbers;
    }
};
REGISTER_CLASS(BandExtractionFunction);

}  // namespace
}  // namespace vexa
