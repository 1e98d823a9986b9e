// The datasets that a command works on. An argument names one by a name object, a packed one or a path; or it holds the
// open dataset itself.
//
// Each thread keeps some of them open for its next commands, which often read or write the same one ("Finish" closes
// them). Only datasets are kept: a raster over one is made anew for each command, as commands change its size and extent.
#pragma once

#include <vexa/dataset.h>

#include "command/args.h"

namespace vexa {

// Null when the argument has none; raises when it can't be opened. An argument that is no property set, or lacks the
// property, may be the dataset itself.
Ref<IDataset> openDataset(const Args& args, std::string_view name, bool keep = false);
template<class I> Ref<I> openInput(const Args& args, std::string_view name, bool keep = false) {
    const Ref<I> dataset = openDataset(args, name, keep).template query<I>();
    if (!dataset) fail(E_INVALIDARG, "The command needs a dataset as \"" + std::string(name) + "\".");
    return dataset;
}

// Those of the list "Rasters", or "Images", with the ids that "ImageIDs" gives them (-1 without).
struct InputDataset {
    Ref<IDataset> dataset;
    int32_t id;
};
std::vector<InputDataset> openDatasets(const Args& args);

// Closes what this thread keeps open of an argument; false when there is nothing.
bool releaseKept(const Args& args, std::string_view name);

}  // namespace vexa
