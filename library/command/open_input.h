// Opens the datasets that a command works on. An argument is a name object, a packed name, a path, or the open dataset
// itself.
//
// Each thread keeps some datasets open, because its next commands often use the same ones; "Finish" closes them. Only
// datasets are kept. Rasters over them are made for each command, since commands change their size and extent.
#pragma once

#include <vexa/dataset.h>
#include <vexa/table.h>

#include "command/args.h"

namespace vexa {

// Null when the argument is missing; raises when the dataset can't be opened. If the command's argument isn't a
// property set, or lacks the property, it may itself be the dataset.
Ref<IDataset> openDataset(const Args& args, std::string_view name, bool keep = false);
template<class I> Ref<I> openInput(const Args& args, std::string_view name, bool keep = false) {
    const Ref<I> dataset = openDataset(args, name, keep).template query<I>();
    if (!dataset) fail(E_INVALIDARG, "The command needs a dataset as \"" + std::string(name) + "\".");
    return dataset;
}

// A path may be "fields.shp", "places.gpkg" (its first table with shapes) or "places.gpkg/Fields".
Ref<ITable> openTable(const Args& args, std::string_view name, bool keep = false);

// An entry of the list "Rasters" or "Images", with its id in "ImageIDs" or -1.
struct InputDataset {
    Ref<IDataset> dataset;
    int32_t id;
};
std::vector<InputDataset> openDatasets(const Args& args);

// Closes the dataset that this thread keeps open for an argument; false if there is none.
bool releaseKept(const Args& args, std::string_view name);

}  // namespace vexa
