// Chosen slices: a slice filter restricts all that lies below it in a chain. While the filter is bound, the functions
// below are bound again over inputs that show the chosen slices alone. Inputs without slices are read as they are.
#pragma once

#include <vexa/function_raster.h>
#include <vexa/ref.h>

#include <string>
#include <vector>

namespace vexa {

// Chooses slices for the calling thread as long as the object lives. Choices nest: a slice must be in all of them.
class ChosenSlices {
public:
    explicit ChosenSlices(IMultidimensionalDefinition* definition);
    ~ChosenSlices();
    ChosenSlices(const ChosenSlices&) = delete;

    const Ref<IMultidimensionalDefinition> definition;
    const ChosenSlices* const outerSlices;
};

// Keeps functions on the calling thread from orthorectifying images, as long as the object lives: images stay in image
// space. The caller's own datasets and rasters go on to show the map.
class ImagesAsTaken {
public:
    ImagesAsTaken();
    ~ImagesAsTaken();
    ImagesAsTaken(const ImagesAsTaken&) = delete;

private:
    const bool oldState_;
};

// The dataset that a function reads in place of an input; the input itself while no slices are chosen.
Ref<IUnknown> withChosenSlices(const Ref<IUnknown>& input);
// The names of all bands, also for inputs that withChosenSlices returned. Raises E_INVALIDARG if they have none.
std::vector<std::string> bandNamesOf(const Ref<IUnknown>& input);

}  // namespace vexa
