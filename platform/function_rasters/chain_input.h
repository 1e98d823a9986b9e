// What functions are given: whatever a caller hands in for a raster becomes the source of its pixels.
#pragma once

#include <vexa/function_raster.h>
#include <vexa/multidimensional.h>

#include "platform/raster_store/raster_input.h"

#include <map>

namespace vexa {

using Pixels = std::shared_ptr<const PixelSource>;

struct PlacedPixels {
    Pixels pixels;
    Ref<IGeodataXform> place;           // from their coordinates into the map; null: they lie there
    Ref<IMultidimensionalInfo> slices;  // null: it has none
};

// Of a raster, a band, a dataset, a name, a path, a variable or a template; all bands of it, in its own cells.
PlacedPixels inputBehind(const Variant& input);
inline Pixels pixelsBehind(const Variant& input) { return inputBehind(input).pixels; }
// `given`: the values of the variables that stand in a template; may be null.
PlacedPixels bindFunction(IUnknown* function, IRasterFunctionArguments* arguments,
                          IRasterFunctionArguments* given = nullptr);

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

    Ref<IUnknown> dataset(const char* name) const;  // or whatever else stands for a raster there
    // In its own cells: the result lies where this raster does.
    Pixels raster(const char* name = "Raster") const;
    // For functions that bring places together: in the reference of the first of them.
    Pixels rasterInMap(const char* name = "Raster") const;
    std::vector<Pixels> rastersInMap(const char* name) const;  // of an IArray

    const Ref<IGeodataXform>& place() const { return place_; }
    void setPlace(Ref<IGeodataXform> place) const { place_ = std::move(place); }
    const Ref<IMultidimensionalInfo>& slices() const { return slices_; }  // those of the first raster
    void setSlices(Ref<IMultidimensionalInfo> slices) const { slices_ = std::move(slices); }
    // Something was found out of the pixels themselves, and may be otherwise once they change.
    bool wereSearched() const { return wereSearched_; }
    void noteSearch() const { wereSearched_ = true; }

private:
    Pixels taken(const PlacedPixels& input) const;
    Pixels inMap(Ref<IUnknown> object) const;

    Ref<IRasterFunctionArguments> arguments_;
    // Choosing slices makes a dataset anew, with all that lies below it: once, however often a function asks for it.
    mutable std::map<std::string, Ref<IUnknown>> datasets_;
    mutable Ref<IGeodataXform> place_;  // of the result
    mutable Ref<IMultidimensionalInfo> slices_;
    mutable bool hasRaster_ = false, wereSearched_ = false;
    mutable SpatialReference map_;  // that several rasters are brought together in
};

}  // namespace vexa
