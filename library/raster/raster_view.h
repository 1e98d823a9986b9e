// A raster's pixels as callers see them before its filter: bands of any sources in the raster's grid, reference and
// pixel type. A view is made from the properties of a raster object and is read-only from then on, so that many threads
// may read it.
#pragma once

#include "filter/open_source.h"
#include "pixel/viewed_bands.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/filled_windows.h"

namespace vexa {

struct BandOfRaster {
    SourceBands pixels;
    // Marks NoData pixels in addition to the band's own value.
    std::optional<double> noData;
    // Replaces the view's transform if it isn't null.
    Ref<IGeodataXform> xform;
    std::shared_ptr<const SourceShape> shape = pixels.source->shape();  // at the time of creation
    bool keepsNoData = true;                                            // false: the band's own NoData value is ignored

    bool operator==(const BandOfRaster& other) const {
        return pixels.source == other.pixels.source && pixels.firstBand == other.pixels.firstBand &&
               sameNoData(noData, other.noData) && keepsNoData == other.keepsNoData && xform == other.xform &&
               shape == other.shape;
    }
};

class RasterView final : public OpenSource, public PartlyFilled {
public:
    RasterView(const View& view, std::vector<BandOfRaster> bands, rstPixelType type);

    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    bool isSerial() const override;
    bool isCostly() const override;
    bool keepsFractions() const override { return keepsFractions_; }
    uint64_t revision() const override;
    std::optional<std::vector<CellWindow>> filledWindows() const override;
    Origin originOf(int32_t band) const override {
        const SourceBands& shown = shownBands_.at(static_cast<size_t>(band - 1));
        return {shown.source, shown.firstBand};
    }
    const Ref<IGeodataXform>& xform() const { return xform_; }  // that of the whole view, not those of single bands

    void readFrom(int32_t first, int64_t column, int64_t row, std::span<const Plane> planes) const override;

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override;
    void endWithColors(int32_t first, const CellArea& area, std::span<const Plane> planes, Resampling resampling) const;

    std::vector<std::unique_ptr<const ViewedBands>> parts_;  // successive bands of a source are read together
    std::vector<SourceBands> shownBands_;                    // the source of each band
    const Ref<IGeodataXform> xform_;
    std::shared_ptr<const SourceShape> shape_;
    bool mixes_ = false;
    bool keepsFractions_ = false;  // never where the view's type limits or rounds the values of its bands
};

}  // namespace vexa
