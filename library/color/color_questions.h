// What hosts ask before they have images corrected. None of it changes anything.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/ref.h>
#include <vexa/table.h>

namespace vexa {

// Whether images of a mosaic dataset have no corrections yet while others have; of a selection, if there is one with rows.
// Where images were corrected in several parts nobody can tell.
bool lackCorrections(const Ref<IUnknown>& mosaic, ISelectionSet* selection, IQueryFilter* filter);

// The image that overlaps most others, and of several the one with more in common with them. Null: nothing is selected.
Ref<IRasterDataset> mostOverlapping(ISelectionSet* selection);

}  // namespace vexa
