// The bytes in which a table keeps corrections and the settings that they were made with: ten whole numbers, two limits a
// band, a text and then what the kind asks for. Other programs write such records, too, and older versions of them.
#pragma once

#include "color/level_map.h"

#include <span>
#include <string>
#include <vector>

namespace vexa {

struct CorrectionSettings {
    int32_t preStretch = 3, balanceMethod = 4, surfaceType = 1;  // as their enumerations in color_correction.h
    double gamma = 1;
    bool isMatched = false;  // what looks balanced to older readers
    // How values of all bands became the whole numbers of a record.
    float scale = 1, lowShift = 0, highShift = 0;
};

struct CorrectionRecord {
    enum Kind : int32_t { targetValues, levelMap, polynomials, grid, parameters, models };
    static constexpr int32_t currentVersion = 5;

    int32_t version = currentVersion;
    Kind kind = parameters;
    rstPixelType type = PT_U1;         // of what follows: 3 or 5 for levels, 10 for coefficients, 8 or 0 for nothing
    int32_t order = 0;                 // of polynomials, as a ColorSurfaceType; 2 for models
    int32_t entries = 0;               // of each band
    int32_t groups = 0;                // that the entries of target values are made of
    int32_t lowest = 0, highest = 0;   // of all bands
    std::vector<int32_t> lows, highs;  // of each band
    CorrectionSettings settings;
    double levelScale = 1, levelShift = 0;  // of a map of levels
    std::vector<uint8_t> data;

    int32_t bands() const { return static_cast<int32_t>(lows.size()); }
    std::vector<double> numbers() const;  // the data as such

    std::vector<uint8_t> pack() const;
    // Raises E_INVALIDARG for bytes that are cut or tell of more than they have.
    static CorrectionRecord unpack(std::span<const uint8_t> bytes);

    // With the values' range in all bands, of which each may have another.
    static CorrectionRecord of(const LevelMap& map, int32_t preStretch, std::span<const ValueRange> bands);
    LevelMap levels() const;

    // Of a record without data of its own; it tells the settings and the range.
    static CorrectionRecord of(Kind kind, CorrectionSettings settings, rstPixelType pixels, const ValueRange& all,
                               std::span<const ValueRange> bands);
    ValueRange range() const;  // of all bands, in their own values
};

}  // namespace vexa
