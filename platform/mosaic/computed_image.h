// Another catalog or a function raster as an image of a catalog, while it is open. Its pixels are put together from what
// lay below when it was opened, so it has to be opened again once that has changed.
#pragma once

#include <vexa/ref.h>

#include "platform/raster_store/raster_source.h"

namespace vexa {

class ComputedImage {
public:
    explicit ComputedImage(const std::string& path);

    const std::shared_ptr<RasterSource>& pixels() const { return pixels_; }
    // The image as it is now; null if nothing has changed, or if it can't be opened at the moment.
    std::shared_ptr<ComputedImage> openAgain();

private:
    uint64_t shownNow() const;

    std::string path_;
    int64_t files_;           // the state of its own files when it was opened
    Ref<IUnknown> function_;  // the dataset of a function raster, which knows what lies below it
    uint64_t shown_;          // the state of what it shows: a catalog's rows, or all that a function is computed from
    std::shared_ptr<RasterSource> pixels_;
};

}  // namespace vexa
