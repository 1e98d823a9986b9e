/*
 * Copies the planes of a write and, band by band from `first`, gives them masks of its own where
 * pixels have the band's NoData value. planes() refers to these masks, so the object must outlive
 * its use.
 */
#include "platform/raster_store/holes/kept_holes.h"

#include "platform/raster_core/nodata.h"
#include "platform/raster_store/raster_describe.h"

namespace vexa {

KeptHoles::KeptHoles(GDALDataset& file, int32_t first, int32_t column, int32_t row, std::span<const Plane> planes,
                     const GdalErrors& errors)
    : planes_(planes.begin(), planes.end()) {
    for (Plane& plane : planes_) {
        GDALRasterBand& band = *file.GetRasterBand(first++);
        const std::optional<double> noData = noDataOf(band);
        if (!noData || band.GetMaskFlags() & (GMF_ALL_VALID | GMF_NODATA | GMF_ALPHA)) continue;
        Plane maskedPlane = plane;
        maskedPlane.mask = masks_.emplace_back(plane.mask);
        maskNoData(maskedPlane, *noData);
        if (maskedPlane.mask.countValid() == plane.mask.countValid()) continue;

        std::vector<uint8_t> mask(plane.size());
        if (band.GetMaskBand()->RasterIO(GF_Read, column, row, plane.width, plane.height, mask.data(), plane.width,
                                         plane.height, GDT_Byte, 0, 0, nullptr) != CE_None)
            errors.raise("can't be read", STG_E_READFAULT);
        // maskNoData() has cleared all pixels that have the value. With 0 as the value, a 0 on a
        // valid cell is set again here; one on a masked cell stays cleared.
        for (size_t i = 0; i < mask.size(); ++i)
            if (mask[i] && plane.mask.isValid(i)) maskedPlane.mask.set(i);
        plane = maskedPlane;
    }
}

}  // namespace vexa
