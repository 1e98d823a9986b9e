/*
 * Makes the level map that brings an image to the colours of its mosaic, band by band, either by
 * stretching the range around its mean or by matching its histogram. Bands that tell opacity are
 * skipped. With a stretch that comes first, the image's statistics are carried through it before
 * the map is made, and both maps are then joined into one.
 */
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
void matchCounts(LevelMap& map, int32_t band, const LevelCounts& imageCounts, const LevelCounts& targetCounts) {
    const double all = std::accumulate(imageCounts.begin(), imageCounts.end(), 0.0),
                 allTarget = std::accumulate(targetCounts.begin(), targetCounts.end(), 0.0);
    // Without any counted pixel on either side there are no shares to compare, and the band's map
    // stays as it was.
    if (!(all > 0) || !(allTarget > 0)) return;
    const auto isSeen = [](double count) { return count > 0; };
    const auto firstLevel = std::ranges::find_if(imageCounts, isSeen);
    const auto lastTarget = std::find_if(targetCounts.rbegin(), targetCounts.rend(), isSeen).base() - 1;
    auto targetEntry = std::ranges::find_if(targetCounts, isSeen);
    const auto levelOf = [&](auto entry, const LevelCounts& counts) {
        return static_cast<int32_t>(std::lround(map.valueOf(static_cast<double>(entry - counts.begin()))));
    };
    std::vector<std::optional<int32_t>> knownLevels(static_cast<size_t>(imageCounts.end() - firstLevel));
    // Both sums only grow, so one pass through the target is enough. With image counts {2, 2} and
    // target counts {1, 1, 2}, the first entry moves on to target entry 1, where both have reached
    // half, and the second to entry 2.
    double sum = 0, reached = *targetEntry;
    for (auto entry = firstLevel; entry != imageCounts.end(); ++entry) {
        if (!(*entry > 0)) continue;
        sum += *entry;
        while (reached * all < sum * allTarget * almost && targetEntry != lastTarget) reached += *++targetEntry;
        knownLevels[static_cast<size_t>(entry - firstLevel)] = levelOf(targetEntry, targetCounts);
    }
    map.complete(band, levelOf(firstLevel, imageCounts), knownLevels);
}

LevelMap balancedByDeviation(const ImageColors& image, const MosaicColors& mosaic,
                             const std::optional<LevelMap>& preStretch) {
    LevelMap map(mosaic.type, mosaic.bands());
    const ValueRange& targetRange = mosaic.range;
    for (int32_t band = 0; band < map.bands; ++band) {
        if (mosaic.tellsOpacity[static_cast<size_t>(band)]) continue;
        BandColors ownColors = image.bands[static_cast<size_t>(band)];
        if (preStretch) {
            const auto stretched = [&](double value) { return (*preStretch)(band, value); };
            // The deviation is half the distance between the stretched ends of mean ± deviation:
            // for 100 ± 10 and a stretch that doubles values, (220 - 180) / 2 = 20.
            ownColors = {
                stretched(ownColors.minimum), stretched(ownColors.maximum), stretched(ownColors.mean),
                (stretched(ownColors.mean + ownColors.deviation) - stretched(ownColors.mean - ownColors.deviation)) /
                    2};
        }
        // The ends stay within the image's own values. With mean 100, deviation 30 and values from
        // 60 to 140, they are 60 and 140, not 40 and 160.
        const double low = std::max(ownColors.mean - 2 * ownColors.deviation, ownColors.minimum),
                     high = std::min(ownColors.mean + 2 * ownColors.deviation, ownColors.maximum);
        if (!(high > low)) continue;  // an image with a single value can't be stretched
        map.stretch(band, {low, (low + high) / 2, high},
                    {targetRange.minimum, (targetRange.minimum + targetRange.maximum) / 2, targetRange.maximum});
    }
    return preStretch ? preStretch->then(map) : map;
}

LevelMap balancedByHistogram(std::span<const BandStatistics> ownStatistics, const MosaicColors& mosaic,
                             const std::optional<LevelMap>& preStretch) {
    LevelMap map(mosaic.type, mosaic.bands());
    for (int32_t band = 0; band < map.bands; ++band) {
        const auto place = static_cast<size_t>(band);
        if (mosaic.tellsOpacity[place]) continue;
        LevelCounts imageCounts = ownStatistics[place].bins;
        if (preStretch) {
            // Moves each count to the entry that its level is stretched to. Several entries may
            // meet in one, so counts are added to bins cleared before.
            std::ranges::fill(imageCounts, 0);
            for (size_t entry = 0; entry < imageCounts.size(); ++entry)
                imageCounts[preStretch->table[place * imageCounts.size() + entry]] += ownStatistics[place].bins[entry];
        }
        matchCounts(map, band, imageCounts, mosaic.histograms[place].bins);
    }
    return preStretch ? preStretch->then(map) : map;
}

}  // namespace vexa
