/*
 * Turns whatever stands for a raster in a chain of functions into pixels, together with their
 * place in the map and their slices. An input first loses its variables, is then opened, and is
 * either bound as a template or read as it is. Binding and reading lead to each other: a function
 * that is bound can read its arguments through FunctionInputs, which comes back here for the
 * inputs below. Values for template variables travel beside this recursion in a pointer of the
 * thread.
 */
#include "platform/function_rasters/chain_input.h"

#include <vexa/table_function.h>

#include "platform/core/depth.h"
#include "platform/core/record.h"
#include "platform/function_rasters/chosen_slices.h"
#include "platform/function_rasters/derived_source.h"
#include "platform/function_rasters/function_template.h"
#include "platform/geometry/objects.h"
#include "platform/raster_store/slices/band_slices.h"

namespace vexa {
namespace {

// The values for the variables of a template, while this thread binds it.
thread_local IRasterFunctionArguments* givenValues = nullptr;

// Puts values in force for one scope and brings back the former ones at its end, also when a bind
// raises an error. The pointers aren't counted, so the arguments must outlive the scope.
struct GivenValues {
    explicit GivenValues(IRasterFunctionArguments* values) : outerArguments(std::exchange(givenValues, values)) {}
    ~GivenValues() { givenValues = outerArguments; }
    GivenValues(const GivenValues&) = delete;
    IRasterFunctionArguments* outerArguments;
};

Variant withoutVariables(Variant value) {
    const DepthGuard here;  // a variable may stand for itself
    const auto variable = value.object<IRasterFunctionVariable>();
    if (!variable) return value;
    Bstr name;
    Variant innerValue;
    check(variable->get_Name(name.out()));
    // A given value comes before the one that the variable holds. Say variable A is given another
    // variable A: with the values still in force, the lookup would find the same variable again
    // and again. Without them it goes on to the value that the second one holds.
    if (givenValues && name && givenValues->GetValue(name, innerValue.out()) == S_OK) {
        const GivenValues outside(nullptr);  // values given to the template don't apply inside of them
        return withoutVariables(innerValue);
    }
    check(variable->get_Value(innerValue.out()));
    return withoutVariables(innerValue);
}

// Spares a wrapper when the bands are the whole source. Otherwise the bands are selected by
// numbers from 1: first band 2 and count 2 give 2 and 3.
Pixels allOf(const SourceBands& bands) {
    if (bands.firstBand == 1 && static_cast<size_t>(bands.count) == bands.source->shape()->bands.size())
        return bands.source;
    std::vector<int32_t> numbers;
    for (int32_t i = 0; i < bands.count; ++i) numbers.push_back(bands.firstBand + i);
    return selectBands(bands.source, numbers);
}

// The pixels as a raster over the object shows them, in the reference `map` if that is known.
Pixels shownIn(const Ref<IUnknown>& object, const SpatialReference& map) {
    Ref<IRaster> raster = rasterBehind(Variant(object));
    if (object.query<IRaster>()) raster = copyOf(raster);  // the caller's raster must not change
    if (map.isKnown()) check(raster.query<IRasterProps>()->put_SpatialReference(newReference(map).get()));
    return allOf(pixelsOf(raster.get()));
}

// A dataset with a file is read through editedPixels, so that edits not yet saved are seen. A
// dataset without a file is read as a raster over it shows it. What isn't a dataset, or offers
// pixels itself, is read directly.
Pixels ownPixelsOf(const Ref<IUnknown>& object) {
    const auto dataset = object.query<IRasterDataset2>();
    if (!dataset || object.query<IPixelSource>()) return allOf(pixelsOf(object.get()));
    const std::shared_ptr<RasterSource> file = fileBehind(object);
    return file ? editedPixels(file, object) : shownIn(object, {});
}

Ref<IMultidimensionalInfo> slicesOf(const Ref<IUnknown>& object) {
    Ref<IMultidimensionalInfo> slices;
    if (const auto dataset = object.query<IMultidimensionalDataset>())
        check(dataset->get_MultidimensionalInfo(slices.out()));
    else if (const auto raster = object.query<IMultidimensionalRaster>())
        check(raster->get_MultidimensionalInfo(slices.out()));
    else if (const auto file = fileBehind(object))
        if (std::optional<Slices> bands = slicesOfBands(*file)) slices = newMultidimensionalInfo(std::move(*bands));
    return slices;
}

bool findsOnlyRows(IUnknown* function) {
    return queryAs<ITableFunction>(function) && !queryAs<IPixelSource>(function) && !queryAs<IRaster>(function) &&
           !queryAs<IRawPixels>(function);
}

}  // namespace

PlacedPixels placedPixelsOf(const Variant& input) {
    const DepthGuard here;  // a chain may lead to itself
    const Ref<IUnknown> object = openedInput(withoutVariables(input));
    // A template carries its own arguments, so none are passed. The values in force stay in force,
    // and variables further down the chain still find them.
    if (object.query<IFunctionTemplate>()) return bindFunction(object.get(), nullptr);
    PlacedPixels found{ownPixelsOf(object), nullptr, nullptr};
    found.slices = slicesOf(object);
    if (const auto placed = object.query<IGeoDataset2>(); placed && !object.query<IRaster>())
        check(placed->get_GeodataXform(found.place.out()));
    return found;
}

// For a template, `arguments` are values for its variables, while the function inside gets the
// template's own arguments. For a plain function they are what it is bound to.
PlacedPixels bindFunction(IUnknown* function, IRasterFunctionArguments* arguments,
                          IRasterFunctionArguments* givenArguments) {
    const DepthGuard here;
    if (const auto chain = queryAs<IFunctionTemplate>(function)) {
        Ref<IUnknown> inner;
        Ref<IRasterFunctionArguments> own;
        check(chain->get_Function(inner.out()));
        check(chain->get_Arguments(own.out()));
        return bindFunction(inner.get(), own.get(), arguments ? arguments : givenArguments);
    }
    const auto rasterFunction = queryAs<IRasterFunction>(function);
    const bool findsRows = findsOnlyRows(function);
    if (!rasterFunction && !findsRows) fail(E_INVALIDARG, "A function raster needs a raster function.");
    // Must live until the function returns: Bind and the lookup of "Raster" below both need the
    // values. Without new ones, those in force are kept.
    const GivenValues values(givenArguments ? givenArguments : givenValues);
    if (rasterFunction) check(rasterFunction->Bind(arguments));
    if (findsRows) {  // such a function has no pixels: it shows the raster that it searches
        Variant raster;
        if (!arguments || arguments->GetValue(Bstr("Raster"), raster.out()) != S_OK || raster.empty())
            fail(E_INVALIDARG, "The function has no argument \"Raster\".");
        return placedPixelsOf(Variant(withChosenSlices(openedInput(withoutVariables(raster)))));
    }
    PlacedPixels bound{allOf(pixelsOf(function)), nullptr, nullptr};
    Ref<IRasterInfo> info;
    check(rasterFunction->get_RasterInfo(info.out()));
    check(info->get_GeodataXform(bound.place.out()));
    if (const auto more = info.query<IMultidimensionalRasterInfo>())
        check(more->get_MultidimensionalInfo(bound.slices.out()));
    return bound;
}

Variant FunctionInputs::value(const char* name) const {
    Variant found;
    if (!arguments_ || arguments_->GetValue(Bstr(name), found.out()) != S_OK) return {};
    return withoutVariables(std::move(found));
}

// The cache holds the object after the choice of slices, but the arguments get the one before it,
// because the choice ends with the filter while the arguments live on.
Ref<IUnknown> FunctionInputs::dataset(const char* name) const {
    if (const auto known = datasets_.find(name); known != datasets_.end()) return known->second;
    Variant found;
    if (!arguments_ || arguments_->GetValue(Bstr(name), found.out()) != S_OK || found.empty())
        fail(E_INVALIDARG, std::string("The function has no argument \"") + name + "\".");
    const Ref<IUnknown> object = openedInput(withoutVariables(found));
    // A variable stays in the arguments, as its value may be another one at the next binding.
    if (!found.object<IRasterFunctionVariable>() && object != found.object())
        check(arguments_->PutValue(Bstr(name), Variant(object)));
    return datasets_[name] = withChosenSlices(object);
}

// Each call replaces the place, while the slices stay those of the first raster that was read.
Pixels FunctionInputs::raster(const char* name) const {
    const PlacedPixels input = placedPixelsOf(Variant(dataset(name)));
    place_ = input.place;
    return takePixelsOf(input);
}

Pixels FunctionInputs::takePixelsOf(const PlacedPixels& input) const {
    if (!std::exchange(hasRaster_, true)) slices_ = input.slices;
    return input.pixels;
}

// The first raster sets the map. A later one is used as it is if its reference equals the map or
// one of the two is unknown. Otherwise, or when its pixels need a transformation to get into the
// map, a raster over the object supplies them.
Pixels FunctionInputs::inMap(Ref<IUnknown> object) const {
    const PlacedPixels input = placedPixelsOf(Variant(object));
    const SpatialReference own = input.pixels->shape()->reference;
    // Must be read before takePixelsOf, which sets hasRaster_.
    const bool isFirst = !hasRaster_;
    const bool isElsewhere = !isFirst && map_.isKnown() && own.isKnown() && !(own == map_);
    Pixels pixels = takePixelsOf(input);
    if (input.place || isElsewhere) {
        if (const auto chain = object.query<IFunctionTemplate>()) object = newFunctionRaster(chain.get());
        pixels = shownIn(object, isFirst ? SpatialReference() : map_);
    }
    if (isFirst) map_ = pixels->shape()->reference;
    return pixels;
}

Pixels FunctionInputs::rasterInMap(const char* name) const { return inMap(dataset(name)); }

std::vector<Pixels> FunctionInputs::rastersInMap(const char* name) const {
    const auto list = object<IArray>(name);
    if (!list) fail(E_INVALIDARG, std::string("The function has no list \"") + name + "\".");
    std::vector<Pixels> rasters;
    int32_t count = 0;
    check(list->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        Ref<IUnknown> item;
        check(list->get_Element(i, item.out()));
        if (const Ref<IUnknown> dataset = openedInput(withoutVariables(Variant(item))); dataset != item) {
            if (!item.query<IRasterFunctionVariable>()) check(list->put_Element(i, dataset.get()));
            item = dataset;
        }
        rasters.push_back(inMap(withChosenSlices(item)));
    }
    return rasters;
}

}  // namespace vexa
