// A reference picture whose colours the images of a mosaic take: each place gets the brightness that the picture has
// there, or the picture's mean where it has no pixels. Only the mosaic's area counts. The picture may have another
// pixel type, and fewer bands, which are then repeated.
#pragma once

#include "color/measure_image.h"
#include "platform/raster_core/memory_source.h"

namespace vexa {

class ModelColors {
public:
    ModelColors(const SourceBands& picture, const MosaicColors& mosaic);
    // The measures over all cells of `target`. Raises NotCorrected when the picture lies outside of the mosaic's area.
    ImageMeasures measuresOn(const GridGeometry& target) const;
    bool covers(const GridGeometry& target) const;  // a missing part of a cell doesn't count
    std::vector<BandStatistics> histograms() const;

private:
    MosaicColors mosaic_;  // the mosaic's settings, adapted to the picture's pixels
    bool isThere_;
    std::shared_ptr<MemorySource> image_;  // the picture's part inside the mosaic, as an image of the mosaic
};

}  // namespace vexa
