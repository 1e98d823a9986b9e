/*
 * Swaps the inputs of functions for others that show the chosen slices alone. The choices of a
 * thread form a stack, linked from the innermost outwards. withChosenSlices goes by what an input
 * is: functions are bound again, which leads back to it for the inputs below them, a file is cut
 * down to some of its bands, and a raster is copied and restricted. The choice must be in force
 * while a function is bound, because that is when its inputs are read.
 */
#include "platform/function_rasters/chosen_slices.h"

#include <vexa/table_function.h>

#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/containers.h"
#include "platform/core/depth.h"
#include "platform/core/record.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/function_rasters/derived_source.h"
#include "platform/function_rasters/foreach_dataset.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_store/slices/band_slices.h"

#include <numeric>

namespace vexa {
namespace {

thread_local const ChosenSlices* currentSlices = nullptr;
thread_local bool areAsTaken = false;

[[noreturn]] void failWithoutSlices() { fail(E_INVALIDARG, "The raster has none of the slices that are asked for."); }

// Tells whether a function finds rows of a table. Such a function isn't copied: it may have a model to load, and holds
// no binding.
bool findsRows(const Ref<IUnknown>& function) {
    const DepthGuard here;
    Ref<IUnknown> inner;
    if (const auto whole = function.query<IFunctionTemplate>()) check(whole->get_Function(inner.out()));
    return function.query<ITableFunction>() || (inner && findsRows(inner));
}

// Creates a dataset with the same functions over the slices that are chosen now. Its automatic refresh is off: after
// the choice has ended, it would bind its functions to all slices.
Ref<IUnknown> bindToChosenSlices(FunctionChain chain) {
    const auto space = chain.function.query<IImageSpaceSwitch>();
    if (!findsRows(chain.function)) chain.function = copyOf(chain.function);
    if (space) {
        // The state is read from the original, since the function may be a copy by now. While
        // images stay as taken, the switch is set to not off, whatever the original says.
        VARIANT_BOOL off = VARIANT_TRUE;
        check(space->get_IsOff(&off));
        check(chain.function.query<IImageSpaceSwitch>()->put_IsOff(areAsTaken ? VARIANT_FALSE : off));
    }
    const Ref<IUnknown> dataset = newFunctionRaster(newTemplate(chain).get());
    check(dataset.query<IAutoRefresh>()->put_AutoRefresh(VARIANT_FALSE));
    return dataset;
}

// Restricts the raster to the slices of `definition`, value by value.
void restrictSlices(IMultidimensionalRaster& raster, IMultidimensionalDefinition* definition) {
    Ref<IMultidimensionalInfo> fullInfo, partInfo;
    check(raster.get_MultidimensionalInfo(fullInfo.out()));
    check(fullInfo.query<ISliceQuery>()->Filter(definition, partInfo.out()));
    Ref<IStringArray> variables, dimensions;
    check(partInfo->get_Variables(variables.out()));
    std::vector<DimensionRange> ranges;
    for (const std::string& variable : valuesOf(variables.get())) {
        check(partInfo->GetDimensions(Bstr(variable), dimensions.out()));
        for (const std::string& dimension : valuesOf(dimensions.get())) {
            Ref<IDoubleArray> values;
            check(partInfo->GetValues(Bstr(dimension), Bstr(variable), values.out()));
            const std::vector<double> each = valuesOf(values.get());
            if (each.empty()) failWithoutSlices();
            // The same list serves as lower and upper ends, so each range holds a single value: 10
            // and 50 give 10 to 10 and 50 to 50, and a value of 20 between them stays out.
            ranges.push_back({variable, dimension, each, each});
        }
    }
    check(raster.putref_MultidimensionalDefinition(newDefinition(ranges).get()));
}

// Lets bandNamesOf ask an object for names that it carries itself, since SlicesOfFile offers no
// band collection.
struct IBandNames : IUnknown {
    static constexpr Guid iid{"5A0C6B1E-93D2-4D0B-8F57-2E8C41D96A30"};
    virtual std::vector<std::string> bandNames() = 0;
};

// Some bands of a file, and the slice that each of them holds.
class SlicesOfFile final : public Object<SlicesOfFile, IPixelSource, IMultidimensionalDataset, IBandNames> {
public:
    SlicesOfFile(std::shared_ptr<const PixelSource> pixels, Slices slices, std::vector<std::string> names)
        : pixels_(std::move(pixels)), slices_(newMultidimensionalInfo(std::move(slices))), names_(std::move(names)) {}

    HRESULT GetPixelSource(SourceBands* bands) override {
        if (!bands) return E_POINTER;
        *bands = {pixels_, 1, static_cast<int32_t>(pixels_->shape()->bands.size())};
        return S_OK;
    }
    HRESULT get_MultidimensionalInfo(IMultidimensionalInfo** info) override { return give(info, slices_); }
    HRESULT get_IsMultidimensional(VARIANT_BOOL* is) override { return give(is, true); }
    std::vector<std::string> bandNames() override { return names_; }

private:
    // The three run in step: band i + 1 of the pixels holds slice i and bears name i.
    const std::shared_ptr<const PixelSource> pixels_;
    const Ref<IMultidimensionalInfo> slices_;
    const std::vector<std::string> names_;
};

// Starts with all slices of the file and lets each choice strike out those it doesn't hold. If the
// inner choice keeps slices 1, 3 and 5 and the outer one 2 and 3, only slice 3 is left, which is
// read from band 4.
Ref<IUnknown> chosenIn(const RasterSource& file, const Ref<IUnknown>& dataset) {
    const std::optional<Slices> slices = slicesOfBands(file);
    if (!slices) return dataset;
    std::vector<size_t> sliceIndices(slices->size());
    std::iota(sliceIndices.begin(), sliceIndices.end(), size_t{0});
    for (const ChosenSlices* one = currentSlices; one; one = one->outerSlices) {
        const std::vector<DimensionRange> ranges = rangesOf(one->definition.get());
        std::erase_if(sliceIndices, [&](size_t slice) { return !slices->isChosen(slice, ranges); });
    }
    if (sliceIndices.empty()) failWithoutSlices();
    std::vector<int32_t> bands;
    std::vector<std::string> names;
    for (const size_t slice : sliceIndices) {
        bands.push_back(static_cast<int32_t>(slice + 1));
        names.push_back(file.info()->bands[slice].name);
    }
    // The pixels come from the dataset and not from the file, so edits that aren't saved yet are
    // included.
    return Ref<IPixelSource>(make<SlicesOfFile>(selectBands(pixelsBehind(Variant(dataset)), bands),
                                                slices->subset(sliceIndices), std::move(names)));
}

}  // namespace

// Names that the object carries itself come first. A template has no bands to ask until a function
// raster is made of it.
std::vector<std::string> bandNamesOf(const Ref<IUnknown>& input) {
    if (const auto known = input.query<IBandNames>()) return known->bandNames();
    const Ref<IUnknown> raster =
        input.query<IFunctionTemplate>() ? newFunctionRaster(input.query<IFunctionTemplate>().get()) : input;
    if (!raster.query<IRasterBandCollection>()) fail(E_INVALIDARG, "The bands of this raster have no names.");
    std::vector<std::string> names;
    for (const Ref<IRasterBand>& band : bandsIn(raster.get())) {
        Bstr name;
        check(band->get_BandName(name.out()));
        names.push_back(name.str());
    }
    return names;
}

// Puts this choice on top of the thread's stack. The destructor takes it off again, so choices
// must end on the same thread and in reverse order.
ChosenSlices::ChosenSlices(IMultidimensionalDefinition* definition)
    : definition(definition), outerSlices(std::exchange(currentSlices, this)) {}
ChosenSlices::~ChosenSlices() { currentSlices = outerSlices; }
ImagesAsTaken::ImagesAsTaken() : oldState_(std::exchange(areAsTaken, true)) {}
ImagesAsTaken::~ImagesAsTaken() { areAsTaken = oldState_; }

Ref<IUnknown> withChosenSlices(const Ref<IUnknown>& input) {
    if (!currentSlices && !areAsTaken) return input;
    // Functions are handled before anything else: their slices must be chosen in the inputs from
    // which the pixels are computed.
    if (input.query<IFunctionRasterFile>() || input.query<IFunctionTemplate>())
        return bindToChosenSlices(functionOf(input.get()));
    Ref<IUnknown> result = input;
    // When images are merely kept as taken and no slices are chosen, a dataset without functions
    // has nothing to change.
    const auto dataset = currentSlices ? input.query<IRasterDataset2>() : nullptr;
    if (dataset && !input.query<IMultidimensionalRaster>()) {
        if (const auto file = fileBehind(input)) return chosenIn(*file, input);
        Ref<IRaster> raster;
        check(dataset->CreateFullRaster(raster.out()));
        result = raster;
    }
    VARIANT_BOOL has = VARIANT_FALSE;
    if (const auto raster = result.query<IMultidimensionalRaster2>()) check(raster->get_IsMultidimensional(&has));
    if (!has) {
        // A raster without slices of its own may show a dataset with functions, so the search goes
        // on in that dataset. A raster made above isn't looked into, as the dataset behind it is
        // the input itself.
        const auto raster = result == input ? input.query<IRaster>() : nullptr;
        const Ref<IDataset> behind = raster ? datasetShownBy(raster) : nullptr;
        return behind ? withChosenSlices(behind) : input;
    }
    // A copy: the caller's raster goes on to show what it shows.
    const auto copy = copyOfObject(result.get()).query<IMultidimensionalRaster>();
    for (const ChosenSlices* one = currentSlices; one; one = one->outerSlices)
        restrictSlices(*copy, one->definition.get());
    return copy;
}

}  // namespace vexa
