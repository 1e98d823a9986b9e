// How bright the mosaic shall be around each place: what all images together show there. So neighbours meet, and where an
// image lies alone it stays as it is. The cells tell as much as what measureImage takes for the surroundings of a place: by
// wider ones a wood would be told to be as bright as the fields around it.
//
//     MosaicTarget target(mosaic, images, group, settings);
//     for (...) target.add(measureImage(..., target.grid(), ...));
//     store(target.row());
#pragma once

#include "color/balance/target_groups.h"
#include "color/correction_table.h"
#include "color/measure_image.h"

namespace vexa {

// What is stored of a balanced mosaic beside its images, but for the surface.
CorrectionRow settingsRow(CorrectionRecord::Kind kind, const MosaicColors& mosaic, const ColorSettings& settings);
std::vector<ValueRange> bandRanges(const MosaicColors& mosaic);

class MosaicTarget {
public:
    MosaicTarget(const MosaicColors& mosaic, std::span<const ImageColors> images, const TargetGroup& group,
                 const ColorSettings& settings);
    const GridGeometry& grid() const { return cells_.grid; }
    bool tellsMore() const { return tellsMore_; }  // than the stored one
    void add(const ImageMeasures& image);
    // Below an image that a mask hides in part these stay for those that join later, even where nothing is known.
    void hold(const CellWindow& cells);
    CorrectionRow row() const;  // raises NotCorrected when too little is known for the surface

private:
    // Other images aim at a stored one already. It stays where it knows anything, and grows by whole cells to hold `extent`.
    void goOnFrom(const CorrectionRow& stored, const Box2& extent);

    const MosaicColors& mosaic_;
    const ColorSettings& settings_;
    LocalSurface cells_;
    std::vector<Moments> sums_;  // band after band
    std::optional<CorrectionRecord> stored_;
    std::vector<bool> settled_, held_;  // cells: of the stored one, and for images that join later
    bool tellsMore_ = false;
};

}  // namespace vexa
