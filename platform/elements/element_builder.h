// Fills elements of mosaic datasets from an open dataset; see also IDataElementBuilder.
#pragma once

#include <vexa/data_elements.h>

namespace vexa {

// Sets the cell size and the pixel type. Does nothing when the dataset has neither.
void describeCells(IUnknown* dataset, IDEMosaicDatasetImpl* element);

}  // namespace vexa
