/*
 * Walks a chain of raster functions depth first and hands its nodes to an operator, before and
 * after what lies below them. objectBehind resolves a node, functionOf gives its function and
 * arguments, and the operator's GetObjects picks the nodes that come next, by default those that
 * inputsOf collects. Failures end the recursion as HRESULT values. functionsOfClass is itself such
 * an operator.
 */
#include "platform/function_rasters/foreach_dataset.h"

#include <vexa/pixel_filter.h>

#include "platform/core/containers.h"
#include "platform/core/depth.h"
#include "platform/function_rasters/lost_ground.h"
#include "platform/raster_core/pixel_source_object.h"

#include <algorithm>

namespace vexa {
namespace {

bool isRaster(const Ref<IUnknown>& object) {
    return object.query<IRasterDataset>() || object.query<IRaster>() || object.query<IRasterBand>() ||
           object.query<IFunctionTemplate>() || object.query<IDatasetName>();
}

// Variables and nested lists are unpacked in order and duplicates are kept: a list of A and a
// variable that holds the list B, A gives A, B, A. Objects that are no rasters are left out.
void addRasters(const Variant& value, std::vector<Ref<IUnknown>>& rasters) {
    const DepthGuard here;  // lists and variables may hold themselves
    const Ref<IUnknown> object = value.object();
    if (const auto variable = object.query<IRasterFunctionVariable>()) {
        Variant own;
        check(variable->get_Value(own.out()));
        addRasters(own, rasters);
    } else if (const auto list = object.query<IArray>()) {
        for (const Ref<IUnknown>& item : objectsOf<IUnknown>(list.get())) addRasters(Variant(item), rasters);
    } else if (isRaster(object)) {
        rasters.push_back(object);
    }
}

class Walk {
public:
    Walk(ForeachOperator& work, bool opens) : work_(work), opens_(opens) {}

    HRESULT enter(Ref<IUnknown> node) {
        const DepthGuard here;
        node = objectBehind(std::move(node));
        const HRESULT before = work_.BeforeOperate(node.get());
        if (failed(before)) return before;
        // S_FALSE skips only what lies below; Operate still follows for the node itself. The
        // function is asked for after BeforeOperate, so that a change made there decides what is
        // walked.
        if (before != S_FALSE)
            if (const HRESULT below = descend(functionOf(node.get())); failed(below)) return below;
        const HRESULT result = work_.Operate(node.get());
        return failed(result) ? result : S_OK;
    }

private:
    HRESULT descend(const FunctionChain& chain) {
        std::vector<Ref<IUnknown>> inputs;
        if (chain.arguments) {
            Ref<IArray> found;
            // The inputs are collected before Operate gets the arguments. With the default
            // GetObjects, an input that Operate puts in is therefore not walked this time.
            const HRESULT result = work_.GetObjects(chain.arguments.get(), found.out());
            if (failed(result)) return result;
            if (const HRESULT done = work_.Operate(chain.arguments.get()); failed(done)) return done;
            // Comes after Operate, so that the arguments themselves are still handled. A template
            // that stands as the function is skipped as well.
            if (result == S_FALSE) return S_OK;
            inputs = objectsOf<IUnknown>(found.get());
        }
        if (chain.function.query<IFunctionTemplate>()) inputs.push_back(chain.function);
        for (const Ref<IUnknown>& input : inputs)
            if (const HRESULT result = input ? enter(input) : S_OK; failed(result)) return result;
        return S_OK;
    }
    Ref<IUnknown> objectBehind(Ref<IUnknown> node) const {
        // `name` keeps its own reference, since Open writes its result over `node`. In the walk
        // that opens nothing, the name stays the node and functionOf reads its template.
        if (const auto name = node.query<IName>(); name && opens_ && !node.query<IRasterDataset>())
            check(name->Open(node.out()));
        return datasetBehind(node);
    }

    ForeachOperator& work_;
    const bool opens_;
};

HRESULT walk(IUnknown* root, ForeachOperator& work, bool opens) {
    if (!root) return E_POINTER;
    return guarded([&] { return Walk(work, opens).enter(Ref(root)); });
}

}  // namespace

HRESULT ForeachOperator::GetObjects(IRasterFunctionArguments* arguments, IArray** inputs) {
    if (!arguments || !inputs) return E_POINTER;
    return guarded([&] {
        const Ref<IArray> all = newArray();
        for (const Ref<IUnknown>& input : inputsOf(arguments)) check(all->Add(input.get()));
        *inputs = Ref<IArray>(all).detach();
    });
}

HRESULT ForeachDataset(IUnknown* root, ForeachOperator& work) { return walk(root, work, true); }
HRESULT ForeachDatasetName(IUnknown* root, ForeachOperator& work) { return walk(root, work, false); }

Ref<IUnknown> datasetBehind(const Ref<IUnknown>& object) {
    const auto raster = object.query<IRaster2>();
    if (!raster || object.query<IRasterDataset>()) return object;
    Ref<IRasterDataset> dataset;
    check(raster->get_RasterDataset(dataset.out()));
    return dataset ? Ref<IUnknown>(dataset) : object;
}

Ref<IDataset> datasetShownBy(const Ref<IRaster>& raster) {
    const Ref<IUnknown> dataset = datasetBehind(raster);
    const auto shown = dataset.query<IRasterDataset2>();
    if (!shown) return nullptr;
    Ref<IRaster> fullRaster;
    Ref<IPixelFilter> filter;
    check(shown->CreateFullRaster(fullRaster.out()));
    if (const auto filtered = raster.query<IPixelOperation>()) check(filtered->get_PixelFilter(filter.out()));
    const auto is = pixelsOf(raster.get()).source->shape(), was = pixelsOf(fullRaster.get()).source->shape();
    // A pixel filter rules the dataset out, because it can change values while grid and bands stay
    // equal. Equal `bands` also mean equal counts, so the loop may ask both collections for the
    // same index.
    bool isSame = !filter && is->grid == was->grid && is->reference == was->reference && is->bands == was->bands;
    const auto bands = raster.query<IRasterBandCollection>(), all = fullRaster.query<IRasterBandCollection>();
    for (int32_t i = 0; isSame && i < static_cast<int32_t>(is->bands.size()); ++i) {
        Ref<IRasterBand> shownBand, band;
        check(bands->Item(i, shownBand.out()));
        check(all->Item(i, band.out()));
        // Shapes can agree although bands are exchanged: a raster with bands 3, 2, 1 of three
        // alike bands differs here at i = 0, band 3 against band 1, and the result is null.
        const SourceBands one = pixelsOf(shownBand.get()), other = pixelsOf(band.get());
        isSame = one.source == other.source && one.firstBand == other.firstBand;
    }
    return isSame ? dataset.query<IDataset>() : nullptr;
}

// For a function dataset only function and arguments are filled in, not `properties`. A node of no
// known kind gives an empty chain, and the walk goes no deeper there.
FunctionChain functionOf(IUnknown* node) {
    FunctionChain chain;
    Ref<IFunctionTemplate> functionTemplate = queryAs<IFunctionTemplate>(node);
    if (const auto dataset = queryAs<IFunctionRasterDataset>(node)) {
        check(dataset->get_Function(chain.function.out()));
        check(dataset->get_FunctionArguments(chain.arguments.out()));
        return chain;
    }
    if (const auto name = queryAs<IFunctionRasterName>(node)) check(name->get_Template(functionTemplate.out()));
    return functionTemplate ? chainOf(functionTemplate.get()) : chain;
}

std::vector<Ref<IUnknown>> inputsOf(IRasterFunctionArguments* arguments) {
    std::vector<Ref<IUnknown>> inputs;
    Ref<IStringArray> names;
    check(arguments->get_Names(names.out()));
    std::vector<std::string> order = valuesOf(names.get());
    // Stable, so that the others keep their order: DEM, Raster, Raster2 becomes Raster, DEM,
    // Raster2. Function datasets number their inputs in this order.
    std::ranges::stable_partition(order, [](const std::string& name) { return equalNoCase(name, "Raster"); });
    for (const std::string& name : order) {
        Variant value;
        // Another thread may have removed the argument since the names were read, so a missing
        // value is no error.
        if (arguments->GetValue(Bstr(name), value.out()) != S_OK) continue;
        if (!equalNoCase(name, "DEM") || lostGroundOf(value).empty())
            addRasters(value, inputs);  // a lost elevation model is skipped, so that an operator can still replace it
    }
    return inputs;
}

std::vector<FunctionChain> functionsOfClass(IUnknown* root, const Guid& classId) {
    struct Search final : ForeachOperator {
        // Collecting here and not in Operate puts outer functions before inner ones. A function
        // reached on two paths is listed twice.
        HRESULT BeforeOperate(IUnknown* node) override {
            const FunctionChain chain = functionOf(node);
            if (is(chain.function.get()) || is(chain.arguments.get())) chains.push_back(chain);
            return S_OK;
        }
        bool is(IUnknown* object) const {
            Guid own{};
            const auto known = queryAs<IClassID>(object);
            return known && known->get_ClassID(&own) == S_OK && own == functionClass;
        }
        Guid functionClass;
        std::vector<FunctionChain> chains;
    } search;
    search.functionClass = classId;
    check(ForeachDataset(root, search));
    return std::move(search.chains);
}

}  // namespace vexa
