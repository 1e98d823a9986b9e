#include "platform/raster_store/value_scale.h"

#include <vexa/pixel_filter.h>
#include <vexa/raster.h>

#include "platform/raster_store/file_change.h"
#include "platform/raster_store/raster_input.h"

#include <cmath>

namespace vexa {
namespace {

ValueScale scaleIn(GDALDataset& dataset, int32_t band = 1) {
    GDALRasterBand& told = *dataset.GetRasterBand(band);
    const ValueScale scale{told.GetScale(), told.GetOffset()};
    const bool isOne = std::isfinite(scale.factor) && scale.factor != 0 && std::isfinite(scale.offset);
    return isOne ? scale : ValueScale();
}
ValueScale scaleIn(const RasterSource& file, int32_t band) {
    ValueScale scale;
    file.use([&](GDALDataset& dataset) { scale = scaleIn(dataset, band); });
    return scale;
}

class ScaledSource final : public PixelSource {
public:
    ScaledSource(std::shared_ptr<const PixelSource> stored, const ValueScale& scale)
        : stored_(std::move(stored)), scale_(scale) {
        SourceShape shape = *stored_->shape();
        for (SourceBand& band : shape.bands) band = {PT_F64, std::nullopt};
        shape_ = std::make_shared<const SourceShape>(std::move(shape));
    }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    bool isSerial() const override { return stored_->isSerial(); }
    bool isCostly() const override { return stored_->isCostly(); }
    uint64_t revision() const override { return stored_->revision(); }

private:
    void readInside(int32_t first, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        stored_->read(first, area, planes, resampling);
        for (const Plane& plane : planes)
            plane.as<double>().forEachValid([&](double& value) { value = value * scale_.factor + scale_.offset; });
    }

    const std::shared_ptr<const PixelSource> stored_;
    const ValueScale scale_;
    std::shared_ptr<const SourceShape> shape_;
};

}  // namespace

ValueScale scaleOf(const Ref<IUnknown>& shown) {
    Ref<IRasterBand> band = shown.query<IRasterBand>();
    if (!band && shown.query<IRaster>()) {
        const auto filtered = shown.query<IPixelOperation>();
        const auto bands = shown.query<IRasterBandCollection>();
        Ref<IPixelFilter> filter;
        if (filtered) check(filtered->get_PixelFilter(filter.out()));
        if (filter || !bands || failed(bands->Item(0, band.out())) || !band) return {};
    }
    Ref<IUnknown> dataset = shown;
    if (band) {
        Ref<IRasterDataset> own;
        check(band->get_RasterDataset(own.out()));
        dataset = own;
    }
    const auto file = dataset ? fileBehind(dataset) : nullptr;
    return file ? scaleIn(*file, band ? pixelsOf(band.get()).first : 1) : ValueScale();
}

void keepScale(const std::string& path, const ValueScale& scale) {
    changeFile(path, {.make =
                          [&](GDALDataset& dataset) {
                              GDALRasterBand& band = *dataset.GetRasterBand(1);
                              return std::max(band.SetScale(scale.factor), band.SetOffset(scale.offset));
                          },
                      .isThere = [&](GDALDataset& dataset) { return scaleIn(dataset) == scale; }});
}

SourceBands trueValues(const SourceBands& stored, const ValueScale& scale) {
    if (scale.isPlain()) return stored;
    return {std::make_shared<ScaledSource>(stored.source, scale), stored.first, stored.count};
}

}  // namespace vexa
