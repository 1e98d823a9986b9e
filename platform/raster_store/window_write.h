// Writes pixels and their validity into the bands of a file.
#pragma once

#include "platform/raster_core/plane_view.h"
#include "platform/raster_store/gdal.h"

#include <optional>
#include <span>

namespace vexa {

// Writes the bands from `firstBand` on. Invalid pixels get the band's NoData value, or else are marked in its mask. If the
// bands share a mask, a pixel is valid if it is valid in any of these planes. Returns true if the file had no mask and
// got one. `noDataOfBands`: NoData values that the file will get when it is finished. `inHoles`: the value that invalid
// pixels have already.
bool writePlanes(GDALDataset& dataset, int32_t firstBand, int32_t column, int32_t row, std::span<const Plane> planes,
                 const GdalErrors& errors, std::span<const std::optional<double>> noDataOfBands = {},
                 std::optional<double> inHoles = {});

// Writes only the validity of pixels, for the bands from `firstBand` on. If the bands share a mask, it is as above.
void writeMask(GDALDataset& dataset, int32_t firstBand, int32_t column, int32_t row, std::span<const Plane> planes,
               const GdalErrors& errors);

// Has masks of TIFF files written into the file itself, as long as the object lives.
class InternalMasks {
    const ThreadOption option_{"GDAL_TIFF_INTERNAL_MASK", "YES"};
};

}  // namespace vexa
