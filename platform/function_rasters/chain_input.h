// What functions are given: whatever a caller hands in for a raster becomes the source of its pixels.
#pragma once

#include <vexa/function_raster.h>

#include "platform/com/variant.h"
#include "platform/raster_core/pixel_source_object.h"

namespace vexa {

using Pixels = std::shared_ptr<const PixelSource>;

// Of a raster, a band, a dataset, a name, a path, a variable or a template; all bands of it.
Pixels pixelsBehind(const Variant& input);
// `given`: the values of the variables that stand in a template; may be null.
Pixels bindFunction(IUnknown* function, IRasterFunctionArguments* arguments, IRasterFunctionArguments* given = nullptr);

// The arguments as a function reads them. Names are opened once and stay open in their place: who walks the chain sees the
// very datasets that are read.
class FunctionInputs {
public:
    explicit FunctionInputs(IRasterFunctionArguments* arguments) : arguments_(arguments) {}

    Variant value(const char* name) const;  // empty when there is none; that of a variable
    template<class T> T number(const char* name, T otherwise) const {
        const Variant found = value(name);
        return found.empty() ? otherwise : found.as<T>();
    }
    template<class I> Ref<I> object(const char* name) const { return value(name).template object<I>(); }
    Pixels raster(const char* name = "Raster") const;
    std::vector<Pixels> rasters(const char* name) const;  // of an IArray

private:
    Ref<IRasterFunctionArguments> arguments_;
};

}  // namespace vexa
