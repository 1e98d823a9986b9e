// The slices that a chain is computed over. A slice filter chooses them for all that lies below it: while it is bound, the
// functions there are bound anew over inputs that show these slices alone. What has no slices is read as it is.
#pragma once

#include <vexa/function_raster.h>
#include <vexa/ref.h>

#include <string>
#include <vector>

namespace vexa {

// While it lives, for the calling thread. What is chosen further out counts, too.
class ChosenSlices {
public:
    explicit ChosenSlices(IMultidimensionalDefinition* definition);
    ~ChosenSlices();
    ChosenSlices(const ChosenSlices&) = delete;

    const Ref<IMultidimensionalDefinition> definition;
    const ChosenSlices* const outer;
};

// Likewise, images stay where they were taken: functions that put them elsewhere don't. The caller's own datasets and rasters
// go on to show the map.
class ImagesAsTaken {
public:
    ImagesAsTaken();
    ~ImagesAsTaken();
    ImagesAsTaken(const ImagesAsTaken&) = delete;

private:
    const bool outer_;
};

// What a function reads in the place of an input; the input itself while nothing is chosen.
Ref<IUnknown> withChosenSlices(const Ref<IUnknown>& input);
std::vector<std::string> bandNamesOf(const Ref<IUnknown>& input);  // also of what the other gives; raises E_INVALIDARG

}  // namespace vexa
