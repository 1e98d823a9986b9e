/*
 * Converts pixel values between the numbers that a file stores and those of another scale, by
 * sources that wrap another source and convert as they are read. ScaledSource multiplies and adds,
 * and offers floats. FixedScale passes pixels on as they are until the scale of the file changes,
 * and then uses a ScaledSource to bring them back into the scale that it began with. Both compare
 * RasterSource::moves() with the last count they saw, which spares them looking up the scales for
 * each read. trueValues() unwraps a FixedScale, so that it starts from the stored numbers.
 */
#include "platform/raster_store/value_scale.h"

#include <vexa/pixel_filter.h>
#include <vexa/raster.h>

#include "platform/raster_core/convert.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/filled_windows.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_source.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <mutex>

namespace vexa {

// Entry 0 of `told` isn't a band, so band 1 comes from entry 1 and gets index 0 in the result.
std::vector<ValueScale> scalesOf(const std::vector<Description>& told) {
    std::vector<ValueScale> scales;
    for (size_t band = 1; band < told.size(); ++band) scales.push_back({told[band].scale, told[band].offset});
    return scales;
}

// A band without a new scale loses the one it had, so an empty `scales` describes values that are
// fully converted.
std::vector<Description> withScales(std::vector<Description> told, const std::vector<ValueScale>& scales) {
    for (size_t band = 1; band < told.size(); ++band) {
        const ValueScale scale = band <= scales.size() ? scales[band - 1] : ValueScale();
        told[band].scale = scale.factor;
        told[band].offset = scale.offset;
    }
    return told;
}

bool haveSameScales(const RasterInfo& a, const RasterInfo& b) {
    return std::ranges::equal(a.bands, b.bands, [](const BandInfo& one, const BandInfo& other) {
        return one.scale == other.scale && one.offset == other.offset;
    });
}

namespace {

// The scale of each band; 1 where none is known.
std::vector<ValueScale> scalesOf(const PixelSource& source) {
    // Descriptions may be missing or fewer than the bands. The result has one entry for each band
    // of the shape, which the callers that use at() rely on.
    std::vector<ValueScale> scales = scalesOf(descriptionsOf(source));
    scales.resize(source.shape()->bands.size());
    return scales;
}

using Scales = std::vector<ValueScale>;

// What leads from numbers in one scale to those in another.
ValueScale changeOf(const ValueScale& from, const ValueScale& to) {
    // Both scales describe the same value: number * from.factor + from.offset = result * to.factor
    // + to.offset. From {0.1, 0} to {0.5, 10} gives {0.2, -20}: a stored 200, which means 20,
    // becomes 20, and 20 * 0.5 + 10 is 20 again.
    return from == to ? ValueScale() : ValueScale{from.factor / to.factor, (from.offset - to.offset) / to.factor};
}

class ScaledSource final : public ColoredSource {
public:
    // `scales` convert stored numbers to those that come out, and `left` is the scale that these still have. If they come
    // from the source's own scales, they follow it.
    ScaledSource(std::shared_ptr<const PixelSource> stored, Scales scales, rstPixelType type, Scales left = {},
                 bool areOwn = false)
        : source_(std::move(stored)),
          left_(std::move(left)),
          areOwn_(areOwn),
          scales_(std::make_shared<const Scales>(std::move(scales))) {
        SourceShape shape = *source_->shape();
        // The nodata value is dropped, as it is a stored number and would mean something else
        // among converted ones.
        for (SourceBand& band : shape.bands) band = {type, std::nullopt};
        shape_ = std::make_shared<const SourceShape>(std::move(shape));
    }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    bool isSerial() const override { return source_->isSerial(); }
    bool isCostly() const override { return source_->isCostly(); }
    uint64_t revision() const override { return source_->revision(); }
    Colors colors(int32_t) const override { return {}; }
    // Tells the scale that is still to be applied, so that whoever converts the result further
    // doesn't apply the file's scale twice.
    std::vector<Description> descriptions() const override { return withScales(descriptionsOf(*source_), left_); }

private:
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        // The file may be replaced during the read by one with another scale, as each forecast has its own.
        std::shared_ptr<const Scales> scales, next = scalesNow();
        // Reads again until the scales are the same before and after. They are compared by value,
        // so a change of another file, or one that keeps the scale, costs no second read.
        do {
            scales = next;
            source_->read(firstBand, area, planes, resampling);
            next = scalesNow();
        } while (*next != *scales);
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

    std::shared_ptr<const Scales> scalesNow() const {
        const uint64_t moves = RasterSource::moves();  // taken first, so that a later change is looked at again
        const std::lock_guard lock(mutex_);
        // Scales given by the caller stay for good. Own ones are reduced by what is to be left:
        // with 0.01 in the file and 0.1 left, numbers are multiplied by 0.1.
        if (areOwn_ && moves != movesSeen_) {
            Scales scales = scalesOf(*source_);
            for (size_t i = 0; i < std::min(scales.size(), left_.size()); ++i)
                scales[i] = changeOf(scales[i], left_[i]);
            // A new vector instead of a change in the old one, which a read in another thread may
            // still use.
            scales_ = std::make_shared<const Scales>(std::move(scales));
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

// True if rounding to integers would leave fewer than 10 different values. Reflectances from 0 to 1 would all become 0
// or 1, while heights in whole metres are still useful.
bool loseMostValues(const ValueScale& scale, rstPixelType type, rstPixelType other) {
    constexpr double fewest = 10;
    // For 16-bit numbers from 0 to 65535, a factor of 0.0001 leaves a range of about 6.6, which
    // counts as a loss, while 0.1 leaves 6553.5.
    const ValueRange range = rangeOf(type);
    return std::abs(scale.factor) < 1 && isInteger(type) && isInteger(other) &&
           (range.maximum - range.minimum) * std::abs(scale.factor) < fewest;
}

// Before and after a direct read, isUnchanged() tells whether the stored numbers still have the
// old scale. If not, readInside() reads them as 64-bit floats in that scale and rounds these for
// integer planes.
class FixedScale final : public ColoredSource, public PartlyFilled {
public:
    FixedScale(std::shared_ptr<const PixelSource> stored, std::string image)
        : source_(std::move(stored)), image_(std::move(image)), scales_(scalesOf(*source_)) {}
    // The pixels before they are converted, as long as `fixed` exists.
    static std::shared_ptr<const PixelSource> below(const std::shared_ptr<const PixelSource>& fixed) {
        const auto* const converted = dynamic_cast<const FixedScale*>(fixed.get());
        // Points to the inner source but shares ownership of `fixed`, which holds it. Another kind
        // of source comes back itself, so callers can tell by comparing the two.
        return converted ? std::shared_ptr<const PixelSource>(fixed, converted->source_.get()) : fixed;
    }
    std::shared_ptr<const SourceShape> shape() const override { return source_->shape(); }
    bool isSerial() const override { return source_->isSerial(); }
    bool isCostly() const override { return source_->isCostly(); }
    bool keepsFractions() const override { return source_->keepsFractions(); }
    uint64_t revision() const override { return source_->revision(); }
    std::optional<std::vector<CellWindow>> filledWindows() const override { return filledWindowsOf(*source_); }
    Colors colors(int32_t band) const override { return colorsOf(*source_, band); }
    int32_t colorRole(int32_t band) const override { return colorRoleOf(*source_, band); }
    std::vector<Description> descriptions() const override { return withScales(descriptionsOf(*source_), scales_); }

private:
    bool isUnchanged() const {
        // Read before the scales, so that a file replaced in between is noticed at the next call.
        // If the scales differ, the count isn't kept, and the next call compares again.
        const uint64_t moves = RasterSource::moves();
        if (moves == movesSeen_) return true;
        if (scalesOf(*source_) != scales_) return false;
        movesSeen_ = moves;
        return true;
    }
    void readInside(int32_t firstBand, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        if (isUnchanged()) {
            source_->read(firstBand, area, planes, resampling);
            if (isUnchanged()) return;  // otherwise the file was replaced during the read
        }
        // Starts again from the source, since `planes` may hold numbers of the new scale by now.
        // `scales_` is what is to be left, so the numbers come out in the fixed scale.
        const ScaledSource converted(source_, {}, PT_F64, scales_, true);
        const OwnedPlanes numbers(planes[0].width, planes[0].height, planes.size(), PT_F64);
        converted.read(firstBand, area, numbers, resampling);
        const auto shape = source_->shape();
        const Scales scalesNow = scalesOf(*source_);
        for (size_t i = 0; i < planes.size(); ++i) {
            if (!isReal(planes[i].type)) fail(E_NOTIMPL, "Only real numbers can be brought into another scale.");
            if (!isInteger(planes[i].type)) continue;
            const size_t band = static_cast<size_t>(firstBand) - 1 + i;
            const SourceBand& stored = shape->bands.at(band);
            const ValueScale change = changeOf(scalesNow.at(band), scales_.at(band));
            // A row's own scale suits the kind of values, and shows the new ones as exactly as the old. Little rain after
            // a storm is nearly 0 then, and rightly so. Without a scale, whole numbers may be far too coarse.
            const bool isUnscaled = scales_.at(band).factor == 1;
            // If a file whose scale was 1 now has 0.0001, its 16-bit values span about 6.6 and the
            // read fails, unless they are whole within half a step, as where all are 0.
            if (isUnscaled && loseMostValues(change, stored.type, planes[i].type) &&
                !areWhole(numbers[i], std::abs(change.factor)))
                fail(E_FAIL, image_ +
                                 " has got another scale. Its mosaic dataset still has the old one, in which hardly "
                                 "any of the values would be left. Somebody who may change the mosaic dataset has "
                                 "to open it once: `vexa info CATALOG.qmd` is enough.");
            roundFor(planes[i].type, stored.noData, numbers[i]);
        }
        numbers.convertTo(planes);
    }
    // Whether rounding loses nothing of numbers that lie a step apart, as where no snow has fallen.
    static bool areWhole(const Plane& numbers, double step) {
        // With a step of 0.1, 3.04 passes and 3.1 doesn't. Without valid values the answer is
        // true.
        bool areAll = true;
        numbers.as<double>().forEachValid(
            [&](double value) { areAll = areAll && std::abs(value - std::round(value)) <= step / 2; });
        return areAll;
    }
    // Rounds numbers. Those that integers of the type can't hold become invalid.
    static void roundFor(rstPixelType type, const std::optional<double>& noData, const Plane& numbers) {
        numbers.as<double>().forEachValid([&, range = rangeOf(type)](double& value) {
            // Rounded before the test of the range, so for bytes 255.4 becomes 255 and stays,
            // while 255.6 becomes 256 and is invalid.
            value = std::round(value);
            if (!range.holds(value)) value = NAN;
            // Other programs know holes by their value alone, and this is none.
            else if (value == noData) value = static_cast<double>(neighbouringValue(static_cast<int64_t>(value)));
        });
    }

    const std::shared_ptr<const PixelSource> source_;
    const std::string image_;
    const Scales scales_;
    mutable std::atomic<uint64_t> movesSeen_ = 0;
};

}  // namespace

SourceBands describedBand(const Ref<IUnknown>& object) {
    Ref<IRasterBand> band = object.query<IRasterBand>();
    if (!band) {
        // For a dataset or raster, the filter decides: with one, the object itself is read;
        // without, its first band.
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
    // Each band of the source gets the scale, as ScaledSource looks scales up by the band's number
    // there.
    const std::vector<ValueScale> all(stored.source->shape()->bands.size(), scale);
    return {std::make_shared<ScaledSource>(stored.source, all, PT_F64), stored.firstBand, stored.count};
}

namespace {

std::shared_ptr<const PixelSource> scaled(const std::shared_ptr<const PixelSource>& stored, const Scales& scales,
                                          Scales left = {}, bool areOwn = false) {
    // Own scales are wrapped even if all are plain, because the file may get others later.
    if (!areOwn && std::ranges::all_of(scales, &ValueScale::isPlain)) return stored;
    const rstPixelType type = stored->shape()->type();
    // 32-bit floats hold whole numbers exactly up to 2^24, so 16 bits fit, but integers of 32 bits
    // need 64-bit floats.
    const bool isSmall = bitsPerPixel(type) <= 16 || type == PT_F32;
    return std::make_shared<ScaledSource>(stored, scales, isSmall ? PT_F32 : PT_F64, std::move(left), areOwn);
}

}  // namespace

std::shared_ptr<const PixelSource> trueValues(const std::shared_ptr<const PixelSource>& stored,
                                              const std::vector<ValueScale>& scales) {
    // Converts from the stored numbers rather than from those that FixedScale may have rounded.
    const std::shared_ptr<const PixelSource> below = FixedScale::below(stored);
    // Whole numbers without a scale would be rounded once their file gets one.
    const bool mayBeRounded = below != stored && isInteger(stored->shape()->type()) && colorsOf(*stored, 1).empty();
    const bool arePlain = std::ranges::all_of(scales, &ValueScale::isPlain);
    return arePlain && !mayBeRounded ? stored : scaled(below, scales, {}, true);
}

std::shared_ptr<const PixelSource> trueValues(const std::shared_ptr<const PixelSource>& stored) {
    return trueValues(stored, scalesOf(*stored));
}

std::shared_ptr<const PixelSource> withFixedScale(std::shared_ptr<const PixelSource> stored, std::string image) {
    return std::make_shared<const FixedScale>(std::move(stored), std::move(image));
}

namespace {

// The type that a band's numbers fit into. Intermediate sources often have a larger type, which doesn't make the
// numbers larger.
rstPixelType typeOfNumbers(const PixelSource& source, int32_t band) {
    const rstPixelType type = source.shape()->bands.at(static_cast<size_t>(band - 1)).type;
    // Follows the origins down, and takes the lower type where the upper one can hold it. Bytes
    // passed on as 32-bit floats thus count as bytes, and storedAs() still sees that they are
    // integers with few values.
    const Origin origin = source.originOf(band);
    if (!origin.source || origin.keptProperties == Kept::role) return type;
    const rstPixelType before = typeOfNumbers(*origin.source, origin.band);
    return typeHolding(type, before) == type ? before : type;
}

}  // namespace

SourceBands storedAs(const SourceBands& pixels, const PixelSource& other) {
    std::vector<ValueScale> scales = scalesOf(*pixels.source), targetScales(scales.size());
    const std::vector<ValueScale> wanted = scalesOf(other);
    const rstPixelType otherType = other.shape()->type();
    // Band 1 of `other` receives the first of the chosen bands. With firstBand = 3, wanted[0] goes
    // to index 2. Bands without a counterpart keep a target of 1.
    for (size_t i = 0; i < wanted.size(); ++i)
        if (const size_t band = i + static_cast<size_t>(pixels.firstBand) - 1; band < targetScales.size())
            targetScales[band] = wanted[i];
    for (size_t i = 0; i < scales.size(); ++i) {
        ValueScale& scale = scales[i];
        scale = changeOf(scale, targetScales[i]);
        // The source may have bands outside the chosen ones. These get a conversion as well, but
        // don't make the call fail.
        const int64_t place = static_cast<int64_t>(i) + 1 - pixels.firstBand;
        if (place >= 0 && place < pixels.count && !scale.isPlain() &&
            loseMostValues(scale, typeOfNumbers(*pixels.source, static_cast<int32_t>(i) + 1), otherType)) {
            const auto* const file = dynamic_cast<const RasterSource*>(&other);
            fail(E_INVALIDARG,
                 (file ? file->path() : "The other raster") +
                     " has whole numbers of another scale: hardly any of these small values would be left.");
        }
    }
    // The target scales are what is left, so descriptions of the result match the raster that it
    // will be written into.
    return {scaled(pixels.source, scales, targetScales), pixels.firstBand, pixels.count};
}

}  // namespace vexa
