// Pixels on their way into a file that tells its holes by a mask, and has a value for no data as well. A hole that gets that value
// stays one: a new raster has its mask before anybody says which value it is, and would show all that is written as valid.
// What is valid already may have the value, as in files of other programs.
#pragma once

#include "platform/raster_core/plane_view.h"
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
    std::vector<std::vector<uint8_t>> bits_;
};

}  // namespace vexa
