// Enumerators of datasets for those who hold them: workspaces and names. What they answer is an IEnumDataset too.
#pragma once

#include "dataset/dataset_entries.h"

#include <vexa/ref.h>

namespace vexa {

// The datasets of a workspace; `entries` out of its folder (see dataset_entries.h).
Ref<IEnumDatasetName> enumerateDatasets(IWorkspace* workspace, std::vector<DatasetEntry> entries);
// The bands of a dataset, or what a container holds.
Ref<IEnumDatasetName> enumerateParts(IDatasetName* dataset);

}  // namespace vexa
