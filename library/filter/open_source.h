// A source that may go on beyond its edges, as a raster does that shows a part of its bands: whoever looks around a pixel
// sees the same surroundings whatever part is shown.
#pragma once

#include "platform/raster_core/cell_source.h"

namespace vexa {

class OpenSource : public CellSource {
public:
    // Cells one for one from any place on, into planes of any type.
    virtual void readFrom(int32_t first, int64_t column, int64_t row, std::span<const Plane> planes) const = 0;

    using TakeTile = std::function<void(const CellWindow& tile, std::span<const Plane> planes)>;
    virtual void readAll(int32_t tileSize, const TakeTile& take) const;  // as readTiles does

private:
    void readCells(int32_t first, const CellWindow& window, std::span<const Plane> planes) const override {
        readFrom(first, window.column, window.row, planes);
    }
};
using OpenPixels = std::shared_ptr<const OpenSource>;

// One that is made of another one's pixels, with the same bands in the same place. One that makes other values says so
// (`originOf`).
class OpenOver : public OpenSource {
public:
    explicit OpenOver(OpenPixels source) : source_(std::move(source)) {
        SourceShape shape = *source_->shape();
        shape.levels.clear();  // filters work on whole cells, so that all are read whatever is shown
        whole_ = std::make_shared<const SourceShape>(std::move(shape));
    }
    std::shared_ptr<const SourceShape> shape() const override { return whole_; }
    Origin originOf(int32_t band) const override { return {source_, band}; }
    uint64_t revision() const override { return source_->revision(); }
    bool isSerial() const override { return source_->isSerial(); }
    bool isCostly() const override { return true; }

protected:
    const OpenPixels source_;

private:
    std::shared_ptr<const SourceShape> whole_;
};

}  // namespace vexa
