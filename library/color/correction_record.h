// The stored form of a correction and its settings: ten integers, two limits for each band, a text and data that depend
// on the kind. Other programs write such records as well, also in older versions.
#pragma once

#include "color/level_map.h"

#include <span>
#include <string>
#include <vector>

namespace vexa {

struct CorrectionSettings {
    int32_t preStretch = 3, balanceMethod = 4, surfaceType = 1;  // values of the enumerations in color_correction.h
    double gamma = 1;
    bool isMatched = false;  // older readers take a matched image for a balanced one
    // Linear function that turned pixel values of all bands into the integers of a record.
    float scale = 1, lowShift = 0, highShift = 0;
};

struct CorrectionRecord {
    enum Kind : int32_t { targetValues, levelMap, polynomials, grid, parameters, models };
    static constexpr int32_t currentVersion = 5;

    int32_t version = currentVersion;
    Kind kind = parameters;
    rstPixelType type = PT_U1;                  // of the data: 3 or 5 for levels, 10 for coefficients, 8 or 0 for none
    int32_t order = 0;                          // of polynomials, a ColorSurfaceType; 2 for models
    int32_t entries = 0;                        // for each band
    int32_t groups = 0;                         // number of groups among the entries of target values
    int32_t lowestLevel = 0, highestLevel = 0;  // over all bands
    std::vector<int32_t> lows, highs;           // for each band
    CorrectionSettings settings;
    double levelScale = 1, levelShift = 0;  // of a level map
    std::vector<uint8_t> data;

    int32_t bands() const { return static_cast<int32_t>(lows.size()); }
    std::vector<double> numbers() const;  // the data as doubles

    std::vector<uint8_t> pack() const;
    // Raises E_INVALIDARG for bytes that are truncated or announce more data than follows.
    static CorrectionRecord unpack(std::span<const uint8_t> bytes);

    // Stores a level map together with the value range of each band.
    static CorrectionRecord of(const LevelMap& map, int32_t preStretch, std::span<const ValueRange> bands);
    LevelMap levels() const;

    // A record without data of its own, which holds settings and value ranges.
    static CorrectionRecord of(Kind kind, CorrectionSettings settings, rstPixelType pixels, const ValueRange& all,
                               std::span<const ValueRange> bands);
    ValueRange range() const;  // over all bands, in pixel values
};

}  // namespace vexa
