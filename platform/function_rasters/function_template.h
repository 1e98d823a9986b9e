// A function chain in its parts, as datasets, names and files pass it on.
#pragma once

#include <vexa/function_raster.h>
#include <vexa/ref.h>

namespace vexa {

struct FunctionChain {
    Ref<IUnknown> function;  // may be a template
    Ref<IRasterFunctionArguments> arguments;
    Ref<IPropertySet> properties;  // of the function dataset
};

Ref<IFunctionTemplate> newTemplate(const FunctionChain& chain);
FunctionChain chainOf(IFunctionTemplate* chain);
Ref<IUnknown> newFunctionRaster(IFunctionTemplate* chain);  // makes a dataset

}  // namespace vexa
