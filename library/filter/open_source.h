// A source that can also be read beyond its edges, as a raster that shows a part of its bands. Filters with a window
// then see the same neighbours whatever part is shown.
#pragma once

#include "platform/raster_core/cell_source.h"

namespace vexa {

class OpenSource : public CellSource {
public:
    // Reads cells without resampling, from any position and into planes of any type.
    virtual void readFrom(int32_t first, int64_t column, int64_t row, std::span<const Plane> planes) const = 0;

    using TakeTile = std::function<void(const CellWindow& tile, std::span<const Plane> planes)>;
    virtual void readAll(int32_t tileSize, const TakeTile& take) const;  // like readTiles

private:
    void readCells(int32_t firstBand, const CellWindow& window, std::span<const Plane> planes) const override {
        readFrom(firstBand, window.column, window.row, planes);
    }
};
using OpenPixels = std::shared_ptr<const OpenSource>;

// A source computed from another one with the same bands and extent. If it changes the meaning of the values, it
// overrides `originOf`.
class OpenOver : public OpenSource {
public:
    explicit OpenOver(OpenPixels source) : source_(std::move(source)) {
        SourceShape shape = *source_->shape();
        shape.levels.clear();  // filters need full-resolution cells, so pyramids aren't offered
        wholeShape_ = std::make_shared<const SourceShape>(std::move(shape));
    }
    std::shared_ptr<const SourceShape> shape() const override { return wholeShape_; }
    Origin originOf(int32_t band) const override { return {source_, band}; }
    uint64_t revision() const override { return source_->revision(); }
    bool isSerial() const override { return source_->isSerial(); }
    bool isCostly() const override { return true; }

protected:
    const OpenPixels source_;

private:
    std::shared_ptr<const SourceShape> wholeShape_;
};

}  // namespace vexa
