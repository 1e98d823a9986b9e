// Queries that hosts make before they start a colour correction. They change nothing.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/ref.h>
#include <vexa/table.h>

namespace vexa {

// Whether some images of a mosaic dataset lack corrections while others have them. A selection with rows limits the
// check to these. Always false where images were corrected in several subsets.
bool lackCorrections(const Ref<IUnknown>& mosaic, ISelectionSet* selection, IQueryFilter* filter);

// The image that overlaps the most others; ties go to the larger common area. Null for an empty selection.
Ref<IRasterDataset> mostOverlapping(ISelectionSet* selection);

}  // namespace vexa
