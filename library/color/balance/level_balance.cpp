#include "color/balance/level_balance.h"

#include "platform/raster_store/raster_info.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

double sumOf(const LevelCounts& counts) {
    double sum = 0;
    for (const auto& [level, count] : counts) sum += count;
    return sum;
}

}  // namespace

// Whole counts are compared crosswise, as shares of them never reach 1.
void matchCounts(LevelMap& map, int32_t band, const LevelCounts& given, const LevelCounts& wished) {
    if (given.empty() || wished.empty()) return;
    const double all = sumOf(given), allWished = sumOf(wished);
    const int32_t first = given.begin()->first;
    std::vector<std::optional<int32_t>> known(static_cast<size_t>(given.rbegin()->first - first) + 1);
    auto at = wished.begin();
    double sum = 0, reached = at->second;
    for (const auto& [level, count] : given) {
        sum += count;
        while (reached * all < sum * allWished && std::next(at) != wished.end()) reached += (++at)->second;
        known[static_cast<size_t>(level - first)] = at->first;
    }
    map.complete(band, first, known);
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
        if (!(high > low)) continue;  // one value is no reason to make it the brightest
        map.stretch(band, {low, (low + high) / 2, high}, {to.least, (to.least + to.greatest) / 2, to.greatest});
    }
    return preStretch ? preStretch->then(map) : map;
}

LevelMap balancedByHistogram(std::span<const std::optional<BandHistogram>> histograms, const MosaicColors& mosaic,
                             const std::optional<LevelMap>& preStretch) {
    LevelMap map(mosaic.type, mosaic.bands());
    for (int32_t band = 0; band < map.bands; ++band) {
        const auto place = static_cast<size_t>(band);
        if (mosaic.tellsOpacity[place] || place >= histograms.size() || !histograms[place]) continue;
        const BandHistogram& own = *histograms[place];
        const double width = (own.maximum - own.minimum) / static_cast<double>(own.counts.size());
        LevelCounts given, wished;
        for (size_t bin = 0; bin < own.counts.size(); ++bin) {
            const double level = std::floor(own.minimum + (static_cast<double>(bin) + 0.5) * width);
            if (own.counts[bin] > 0)
                given[static_cast<int32_t>(preStretch ? (*preStretch)(band, level) : level)] +=
                    static_cast<double>(own.counts[bin]);
        }
        const BandStatistics& all = mosaic.histograms[place];
        for (size_t bin = 0; bin < all.bins.size(); ++bin)
            if (all.bins[bin] > 0)
                wished[static_cast<int32_t>(std::floor(all.limitMin + static_cast<double>(bin) * all.resolution))] +=
                    all.bins[bin];
        matchCounts(map, band, given, wished);
    }
    return preStretch ? preStretch->then(map) : map;
}

}  // namespace vexa
