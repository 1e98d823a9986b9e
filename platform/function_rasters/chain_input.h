// Inputs of raster functions: whatever a caller passes as a raster is turned into a source of pixels.
#pragma once

#include <vexa/function_raster.h>
#include <vexa/multidimensional.h>

#include "platform/raster_store/raster_input.h"

#include <map>

namespace vexa {

using Pixels = std::shared_ptr<const PixelSource>;

struct PlacedPixels {
    Pixels pixels;
    // Leads from coordinates of the pixels into the map; null when they are in the map already.
    Ref<IGeodataXform> place;
    Ref<IMultidimensionalInfo> slices;  // null: the raster has no slices
};

// The pixels of a raster, a band, a dataset, a name, a path, a variable or a template: all its bands, in its own cells.
PlacedPixels placedPixelsOf(const Variant& input);
inline Pixels pixelsBehind(const Variant& input) { return placedPixelsOf(input).pixels; }
// Binds a function or a template to its arguments. `givenArguments` holds values for the variables of a template; may be null.
PlacedPixels bindFunction(IUnknown* function, IRasterFunctionArguments* arguments,
                          IRasterFunctionArguments* givenArguments = nullptr);

// The arguments as a function reads them. A dataset given by its name is opened once, and the open dataset replaces the
// name in the arguments: a walk over the chain then meets the very datasets that are read.
class FunctionInputs {
public:
    explicit FunctionInputs(IRasterFunctionArguments* arguments) : arguments_(arguments) {}

    Variant value(const char* name) const;  // empty when there is none; a variable gives its value
    template<class T> T number(const char* name, T otherwise) const {
        const Variant found = value(name);
        return found.empty() ? otherwise : found.as<T>();
    }
    template<class I> Ref<I> object(const char* name) const { return value(name).template object<I>(); }

    Ref<IUnknown> dataset(const char* name) const;  // or another object that stands for a raster
    // Pixels in the raster's own cells. The result of the function lies where this raster does.
    Pixels raster(const char* name = "Raster") const;
    // Pixels for functions that combine several rasters: all in the spatial reference of the first raster that was
    // asked for.
    Pixels rasterInMap(const char* name = "Raster") const;
    std::vector<Pixels> rastersInMap(const char* name) const;  // of the rasters in an IArray

    const Ref<IGeodataXform>& place() const { return place_; }
    void setPlace(Ref<IGeodataXform> place) const { place_ = std::move(place); }
    const Ref<IMultidimensionalInfo>& slices() const { return slices_; }  // of the first raster
    void setSlices(Ref<IMultidimensionalInfo> slices) const { slices_ = std::move(slices); }
    // Tells that the function derived settings from the pixels of its inputs. These settings may differ once the pixels
    // change.
    bool hasDerivedSettings() const { return hasDerivedSettings_; }
    void noteDerivedSettings() const { hasDerivedSettings_ = true; }

private:
    Pixels takePixelsOf(const PlacedPixels& input) const;
    Pixels inMap(Ref<IUnknown> object) const;

    Ref<IRasterFunctionArguments> arguments_;
    // Choosing slices makes a new dataset with all that lies below it. It is done once, however often a function asks.
    mutable std::map<std::string, Ref<IUnknown>> datasets_;
    mutable Ref<IGeodataXform> place_;  // from the result into the map
    mutable Ref<IMultidimensionalInfo> slices_;
    mutable bool hasRaster_ = false, hasDerivedSettings_ = false;
    mutable SpatialReference map_;  // the reference in which several rasters are combined
};

}  // namespace vexa
