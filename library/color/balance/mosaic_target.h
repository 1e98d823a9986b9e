// The target brightness of a mosaic around each place: the average of all images there. So neighbouring images get the
// same brightness, and an image without neighbours keeps its own. A cell is as wide as the surroundings that
// measureImage averages: with wider cells a forest would get the brightness of the fields around it.
//
//     MosaicTarget target(mosaic, images, group, settings);
//     for (...) target.add(measureImage(..., target.grid(), ...));
//     store(target.row());
#pragma once

#include "color/balance/target_groups.h"
#include "color/correction_table.h"
#include "color/measure_image.h"

namespace vexa {

// The row for all images of a balanced mosaic: its settings, without the target surface.
CorrectionRow settingsRow(CorrectionRecord::Kind kind, const MosaicColors& mosaic, const ColorSettings& settings);
std::vector<ValueRange> bandRanges(const MosaicColors& mosaic);

class MosaicTarget {
public:
    MosaicTarget(const MosaicColors& mosaic, std::span<const ImageColors> images, const TargetGroup& group,
                 const ColorSettings& settings);
    const GridGeometry& grid() const { return cells_.grid; }
    bool tellsMore() const { return tellsMore_; }  // whether images were added where the stored target had no data
    void add(const ImageMeasures& image);
    // Keeps the target of these cells for images that are added later, even where no pixel was measured: below images
    // that are hidden by a mask.
    void hold(const CellWindow& cells);
    CorrectionRow row() const;  // raises NotCorrected when too few cells are known to fit the surface

private:
    // Continues a stored target, which earlier images were adjusted to. Its known cells stay, and the grid grows by
    // whole cells to cover `extent`.
    void continueFrom(const CorrectionRow& storedTarget, const Box2& extent);

    const MosaicColors& mosaic_;
    const ColorSettings& settings_;
    LocalSurface cells_;
    std::vector<Moments> sums_;  // for each cell, band by band
    std::optional<CorrectionRecord> storedRecord_;
    std::vector<bool> isSettled_, isKept_;  // by cell: known in the stored target; kept for images that are added later
    bool tellsMore_ = false;
};

}  // namespace vexa
