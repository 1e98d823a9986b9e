// A raster with the uncommitted edits of one band laid over it. Where nothing was edited it is read as before, pyramids
// included; only pixels that overlap edited cells are computed anew.
#pragma once

#include "platform/raster_core/pixel_source.h"
#include "raster/edit_journal.h"

namespace vexa {

class EditedBand final : public PixelSource {
public:
    EditedBand(std::shared_ptr<const PixelSource> source, int32_t band, std::shared_ptr<const EditJournal> edits)
        : source_(std::move(source)), band_(band), edits_(std::move(edits)) {}

    const PixelSource* source() const { return source_.get(); }
    std::shared_ptr<const SourceShape> shape() const override { return source_->shape(); }
    Origin originOf(int32_t band) const override { return {source_, band}; }
    uint64_t revision() const override { return std::max(source_->revision(), edits_->revision()); }
    bool isSerial() const override { return source_->isSerial(); }
    bool isCostly() const override { return source_->isCostly(); }
    bool keepsFractions() const override { return true; }

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override;
    void readOnce(int32_t first, const CellArea& area, std::span<const Plane> planes, Resampling resampling) const;

    const std::shared_ptr<const PixelSource> source_;
    const int32_t band_;
    const std::shared_ptr<const EditJournal> edits_;
};

// Merges areas that overlap into their bounding box, so that no two areas of the result overlap.
std::vector<EditedArea> separated(const std::vector<EditedArea>& areas);

}  // namespace vexa
