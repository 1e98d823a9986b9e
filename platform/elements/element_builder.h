// What the elements of mosaic datasets are told of an open one; see also IDataElementBuilder.
#pragma once

#include <vexa/data_elements.h>

namespace vexa {

// The size of its cells and the type of its pixels. Nothing happens when the dataset doesn't tell.
void describeCells(IUnknown* dataset, IDEMosaicDatasetImpl* element);

}  // namespace vexa
