#include "color/balance/level_balance.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace vexa {
namespace {

// Tolerance for comparing shares of pixel counts, which differ in the last digits only.
constexpr double almost = 1 - 1e-12;

}  // namespace

// Shares are compared by cross-multiplied counts, because rounded shares may never reach 1.
void matchCounts(LevelMap& map, int32_t band, const LevelCounts& given, const LevelCounts& target) {
    const double all = std::accumulate(given.begin(), given.end(), 0.0),
                 allTarget = std::accumulate(target.begin(), target.end(), 0.0);
    if (!(all > 0) || !(allTarget > 0)) return;
    const auto isSeen = [](double count) { return count > 0; };
    const auto first = std::ranges::find_if(given, isSeen);
    const auto last = std::find_if(target.rbegin(), target.rend(), isSeen).base() - 1;
    auto at = std::ranges::find_if(target, isSeen);
    const auto levelOf = [&](auto entry, const LevelCounts& counts) {
        return static_cast<int32_t>(std::lround(map.valueOf(static_cast<double>(entry - counts.begin()))));
    };
    std::vector<std::optional<int32_t>> known(static_cast<size_t>(given.end() - first));
    double sum = 0, reached = *at;
    for (auto entry = first; entry != given.end(); ++entry) {
        if (!(*entry > 0)) continue;
        sum += *entry;
        while (reached * all < sum * allTarget * almost && at != last) reached += *++at;
        known[static_cast<size_t>(entry - first)] = levelOf(at, target);
    }
    map.complete(band, levelOf(first, given), known);
}

LevelMap balancedByDeviation(const ImageColors& image, const MosaicColors& mosaic,
                             const std::optional<LevelMap>& preStretch) {
    LevelMap map(mosaic.type, mosaic.bands());
    const ValueRange& to = mosaic.range;
    for (int32_t band = 0; band < map.bands; ++band) {
        if (mosaic.tellsOpacity[static_cast<size_t>(band)]) continue;
        BandColors own = image.bands[static_cast<size_t>(band)];
        if (preStretch) {
            const auto stretched = [&](double value) { return (*preStretch)(band, value); };
            own = {stretched(own.minimum), stretched(own.maximum), stretched(own.mean),
                   (stretched(own.mean + own.deviation) - stretched(own.mean - own.deviation)) / 2};
        }
        const double low = std::max(own.mean - 2 * own.deviation, own.minimum),
                     high = std::min(own.mean + 2 * own.deviation, own.maximum);
        if (!(high > low)) continue;  // an image with a single value can't be stretched
        map.stretch(band, {low, (low + high) / 2, high}, {to.least, (to.least + to.greatest) / 2, to.greatest});
    }
    return preStretch ? preStretch->then(map) : map;
}

LevelMap balancedByHistogram(std::span<const BandStatistics> own, const MosaicColors& mosaic,
                             const std::optional<LevelMap>& preStretch) {
    LevelMap map(mosaic.type, mosaic.bands());
    for (int32_t band = 0; band < map.bands; ++band) {
        const auto place = static_cast<size_t>(band);
        if (mosaic.tellsOpacity[place]) continue;
        LevelCounts given = own[place].bins;
        if (preStretch) {
            std::ranges::fill(given, 0);
            for (size_t entry = 0; entry < given.size(); ++entry)
                given[preStretch->table[place * given.size() + entry]] += own[place].bins[entry];
        }
        matchCounts(map, band, given, mosaic.histograms[place].bins);
    }
    return preStretch ? preStretch->then(map) : map;
}

}  // namespace vexa
