/*
 * Collects stored rasters by walking the chain of functions with a ForeachOperator. BeforeOperate
 * gathers the datasets that are no function rasters, and GetObjects decides which inputs the walk
 * follows. imagesBelow follows them all; imageBelow narrows the walk to the input that supplies
 * the pixels and takes the first dataset found.
 */
#include "command/images_below.h"

#include <vexa/function_raster.h>

#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/function_rasters/foreach_dataset.h"

#include <algorithm>

namespace vexa {
namespace {

struct Search final : ForeachOperator {
    explicit Search(bool pixelsOnly) : pixelsOnly(pixelsOnly) {}

    HRESULT BeforeOperate(IUnknown* node) override {
        const auto stored = queryAs<IRasterDataset>(node);
        // Compares the identity of the objects, since one image can be the input of several
        // functions.
        const auto isIt = [&](const Ref<IRasterDataset>& one) { return sameObject(one.get(), node); };
        if (stored && !queryAs<IFunctionRasterDataset>(node) && std::ranges::none_of(datasets, isIt))
            datasets.push_back(stored);
        return S_OK;
    }
    HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** inputs) override {
        Ref<IUnknown> image;
        const auto placed = queryAs<IGeometricFunctionArguments>(arguments);
        const auto sharpened = queryAs<IPansharpeningFunctionArguments>(arguments);
        if (pixelsOnly && placed) check(placed->get_Raster(image.out()));
        else if (pixelsOnly && sharpened) check(sharpened->get_PanchromaticRaster(image.out()));
        // Other functions, and all functions when every image is wanted, keep their usual inputs.
        if (!image) return ForeachOperator::GetObjects(arguments, inputs);
        const Ref<IArray> only = newArray();
        check(only->Add(image.get()));
        return give(inputs, only);
    }

    const bool pixelsOnly;
    std::vector<Ref<IRasterDataset>> datasets;
};

std::vector<Ref<IRasterDataset>> searchedDatasets(IUnknown* dataset, bool pixelsOnly) {
    Search search(pixelsOnly);
    check(ForeachDataset(dataset, search));
    // A member of a local variable isn't moved by itself on return; without std::move the list
    // would be copied.
    return std::move(search.datasets);
}

}  // namespace

std::vector<Ref<IRasterDataset>> imagesBelow(IUnknown* dataset) { return searchedDatasets(dataset, false); }

Ref<IRasterDataset> imageBelow(IUnknown* dataset) {
    const std::vector<Ref<IRasterDataset>> all = searchedDatasets(dataset, true);
    return all.empty() ? nullptr : all.front();
}

}  // namespace vexa
