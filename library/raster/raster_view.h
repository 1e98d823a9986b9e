// A raster's pixels as callers see them: bands of any sources in the raster's grid, reference and pixel type, through its
// filter. Made from the properties of a raster object, and read-only from then on, so that many threads may read it.
#pragma once

#include "filter/filter_at.h"
#include "pixel/viewed_bands.h"
#include "platform/raster_core/cell_source.h"
#include "platform/raster_core/nodata.h"

namespace vexa {

struct BandOfRaster {
    SourceBands pixels;
    std::optional<double> noData;                                       // marks holes beside those that the band knows
    Ref<IGeodataXform> xform;                                           // in place of the view's, where there is one
    std::shared_ptr<const SourceShape> shape = pixels.source->shape();  // of now
    bool keepsNoData = true;                                            // false: the band's own value marks none

    bool operator==(const BandOfRaster& other) const {
        return pixels.source == other.pixels.source && pixels.first == other.pixels.first &&
               sameNoData(noData, other.noData) && keepsNoData == other.keepsNoData && xform == other.xform &&
               shape == other.shape;
    }
};

class RasterView final : public CellSource {
public:
    RasterView(const View& view, std::vector<BandOfRaster> bands, rstPixelType type, Ref<IPixelFilter> filter);

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    bool isSerial() const override;
    bool isCostly() const override;
    uint64_t revision() const override;

    using TakeTile = std::function<void(const CellWindow& tile, std::span<const Plane> planes)>;
    // All of it, as readTiles does. A filter that takes one block after the other keeps nobody else waiting: what it gets is
    // read by many threads before.
    void readAll(int32_t tileSize, const TakeTile& take) const;

    // Cell for cell, from any place on: beyond the raster there may be more of its bands.
    void readFrom(int32_t first, int64_t column, int64_t row, std::span<const Plane> planes) const;

private:
    void readInside(int32_t first, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override;
    void readCells(int32_t first, const CellWindow& window, std::span<const Plane> planes) const override {
        readFrom(first, window.column, window.row, planes);
    }
    void readPlain(int32_t first, const CellArea& area, std::span<const Plane> planes,
                   Resampling resampling = Resampling::nearest) const;
    // What the filter gets for a part of the raster, its surroundings included.
    struct Unfiltered {
        BlockPlace place;
        Ref<IPixelBlock> block;
    };
    Unfiltered readUnfiltered(const CellWindow& part, rstPixelType type) const;
    void filter(const Unfiltered& part, int32_t first, std::span<const Plane> planes) const;
    bool areBandsSerial() const;

    std::vector<std::unique_ptr<const ViewedBands>>
        parts_;  // bands that follow each other in a source are read together
    std::shared_ptr<const SourceShape> shape_;
    const Ref<IPixelFilter> filter_;
    const FilterReach reach_;
    mutable std::mutex filtering_;  // for a filter that has one block at a time
};

}  // namespace vexa
