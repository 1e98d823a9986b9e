// A source in which further values mark holes, beside those that it knows itself, or one of these doesn't. They are holes, or
// none, before anything is mixed.
#pragma once

#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/pixel_source_object.h"

namespace vexa {

struct HoleValues {
    std::optional<double> marks;
    std::optional<double> doesnt;  // though the source says so
};

class MaskedSource final : public CellSource {
public:
    MaskedSource(SourceBands bands, std::vector<HoleValues> holes);  // of each band

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t band) const override { return {bands_.source, bands_.first - 1 + band}; }
    bool isSerial() const override { return bands_.source->isSerial(); }
    bool isCostly() const override { return bands_.source->isCostly(); }
    uint64_t revision() const override { return bands_.source->revision(); }

private:
    void readInside(int32_t first, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override;
    void readCells(int32_t first, const CellWindow& window, std::span<const Plane> planes) const override;
    void readMasked(int32_t first, const CellArea& area, std::span<const Plane> planes) const;

    const SourceBands bands_;
    const std::vector<HoleValues> holes_;
    std::shared_ptr<const SourceShape> shape_;
};

// One band whose holes have this value, or none.
SourceBands withNoData(SourceBands band, std::optional<double> noData);

}  // namespace vexa
