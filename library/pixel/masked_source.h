// A source in which further values mark holes, beside those that it knows itself. They are holes before anything is mixed.
#pragma once

#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/pixel_source_object.h"

namespace vexa {

class MaskedSource final : public CellSource {
public:
    // One value, or none, for each band.
    MaskedSource(SourceBands bands, std::vector<std::optional<double>> noData);

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    bool isSerial() const override { return bands_.source->isSerial(); }
    uint64_t revision() const override { return bands_.source->revision(); }

private:
    void readInside(int32_t first, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override;
    void readCells(int32_t first, const CellWindow& window, std::span<const Plane> planes) const override;
    void readMasked(int32_t first, const CellArea& area, std::span<const Plane> planes) const;

    const SourceBands bands_;
    const std::vector<std::optional<double>> noData_;
    std::shared_ptr<const SourceShape> shape_;
};

}  // namespace vexa
