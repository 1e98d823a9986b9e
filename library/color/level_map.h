// A lookup table for grey levels: a correction that depends on nothing but the value of a pixel. Only this class knows
// which entry belongs to a value: entry round(value * scale + shift), and the inverse. Maps made here have an entry for
// each pixel value; maps read from files may have other scales.
//
//     LevelMap map(PT_U8, 3);
//     map.stretch(0, {.lowest = 10, .mean = 80, .highest = 200}, {.lowest = 0, .mean = 120, .highest = 255});
//     map.apply(0, plane, noData);
#pragma once

#include "color/corrected_value.h"
#include "platform/raster_core/plane_view.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vexa {

struct LevelRange {
    double minimum = 0, mean = 0, maximum = 0;
};

class LevelMap {
public:
    LevelMap() = default;
    // The identity map. Raises E_INVALIDARG for pixel types with more than 16 bits or with fractions.
    LevelMap(rstPixelType pixels, int32_t bands);

    int32_t bands = 0, entries = 0;         // entries of each band
    int32_t firstEntry = 0, lastEntry = 0;  // the entries in use; pixels beyond them take the nearest
    double scale = 1, shift = 0;
    std::vector<uint16_t> table;  // band by band

    int32_t entryOf(double value) const;
    double valueOf(double entry) const { return (entry - shift) / scale; }
    double operator()(int32_t band, double value) const {
        return valueOf(
            table[static_cast<size_t>(band) * static_cast<size_t>(entries) + static_cast<size_t>(entryOf(value))]);
    }
    void set(int32_t band, double value, double becomes);  // values outside of the table are ignored

    // Applies a gamma between the ends of `from`. Above 1 it changes bright levels less. All levels stay where the
    // range is empty.
    void applyGamma(double gamma, const ValueRange& from, const ValueRange& to);
    // A piecewise linear stretch that carries the lowest level, the mean and the highest level of `from` onto those of
    // `to`.
    void stretch(int32_t band, const LevelRange& from, const LevelRange& to);
    // Completes a map of which some levels are known: entry i of `known` is the result for level `from + i`. Levels
    // between known ones are interpolated; those beyond keep their difference from the nearest. If no level is known,
    // the map stays unchanged.
    void complete(int32_t band, int32_t from, std::span<const std::optional<int32_t>> known);
    LevelMap then(const LevelMap& next) const;  // the map that applies this one first, and then `next`

    // `band` counts from 0. Bands that the map doesn't have and invalid pixels stay unchanged.
    void apply(int32_t band, const Plane& plane, std::optional<double> noData) const;
};

// A sigmoid for each whole number from `lowest` to `highest`: dark levels become darker and bright ones brighter.
// Strength 0 changes nothing, and 6 is the maximum.
std::vector<int32_t> sigmoidLevels(int32_t strength, int32_t lowest, int32_t highest);

}  // namespace vexa
