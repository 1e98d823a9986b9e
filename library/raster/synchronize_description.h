// Writes what pixels and file tell into the description of a raster: size, cells, type, colours, format.
#pragma once

#include <vexa/raster_dataset.h>
#include <vexa/ref.h>

#include <span>

namespace vexa {

// `raster` is a dataset with these bands, or a single band. S_FALSE when the action asks for nothing. On an error the
// stored description stays as it was.
HRESULT synchronizeDescription(IRasterDataset* raster, std::span<const Ref<IRasterBand>> bands, int32_t action,
                               int32_t value);

// The same for a description that isn't stored yet.
HRESULT describe(IRasterDataset* raster, std::span<const Ref<IRasterBand>> bands, int32_t action, int32_t value,
                 IPropertySet* metadata);

}  // namespace vexa
