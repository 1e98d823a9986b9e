// Changes pixels of a raster's file: in a copy that then takes the file's place, or in one transaction of a database. How
// the file keeps the pixels that are erased ("holes") is planned first. Then the change is written once; any failure is an
// error, and leaves the file as it was.
#pragma once

#include "platform/raster_store/raster_source.h"

#include <functional>

namespace vexa {

struct HolePlan {
    std::optional<double> noData;  // the raster first gets this value for no data, which none of its pixels has
    bool needsOwnMasks = false;    // the file is made anew, from a raster that has a mask for each band
};

// `plan` looks at the file as it is. Without it, the change erases nothing. A format that can't be changed once it is
// written is edited in a temporary TIFF file. Pyramids are built anew.
void changePixels(const std::shared_ptr<RasterSource>& file, Resampling pyramids,
                  const std::function<void(RasterSource& copy)>& write, const std::function<HolePlan()>& plan = {});

// The creation options that compress a new file as this one is. Lossy compression would change all pixels once more.
std::vector<std::string> packingOf(const RasterInfo& info);

}  // namespace vexa
