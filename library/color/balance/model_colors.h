// A picture whose colours the images of a mosaic take. Where it shows the mosaic's area, each place becomes as bright as it
// is there; one of another area tells how bright all of it shall be.
#pragma once

#include "color/measure_image.h"

namespace vexa {

class ModelColors {
public:
    // Raises E_INVALIDARG for a picture with other pixels than the mosaic has.
    ModelColors(SourceBands pixels, const MosaicColors& mosaic);
    ImageMeasures measured(const GridGeometry& target) const;
    std::vector<BandStatistics> histograms() const;

private:
    const SourceBands pixels_;
    MosaicColors mosaic_;
    Box2 extent_;  // of the picture, in the map
};

}  // namespace vexa
