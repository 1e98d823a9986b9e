/*
 * Picks three bands by running one search, `choose`, over up to three kinds of evidence:
 * wavelengths, names and the roles that the file gives. Each kind only supplies a distance, and
 * the first that finds three different bands ends the search. A source that is missing or
 * unreadable yields an empty list, which simply fails its turn.
 */
#include "registration/surfaces/natural_colors.h"

#include "platform/com/text.h"
#include "platform/function_rasters/chosen_slices.h"
#include "platform/raster_store/raster_input.h"
#include "spectral/wavelengths.h"

#include <cmath>
#include <vector>

namespace vexa {
namespace {

struct Color {
    const char* name;
    double wavelength;  // nanometres
    int32_t role;       // BandInfo::colorRole
};
constexpr std::array<Color, 3> colors{{{"Red", 650, 3}, {"Green", 560, 4}, {"Blue", 470, 5}}};
constexpr double widest = 60;  // nanometres: bands farther from a colour don't show it

// The central wavelength of each band. Empty when one is unknown.
std::vector<double> wavelengthsOf(const Ref<IRasterDataset>& image) {
    try {
        const RasterBandSet bands = bandsOf(image.get());
        // With both lists filled, the result would have more entries than bands, and its indices
        // would no longer tell bands.
        if (!bands.lower.empty() && !bands.centres.empty()) return {};
        std::vector<double> middles = bands.centres;
        // Limits of 630 and 690 give 660.
        for (size_t i = 0; i < bands.lower.size(); ++i) middles.push_back((bands.lower[i] + bands.upper[i]) / 2);
        for (double& middle : middles) middle *= unitFactor(bands.units, Nanometers);
        return middles;
    } catch (const Failure&) {
        return {};
    }
}

}  // namespace

std::array<int32_t, 3> naturalColors(const Ref<IRasterDataset>& image) {
    std::array<int32_t, 3> bandsOfColors{};
    // Takes the nearest band for each colour. `distance` tells how far a band is from it.
    const auto choose = [&](size_t count, auto&& distance) {
        for (size_t i = 0; i < colors.size(); ++i) {
            // A band at infinite distance is never less than this, so it can't be chosen. Of
            // equally near bands, the first stays.
            double leastDistance = INFINITY;
            for (size_t band = 0; band < count; ++band)
                if (const double away = distance(band, colors[i]); away < leastDistance) {
                    leastDistance = away;
                    bandsOfColors[i] = static_cast<int32_t>(band);
                }
            if (!std::isfinite(leastDistance)) return false;
        }
        // One band may be nearest to two colours: with bands at 470 and 605, the second is 45 from
        // both red and green. Such a result would be no colour image, so the next evidence is
        // tried.
        return bandsOfColors[0] != bandsOfColors[1] && bandsOfColors[1] != bandsOfColors[2] &&
               bandsOfColors[0] != bandsOfColors[2];
    };
    const std::vector<double> wavelengths = wavelengthsOf(image);
    if (choose(wavelengths.size(), [&](size_t band, const Color& color) {
            const double away = std::fabs(wavelengths[band] - color.wavelength);
            return away <= widest ? away : INFINITY;
        }))
        return bandsOfColors;
    // Names and roles either match or don't, so the first match wins.
    const auto when = [](bool is) { return is ? 0 : INFINITY; };
    const std::vector<std::string> names = bandNamesOf(image);
    if (choose(names.size(),
               [&](size_t band, const Color& color) { return when(equalNoCase(names[band], color.name)); }))
        return bandsOfColors;
    const auto file = fileBehind(image);
    const std::vector<BandInfo> bands = file ? file->info()->bands : std::vector<BandInfo>();
    if (choose(bands.size(),
               [&](size_t band, const Color& color) { return when(bands[band].colorRole == color.role); }))
        return bandsOfColors;
    return {0, 1, 2};
}

}  // namespace vexa
