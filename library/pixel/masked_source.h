// A source with other NoData values: further values are NoData, or the source's own value isn't. They are applied
// before any interpolation.
#pragma once

#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/pixel_source_object.h"

namespace vexa {

struct HoleValues {
    std::optional<double> marks;   // this value is NoData
    std::optional<double> doesnt;  // this value is valid, although the source has it as NoData
};

class MaskedSource final : public PixelSource {
public:
    MaskedSource(SourceBands bands, std::vector<HoleValues> holes);  // a value for each band

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t band) const override { return {bands_.source, bands_.firstBand - 1 + band}; }
    bool isSerial() const override { return bands_.source->isSerial(); }
    bool isCostly() const override { return bands_.source->isCostly(); }
    bool keepsFractions() const override { return true; }
    uint64_t revision() const override { return bands_.source->revision(); }

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override;
    void readMasked(int32_t first, const CellArea& area, std::span<const Plane> planes) const;

    const SourceBands bands_;
    const std::vector<HoleValues> holes_;
    std::shared_ptr<const SourceShape> shape_;
};

// A band with this NoData value, or without any.
SourceBands withNoData(SourceBands band, std::optional<double> noData);

}  // namespace vexa
