// Enumerators of datasets for workspaces and names. Each also answers as an IEnumDataset.
#pragma once

#include "dataset/dataset_entries.h"

#include <vexa/ref.h>

namespace vexa {

// The datasets of a workspace; `entries` come from its folder (dataset_entries.h).
Ref<IEnumDatasetName> enumerateDatasets(IWorkspace* workspace, std::vector<DatasetEntry> entries);
// The bands of a dataset, or the datasets of a container.
Ref<IEnumDatasetName> enumerateParts(IDatasetName* dataset);

}  // namespace vexa
