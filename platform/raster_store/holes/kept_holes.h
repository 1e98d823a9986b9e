// Prepares pixels for a file that has both a mask and a NoData value. A masked pixel that is overwritten with the
// NoData value stays masked. This matters for new photos, which keep their masks (new_raster.h): all written pixels would be
// valid otherwise. Pixels that are valid already may have the value, as in files of other programs.
#pragma once

#include "platform/raster_core/owned_mask.h"
#include "platform/raster_store/gdal.h"

#include <span>
#include <vector>

namespace vexa {

class KeptHoles {
public:
    KeptHoles(GDALDataset& file, int32_t first, int32_t column, int32_t row, std::span<const Plane> planes,
              const GdalErrors& errors);
    KeptHoles(const KeptHoles&) = delete;
    std::span<const Plane> planes() const { return planes_; }

private:
    std::vector<Plane> planes_;
    std::vector<OwnedMask> masks_;
};

}  // namespace vexa
