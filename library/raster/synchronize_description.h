// Writes into the description of a raster what its pixels and its file tell: size, cells, type, colours, format.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/ref.h>

#include <span>

namespace vexa {

// `raster` is a dataset with these bands, or one of its bands alone. S_FALSE when the action asks for nothing. A
// description is written whole or stays as it was.
HRESULT synchronizeDescription(IRasterDataset* raster, std::span<const Ref<IRasterBand>> bands, int32_t action,
                               int32_t value);

// The same for a description that is kept nowhere yet.
HRESULT describe(IRasterDataset* raster, std::span<const Ref<IRasterBand>> bands, int32_t action, int32_t value,
                 IPropertySet* metadata);

}  // namespace vexa
