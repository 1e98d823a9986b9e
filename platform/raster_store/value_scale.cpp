#include "platform/raster_store/value_scale.h"

#include <vexa/pixel_filter.h>
#include <vexa/raster.h>

#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_source.h"

#include <algorithm>
#include <cmath>
#include <mutex>

namespace vexa {

std::vector<ValueScale> scalesOf(const std::vector<Description>& told) {
    std::vector<ValueScale> scales;
    for (size_t band = 1; band < told.size(); ++band) scales.push_back({told[band].scale, told[band].offset});
    return scales;
}

bool haveSameScales(const RasterInfo& a, const RasterInfo& b) {
    return std::ranges::equal(a.bands, b.bands, [](const BandInfo& one, const BandInfo& other) {
        return one.scale == other.scale && one.offset == other.offset;
    });
}

namespace {

// The scale of each band; 1 where none is known.
std::vector<ValueScale> scalesOf(const PixelSource& source) {
    std::vector<ValueScale> scales = scalesOf(descriptionsOf(source));
    scales.resize(source.shape()->bands.size());
    return scales;
}

using Scales = std::vector<ValueScale>;

class ScaledSource final : public ColoredSource {
public:
    // `scales` convert stored numbers to those that come out, and `left` is the scale that these still have. If they are
    // the source's own scales, they follow it.
    ScaledSource(std::shared_ptr<const PixelSource> stored, Scales scales, rstPixelType type, Scales left = {},
                 bool areOwn = false)
        : source_(std::move(stored)),
          left_(std::move(left)),
          areOwn_(areOwn),
          scales_(std::make_shared<const Scales>(std::move(scales))) {
        SourceShape shape = *source_->shape();
        for (SourceBand& band : shape.bands) band = {type, std::nullopt};
        shape_ = std::make_shared<const SourceShape>(std::move(shape));
    }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    bool isSerial() const override { return source_->isSerial(); }
    bool isCostly() const override { return source_->isCostly(); }
    uint64_t revision() const override { return source_->revision(); }
    Colors colors(int32_t) const override { return {}; }
    std::vector<Description> descriptions() const override {
        std::vector<Description> result = descriptionsOf(*source_);
        for (size_t band = 1; band < result.size(); ++band) {
            const ValueScale left = band <= left_.size() ? left_[band - 1] : ValueScale();
            result[band].scale = left.factor;
            result[band].offset = left.offset;
        }
        return result;
    }

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        // The file may be replaced during the read by one with another scale, as each forecast has its own.
        std::shared_ptr<const Scales> scales;
        uint64_t moves = 0;
        int turns = 3;
        do {
            moves = RasterSource::moves();
            scales = scalesAt(moves);
            source_->read(firstBand, area, planes, resampling);
        } while (areOwn_ && moves != RasterSource::moves() && --turns > 0);
        auto scale = scales->begin() + firstBand - 1;
        for (const Plane& plane : planes) {
            const auto [factor, offset] = scale != scales->end() ? *scale++ : ValueScale();
            visitPlane(plane, [&](const auto& view) {
                view.forEachValid([&](auto& value) {
                    using T = std::decay_t<decltype(value)>;
                    if constexpr (std::is_floating_point_v<T>) value = static_cast<T>(value * factor + offset);
                });
            });
        }
    }

    std::shared_ptr<const Scales> scalesAt(uint64_t moves) const {
        const std::lock_guard lock(mutex_);
        if (areOwn_ && moves != movesSeen_) {
            scales_ = std::make_shared<const Scales>(scalesOf(*source_));
            movesSeen_ = moves;
        }
        return scales_;
    }

    const std::shared_ptr<const PixelSource> source_;
    const Scales left_;
    const bool areOwn_;
    std::shared_ptr<const SourceShape> shape_;
    mutable std::mutex mutex_;  // for the members below
    mutable std::shared_ptr<const Scales> scales_;
    mutable uint64_t movesSeen_ = 0;
};

}  // namespace

SourceBands describedBand(const Ref<IUnknown>& object) {
    Ref<IRasterBand> band = object.query<IRasterBand>();
    if (!band) {
        const auto filtered = object.query<IPixelOperation>();
        const auto bands = object.query<IRasterBandCollection>();
        Ref<IPixelFilter> filter;
        if (filtered) check(filtered->get_PixelFilter(filter.out()));
        if (filter) return pixelsOf(object.get());  // the filter may change values
        if (!bands || failed(bands->Item(0, band.out())) || !band) return {};
    }
    return pixelsOf(band.get());
}

ValueScale scaleOf(const Ref<IUnknown>& shown) {
    const SourceBands band = describedBand(shown);
    return band.source ? scalesOf(*band.source).at(static_cast<size_t>(band.firstBand - 1)) : ValueScale();
}

SourceBands trueValues(const SourceBands& stored, const ValueScale& scale) {
    if (scale.isPlain()) return stored;
    const std::vector<ValueScale> all(stored.source->shape()->bands.size(), scale);
    return {std::make_shared<ScaledSource>(stored.source, all, PT_F64), stored.firstBand, stored.count};
}

namespace {

std::shared_ptr<const PixelSource> scaled(const std::shared_ptr<const PixelSource>& stored, const Scales& scales,
                                          Scales left = {}, bool areOwn = false) {
    if (std::ranges::all_of(scales, &ValueScale::isPlain)) return stored;
    const rstPixelType type = stored->shape()->type();
    const bool isSmall = bitsPerPixel(type) <= 16 || type == PT_F32;
    return std::make_shared<ScaledSource>(stored, scales, isSmall ? PT_F32 : PT_F64, std::move(left), areOwn);
}

}  // namespace

std::shared_ptr<const PixelSource> trueValues(const std::shared_ptr<const PixelSource>& stored,
                                              const std::vector<ValueScale>& scales) {
    return scaled(stored, scales, {}, true);
}

std::shared_ptr<const PixelSource> trueValues(const std::shared_ptr<const PixelSource>& stored) {
    return trueValues(stored, scalesOf(*stored));
}

namespace {

// The type that a band's numbers fit into. Intermediate sources often have a larger type, which doesn't make the
// numbers larger.
rstPixelType typeOfNumbers(const PixelSource& source, int32_t band) {
    const rstPixelType type = source.shape()->bands.at(static_cast<size_t>(band - 1)).type;
    const Origin origin = source.originOf(band);
    if (!origin.source || origin.keptProperties == Kept::role) return type;
    const rstPixelType before = typeOfNumbers(*origin.source, origin.band);
    return typeHolding(type, before) == type ? before : type;
}

// True if rounding to integers would leave fewer than 10 different values. Reflectances from 0 to 1 would all become 0
// or 1, while heights in whole metres are still useful.
bool loseMostValues(const ValueScale& scale, rstPixelType type, rstPixelType other) {
    constexpr double fewest = 10;
    const ValueRange range = rangeOf(type);
    return std::abs(scale.factor) < 1 && isInteger(type) && isInteger(other) &&
           (range.maximum - range.minimum) * std::abs(scale.factor) < fewest;
}

}  // namespace

SourceBands storedAs(const SourceBands& pixels, const PixelSource& other) {
    std::vector<ValueScale> scales = scalesOf(*pixels.source), targetScales(scales.size());
    const std::vector<ValueScale> wanted = scalesOf(other);
    const rstPixelType otherType = other.shape()->type();
    for (size_t i = 0; i < wanted.size(); ++i)
        if (const size_t band = i + static_cast<size_t>(pixels.firstBand) - 1; band < targetScales.size())
            targetScales[band] = wanted[i];
    for (size_t i = 0; i < scales.size(); ++i) {
        ValueScale& scale = scales[i];
        scale = scale == targetScales[i] ? ValueScale()
                                         : ValueScale{scale.factor / targetScales[i].factor,
                                                      (scale.offset - targetScales[i].offset) / targetScales[i].factor};
        const int64_t place = static_cast<int64_t>(i) + 1 - pixels.firstBand;
        if (place >= 0 && place < pixels.count && !scale.isPlain() &&
            loseMostValues(scale, typeOfNumbers(*pixels.source, static_cast<int32_t>(i) + 1), otherType)) {
            const auto* const file = dynamic_cast<const RasterSource*>(&other);
            fail(E_INVALIDARG,
                 (file ? file->path() : "The other raster") +
                     " has whole numbers of another scale: hardly any of these small values would be left.");
        }
    }
    return {scaled(pixels.source, scales, targetScales), pixels.firstBand, pixels.count};
}

}  // namespace vexa
