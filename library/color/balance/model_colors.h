// A picture whose colours the images of a mosaic take: each place becomes as bright as it is there, and what the picture
// doesn't show as bright as what it does. Of a larger one only the mosaic's area counts. It may have pixels of another type,
// and fewer bands, which then count again.
#pragma once

#include "color/measure_image.h"
#include "platform/raster_core/memory_source.h"

namespace vexa {

class ModelColors {
public:
    ModelColors(const SourceBands& picture, const MosaicColors& mosaic);
    // Of all cells. Raises NotCorrected for a picture of another area.
    ImageMeasures measured(const GridGeometry& target) const;
    bool covers(const GridGeometry& target) const;  // but for parts of cells
    std::vector<BandStatistics> histograms() const;

private:
    MosaicColors mosaic_;  // as it is looked at here
    bool isThere_;
    std::shared_ptr<MemorySource> image_;  // what counts of the picture, as an image of the mosaic
};

}  // namespace vexa
