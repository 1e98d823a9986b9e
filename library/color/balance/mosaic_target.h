// How bright the mosaic shall be around each place: what all images together show there. The cells are wide enough for
// several images to lie in each, as one alone would only be told to stay as it is.
//
//     MosaicTarget target(mosaic, images.size(), settings);
//     for (...) target.add(measureImage(..., target.grid(), ...));
//     store(target.row());
#pragma once

#include "color/correction_table.h"
#include "color/measure_image.h"

namespace vexa {

// What is stored of a balanced mosaic beside its images, but for the surface.
CorrectionRow settingsRow(CorrectionRecord::Kind kind, const MosaicColors& mosaic, const ColorSettings& settings);
std::vector<ValueRange> bandRanges(const MosaicColors& mosaic);

class MosaicTarget {
public:
    MosaicTarget(const MosaicColors& mosaic, size_t images, const ColorSettings& settings);
    const GridGeometry& grid() const { return cells_.grid; }
    void add(const ImageMeasures& image);
    CorrectionRow row() const;  // raises NotCorrected when too little is known for the surface

private:
    const MosaicColors& mosaic_;
    const ColorSettings& settings_;
    LocalSurface cells_;
    std::vector<Moments> sums_;  // band after band
};

}  // namespace vexa
