// Pixels and their validity between a band of a file and a plane.
#pragma once

#include "platform/raster_core/plane_view.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_source.h"

#include <span>

namespace vexa {

// The bands from `first` on. The cells lie inside, and each plane has its band's own type.
void readWindow(GDALDataset& dataset, const RasterInfo& info, int32_t first, const CellArea& area,
                std::span<const Plane> targets, Resampling resampling, const GdalErrors& errors);

// Planes for the bands from `first` on. Invalid pixels become the band's NoData value; without one, its mask tells of
// them. Where the bands of a file share one mask, it holds the pixels that are valid in any of these planes.
// True when the file had no mask and got one.
// `noDataOfBands`: values that the file will get when it is finished. `inHoles`: what invalid pixels hold already.
bool writePlanes(GDALDataset& dataset, int32_t first, int32_t column, int32_t row, std::span<const Plane> planes,
                 const GdalErrors& errors, std::span<const std::optional<double>> noDataOfBands = {},
                 std::optional<double> inHoles = {});

// Which pixels are valid alone, of all bands.
void writeMask(GDALDataset& dataset, int32_t column, int32_t row, std::span<const Plane> planes,
               const GdalErrors& errors);

// Masks of TIFF files go into the file, as long as this lives.
class InternalMasks {
public:
    InternalMasks() { CPLSetThreadLocalConfigOption("GDAL_TIFF_INTERNAL_MASK", "YES"); }
    ~InternalMasks() { CPLSetThreadLocalConfigOption("GDAL_TIFF_INTERNAL_MASK", nullptr); }
};

}  // namespace vexa
