/*
 * Turns an image into a single band of gray. grayBand picks the pixels: the reference band that
 * the dataset names, if asked for, or else the image itself, with palette codes turned into
 * colors. GrayBand then mixes the first three bands, or takes the first one alone, and stretches
 * the values from dark to light unless they are to be kept. The stretch is found once, in the
 * constructor, from a sample of the whole image; later reads just apply it, so parts read
 * separately fit together.
 */
#include "registration/base/gray_band.h"

#include "command/images_below.h"
#include "platform/com/text.h"
#include "platform/core/record.h"
#include "platform/function_rasters/chosen_slices.h"
#include "platform/function_rasters/derived_source.h"
#include "platform/function_rasters/palette_colors.h"
#include "platform/raster_core/owned_planes.h"
#include "platform/raster_core/vectorized.h"
#include "platform/raster_store/raster_input.h"
#include "platform/raster_store/raster_source.h"
#include "registration/base/sharpened_parts.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// They add up to 1, so equal values in the three bands stay as they are.
constexpr std::array<float, 3> weights{0.299f, 0.587f, 0.114f};
constexpr double leftOut = 0.001;

void mix(const PixelSource& source, const CellArea& area, const Plane& plane, Resampling resampling, bool isColored) {
    // The first band is read straight into the result, which then doubles as the sum.
    source.read(1, area, plane, resampling);
    float* const sum = static_cast<float*>(plane.pixels);
    const size_t count = plane.size();
    if (isColored) {
        const OwnedPlanes planes(plane.width, plane.height, 2, PT_F32);
        source.read(2, area, planes, resampling);
        const float *green = static_cast<const float*>(planes[0].pixels),
                    *blue = static_cast<const float*>(planes[1].pixels);
        vectorized([=] {
            for (size_t i = 0; i < count; ++i)
                sum[i] = weights[0] * sum[i] + weights[1] * green[i] + weights[2] * blue[i];
        });
        for (const Plane& other : planes) plane.mask.keepCommon(other.mask);
    }
    // Masking these cells also keeps NaN out of nth_element in the constructor, which needs values
    // that can be ordered.
    for (size_t i = 0; i < count; ++i)
        if (!std::isfinite(sum[i])) {
            plane.mask.clear(i);
            sum[i] = 0;
        }
}

void clearBeyond(const Box2& part, const CellArea& area, const Plane& plane) {
    // Whole numbers are the centres of cells. With 200 columns from column 100 on in 100 pixels,
    // across is 2 and the first pixel lies at 100 + 1 - 0.5 = 100.5, between cells 100 and 101.
    const double across = area.columns / plane.width, down = area.rows / plane.height;
    size_t i = 0;
    for (int32_t row = 0; row < plane.height; ++row)
        for (int32_t column = 0; column < plane.width; ++column, ++i)
            if (!part.contains({area.column + (column + 0.5) * across - 0.5, area.row + (row + 0.5) * down - 0.5}))
                plane.mask.clear(i);
}

class GrayBand final : public DerivedSource {
public:
    GrayBand(SourceShape shape, const Pixels& source, std::shared_ptr<const RasterSource> file,
             const GrayOptions& options)
        : DerivedSource(std::move(shape), {source}),
          file_(std::move(file)),
          isColored_(source->shape()->bands.size() > 2),
          keepsValues_(options.keepsValues),
          part_(options.part) {
        if (keepsValues_) return;
        const GridGeometry& grid = shape_->grid;
        // At most 1024 by 1024 cells are sampled, however large the image. readPart can be used
        // here since it doesn't need the gain that is being sought.
        const OwnedPlane seen(std::min(grid.columns, 1024), std::min(grid.rows, 1024), PT_F32);
        readPart({0, 0, static_cast<double>(grid.columns), static_cast<double>(grid.rows)}, seen.plane(),
                 Resampling::nearest);
        std::vector<float> values;
        seen.plane().as<float>().forEachValid([&](float value) { values.push_back(value); });
        if (values.empty()) return;
        // Rounded down: 2500 values leave out 2 at each end, so the third smallest counts as the
        // darkest. Below 1000 values none are left out.
        const auto out = static_cast<ptrdiff_t>(static_cast<double>(values.size()) * leftOut);
        std::ranges::nth_element(values, values.begin() + out);
        // Copied now, as the next nth_element reorders the values.
        darkest_ = values[static_cast<size_t>(out)];
        std::ranges::nth_element(values, values.end() - 1 - out);
        const float range = *(values.end() - 1 - out) - darkest_;
        const float white = shape_->type() == PT_U8 ? 255 : 1;
        // A flat image has no range; a gain of 0 avoids the division and makes it 0 throughout.
        gain_ = range > 0 ? white / range : 0;
    }

private:
    void readInside(int32_t, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        const OwnedPlanes exactPlanes(planes[0].width, planes[0].height, 1, PT_F32);
        const Plane& plane = exactPlanes[0];
        readPart(area, plane, resampling);
        if (keepsValues_) return exactPlanes.convertTo(planes);
        float* const values = static_cast<float*>(plane.pixels);
        const size_t count = plane.size();
        const float darkest = darkest_, gain = gain_, most = shape_->type() == PT_U8 ? 255 : 1;
        vectorized([=] {
            for (size_t i = 0; i < count; ++i) {
                // In bytes, a darkest of 40 and a brightest of 91 give a gain of 255 / 51 = 5, so
                // 60 becomes 100. Values beyond the two ends are cut off: 30 gives -50 and becomes
                // 0.
                const float value = (values[i] - darkest) * gain;
                values[i] = value < 0 ? 0 : value > most ? most : value;
            }
        });
        exactPlanes.convertTo(planes);
    }

    void readPart(const CellArea& area, const Plane& plane, Resampling resampling) const {
        mix(*inputs_[0], area, plane, resampling, isColored_);
        // Asked after the read, so that damage found during it counts too.
        if (file_ && file_->isDamaged()) fail(STG_E_READFAULT, file_->path() + " is damaged.");
        if (part_) clearBeyond(*part_, area, plane);
    }

    const std::shared_ptr<const RasterSource> file_;  // of the image; null if it has none
    const bool isColored_, keepsValues_;
    const std::optional<Box2> part_;
    float darkest_ = 0, gain_ = 0;
};

// The band that the dataset names as its reference; null when it names none, or one that doesn't exist.
Pixels referenceBand(const Variant& image) {
    const Ref<IUnknown> dataset = datasetBehind(openedInput(image));
    const auto properties = dataset.query<IRasterKeyProperties>();
    Variant name;
    if (!properties || failed(properties->GetProperty(Bstr(referenceBandProperty), name.out())) ||
        name.type() != VT_BSTR)
        return nullptr;
    const Pixels pixels = pixelsBehind(image);
    const std::vector<std::string> bands = bandNamesOf(dataset);
    const auto found = std::ranges::find_if(bands, [&](const auto& band) { return equalNoCase(band, name.text()); });
    // An index in the dataset's list fits the pixels only if both have as many bands. selectBands
    // counts from 1.
    if (found != bands.end() && bands.size() == pixels->shape()->bands.size())
        return selectBands(pixels, {static_cast<int32_t>(found - bands.begin()) + 1});
    if (!equalNoCase(name.text(), panchromaticBand)) return nullptr;
    for (const SharpenedParts& parts : sharpenedParts(dataset.get())) {
        const Pixels pan = pixelsBehind(Variant(parts.fine));
        // The panchromatic band can only stand for the image if both have the same cells.
        if (pan->shape()->grid == pixels->shape()->grid) return selectBands(pan, {1});
    }
    return nullptr;
}

// Reads the raster without interpolation, as there is nothing between two codes of a palette.
Pixels withoutInterpolation(const Variant& image, const Pixels& pixels) {
    const auto raster = openedInput(image).query<IRaster>();
    if (!raster) return pixels;
    // The method is changed on a copy, so the caller's raster keeps its own.
    const Ref<IRaster> picked = copyOf(raster);
    check(picked->put_ResampleMethod(ResampleNearest));
    return pixelsBehind(Variant(picked));
}

}  // namespace

std::shared_ptr<const PixelSource> grayBand(const Variant& image, const GrayOptions& options) {
    Pixels pixels = options.extractBand ? referenceBand(image) : nullptr;
    if (!pixels) pixels = pixelsBehind(image);
    // Codes of a palette say nothing about brightness, so they become colors before the mixing.
    if (pixels->shape()->bands.size() == 1 && isInteger(pixels->shape()->type()))
        if (Colors colors = colorsOf(rasterBehind(image)); !colors.empty())
            pixels = inColors(withoutInterpolation(image, pixels), std::move(colors));
    // Keeps the grid of the source and replaces its bands by one, whose type also decides whether
    // white is 255 or 1.
    SourceShape shape = *pixels->shape();
    shape.bands = {{options.bytes ? PT_U8 : PT_F32, std::nullopt}};
    const Ref<IRasterDataset> stored = imageBelow(openedInput(image).get());
    return std::make_shared<GrayBand>(std::move(shape), pixels, stored ? fileBehind(stored) : nullptr, options);
}

}  // namespace vexa
