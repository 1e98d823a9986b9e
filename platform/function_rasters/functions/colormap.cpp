// Turns RGB into one band with a palette, and back. The palette is computed once, when the function is bound, and again
// when the pixels have changed. An image of at most 256 colours keeps all of them. For other images, the palette is a
// median cut (Heckbert 1982) of the colours of at most a million pixels.
#include <vexa/pixel_filter.h>

#include "platform/function_rasters/palette_colors.h"
#include "platform/function_rasters/raster_function.h"
#include "platform/raster_core/as_area.h"
#include "platform/raster_core/owned_planes.h"

#include <algorithm>
#include <array>
#include <unordered_map>

namespace vexa {
namespace {

using Rgb = std::array<uint8_t, 3>;
uint32_t keyOf(const Rgb& color) { return color[0] | uint32_t{color[1]} << 8 | uint32_t{color[2]} << 16; }

// The colours in which hosts see the input: a raster may have another palette than its file. A pixel filter changes the
// codes, so a filtered raster has no palette.
Colors shownColorsOf(const Ref<IUnknown>& input) {
    const auto raster = input.query<IRaster>();
    if (!raster.query<IRaster2>()) return {};
    Ref<IPixelFilter> filter;
    if (const auto filtered = raster.query<IPixelOperation>()) check(filtered->get_PixelFilter(filter.out()));
    return filter ? Colors() : colorsOf(raster);
}

class ColormapToRGBFunction final : public RasterFunction<ColormapToRGBFunction> {
public:
    static constexpr Guid clsid = classes::ColormapToRGBFunction;
    static constexpr auto className = "ColormapToRGBFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        const Pixels source = inputs.raster();
        Colors colors = shownColorsOf(inputs.dataset("Raster"));
        if (colors.empty()) colors = colorsOf(*source, 1);
        if (colors.empty()) fail(E_INVALIDARG, "The raster has no colour map.");
        return inColors(source, std::move(colors));
    }
};
REGISTER_CLASS(ColormapToRGBFunction);

// Median cut (Heckbert 1982). Each group is a range of `colorCounts`; the group with the widest range of one channel is halved
// at the median of its colours.
std::vector<Rgb> medianCut(std::vector<std::pair<Rgb, size_t>> colorCounts, size_t maxCount) {
    struct Group {
        size_t startIndex, endIndex;
        int reach = 0;  // the widest range of a channel
        size_t part = 0;
    };
    const auto measured = [&](size_t first, size_t last) {
        Group group{first, last};
        for (size_t part = 0; part < 3; ++part) {
            const auto [low, high] = std::minmax_element(
                colorCounts.begin() + static_cast<ptrdiff_t>(first), colorCounts.begin() + static_cast<ptrdiff_t>(last),
                [&](const auto& a, const auto& b) { return a.first[part] < b.first[part]; });
            if (const int reach = high->first[part] - low->first[part]; reach > group.reach) {
                group.reach = reach;
                group.part = part;
            }
        }
        return group;
    };
    std::vector<Group> groups{measured(0, colorCounts.size())};
    while (groups.size() < maxCount) {
        const auto widest = std::ranges::max_element(groups, {}, &Group::reach);
        if (widest->reach == 0) break;
        const Group group = *widest;
        const auto begin = colorCounts.begin() + static_cast<ptrdiff_t>(group.startIndex),
                   end = colorCounts.begin() + static_cast<ptrdiff_t>(group.endIndex);
        std::sort(begin, end, [&](const auto& a, const auto& b) {
            return std::pair(a.first[group.part], a.first) < std::pair(b.first[group.part], b.first);
        });
        const size_t middle = (group.startIndex + group.endIndex) / 2;
        *widest = measured(group.startIndex, middle);
        groups.push_back(measured(middle, group.endIndex));
    }
    std::vector<Rgb> palette;
    for (const Group& group : groups) {
        std::array<double, 3> sum{};
        double count = 0;
        for (size_t i = group.startIndex; i < group.endIndex; ++i) {
            for (size_t part = 0; part < 3; ++part)
                sum[part] +=
                    static_cast<double>(colorCounts[i].first[part]) * static_cast<double>(colorCounts[i].second);
            count += static_cast<double>(colorCounts[i].second);
        }
        palette.push_back({static_cast<uint8_t>(sum[0] / count + 0.5), static_cast<uint8_t>(sum[1] / count + 0.5),
                           static_cast<uint8_t>(sum[2] / count + 0.5)});
    }
    return palette;
}

class PaletteOfRgb final : public DerivedSource {
public:
    PaletteOfRgb(SourceShape shape, const Pixels& source, std::vector<Rgb> palette)
        : DerivedSource(std::move(shape), {source}), palette_(std::move(palette)), nearestIndices_(size_t{1} << 18) {
        for (size_t i = 0; i < nearestIndices_.size(); ++i)
            nearestIndices_[i] =
                nearestTo({static_cast<uint8_t>((i & 63) * 4 + 2), static_cast<uint8_t>((i >> 6 & 63) * 4 + 2),
                           static_cast<uint8_t>((i >> 12) * 4 + 2)});
        for (size_t i = 0; i < palette_.size(); ++i) {
            paletteIndices_.emplace(keyOf(palette_[i]), static_cast<uint8_t>(i));
            nearestIndices_[cellOf(palette_[i])] |= hasExact;
        }
    }
    Colors colors(int32_t) const override {
        Colors colors;
        for (const Rgb& color : palette_) colors.push_back({color[0], color[1], color[2]});
        return colors;
    }

private:
    void readInside(int32_t, const CellArea& area, std::span<const Plane> planes,
                    Resampling resampling) const override {
        const OwnedPlanes from(planes[0].width, planes[0].height, 3, PT_U8);
        inputs_[0]->read(1, area, from, resampling);
        const auto to = planes[0].as<uint8_t>();
        Rgb lastColor = palette_[0];
        uint8_t index = 0;
        for (size_t pixel = 0; pixel < to.size(); ++pixel) {
            const Rgb color{from[0].as<uint8_t>().pixels[pixel], from[1].as<uint8_t>().pixels[pixel],
                            from[2].as<uint8_t>().pixels[pixel]};
            if (color != lastColor) {
                index = indexOf(color);
                lastColor = color;
            }
            to.pixels[pixel] = index;
        }
        to.mask.copy(0, from[0].mask, 0, to.size());
        to.mask.keepCommon(from[1].mask);
        to.mask.keepCommon(from[2].mask);
    }
    uint8_t indexOf(const Rgb& color) const {
        const uint16_t nearest = nearestIndices_[cellOf(color)];
        if (nearest & hasExact)
            if (const auto found = paletteIndices_.find(keyOf(color)); found != paletteIndices_.end())
                return found->second;
        return static_cast<uint8_t>(nearest);
    }
    static size_t cellOf(const Rgb& color) {
        return size_t{color[0]} >> 2 | size_t{color[1]} >> 2 << 6 | size_t{color[2]} >> 2 << 12;
    }
    uint8_t nearestTo(const Rgb& color) const {
        size_t nearestIndex = 0;
        int minDistance = INT_MAX;
        for (size_t i = 0; i < palette_.size() && minDistance > 0; ++i) {
            int distance = 0;
            for (size_t part = 0; part < 3; ++part) {
                const int apart = color[part] - palette_[i][part];
                distance += apart * apart;
            }
            if (distance < minDistance) {
                minDistance = distance;
                nearestIndex = i;
            }
        }
        return static_cast<uint8_t>(nearestIndex);
    }

    const std::vector<Rgb> palette_;
    std::unordered_map<uint32_t, uint8_t> paletteIndices_;
    // The nearest palette entry for each colour, by the upper six bits of its channels. `hasExact` marks cells that
    // contain a colour of the palette itself: these are looked up in `paletteIndices_` first.
    static constexpr uint16_t hasExact = 256;
    std::vector<uint16_t> nearestIndices_;
};

class RGBToColormapFunction final : public RasterFunction<RGBToColormapFunction> {
public:
    static constexpr Guid clsid = classes::RGBToColormapFunction;
    static constexpr auto className = "RGBToColormapFunction";

    static Pixels compute(const FunctionInputs& inputs) {
        const Pixels source = inputs.raster();
        SourceShape shape = *source->shape();
        if (shape.bands.size() < 3) fail(E_INVALIDARG, "The raster doesn't have the three bands red, green and blue.");
        inputs.noteDerivedSettings();
        std::vector<Rgb> palette = paletteOf(*source, shape.grid);
        shape.bands = {{PT_U8, std::nullopt}};
        return std::make_shared<PaletteOfRgb>(std::move(shape), source, std::move(palette));
    }

private:
    using Counts = std::unordered_map<uint32_t, size_t>;

    // Counts the colours of an area that is read at this size.
    static void count(const PixelSource& source, const CellArea& area, int32_t width, int32_t height, Counts& counts) {
        const OwnedPlanes planes(width, height, 3, PT_U8);
        source.read(1, area, planes);
        const auto red = planes[0].as<uint8_t>(), green = planes[1].as<uint8_t>(), blue = planes[2].as<uint8_t>();
        uint32_t lastKey = 0;
        size_t times = 0;
        for (size_t i = 0; i < red.size(); ++i) {
            if (!red.mask.isValid(i) || !green.mask.isValid(i) || !blue.mask.isValid(i)) continue;
            const uint32_t key = keyOf({red.pixels[i], green.pixels[i], blue.pixels[i]});
            if (key != lastKey && times > 0) counts[lastKey] += std::exchange(times, 0);
            lastKey = key;
            ++times;
        }
        if (times > 0) counts[lastKey] += times;
    }

    static std::vector<Rgb> paletteOf(const PixelSource& source, const GridGeometry& grid) {
        // An image of few colours keeps all of them, however rare. In others the count soon exceeds the limit, and the
        // search ends.
        Counts counts;
        forEachTile(grid.columns, grid.rows, 1024, 256, [&](int32_t x, int32_t y, int32_t width, int32_t height) {
            if (counts.size() > maxColors) return;
            count(source, asArea({x, y, width, height}), width, height, counts);
        });
        if (counts.size() > maxColors) {
            counts.clear();
            count(source, {0, 0, double(grid.columns), double(grid.rows)}, std::min(grid.columns, 1024),
                  std::min(grid.rows, 1024), counts);
        }
        if (counts.empty()) return {{0, 0, 0}};
        std::vector<std::pair<Rgb, size_t>> all;
        for (const auto& [key, count] : counts)
            all.push_back(
                {{static_cast<uint8_t>(key), static_cast<uint8_t>(key >> 8), static_cast<uint8_t>(key >> 16)}, count});
        std::ranges::sort(all);  // the order of a hash table differs between systems
        return medianCut(std::move(all), maxColors);
    }

    static constexpr size_t maxColors = 256;
};
REGISTER_CLASS(RGBToColormapFunction);

}  // namespace
}  // namespace vexa
