// A correction that looks at the value of a pixel alone: for each band a table of what its levels become. Which entry
// belongs to a pixel, and what it stands for, is known here and nowhere else: entry round(pixel * scale + shift), and back
// by the same way. Maps that are made here have an entry for each value of their pixels; others come from files.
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
    double lowest = 0, mean = 0, highest = 0;
};

class LevelMap {
public:
    LevelMap() = default;
    // Every level stays. Raises E_INVALIDARG for pixels of more than 16 bits, or fractions.
    LevelMap(rstPixelType pixels, int32_t bands);

    int32_t bands = 0, entries = 0;  // of each band
    int32_t first = 0, last = 0;     // entries that count; pixels beyond take these
    double scale = 1, shift = 0;
    std::vector<uint16_t> table;  // band after band

    int32_t entryOf(double value) const;
    double valueOf(double entry) const { return (entry - shift) / scale; }
    double operator()(int32_t band, double value) const {
        return valueOf(
            table[static_cast<size_t>(band) * static_cast<size_t>(entries) + static_cast<size_t>(entryOf(value))]);
    }
    void set(int32_t band, double value, double becomes);  // inside of what the table holds

    // Between the range's ends by a power, more gently at its bright end for a gamma above 1. Where there is no range all
    // levels stay.
    void applyGamma(double gamma, const ValueRange& from, const ValueRange& to);
    // Means lie on each other, and so do the ends; levels between them follow evenly.
    void stretch(int32_t band, const LevelRange& from, const LevelRange& to);
    // Some levels are known: entry i of `known` tells what `from + i` becomes. Those between are filled in evenly; those
    // beyond keep their distance from the nearest. Nothing known: all stay.
    void complete(int32_t band, int32_t from, std::span<const std::optional<int32_t>> known);
    LevelMap then(const LevelMap& next) const;  // for pixels that go through this one first

    // `band` counts from 0; those that the map doesn't have stay as they are, and so do invalid pixels.
    void apply(int32_t band, const Plane& plane, std::optional<double> noData) const;
};

// For each whole number between two values what it becomes where dark pixels get darker and bright ones brighter: not at
// all for strength 0, most for 6.
std::vector<int32_t> sigmoidLevels(int32_t strength, int32_t lowest, int32_t highest);

}  // namespace vexa
