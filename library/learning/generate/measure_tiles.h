// What the tiles of a raster add up to: statistics of its bands, and how often each value occurs. Many workers look at a tile
// each, one thread merges what they find.
#pragma once

#include <vexa/statistics.h>

#include "learning/generate/tile_settings.h"
#include "platform/com/activation.h"

namespace vexa {

// Of all bands, merged one tile after the other.
class TileStatistics {
public:
    TileStatistics(int32_t bands, bool covariances);
    void add(const CommandResult& result, size_t firstBand = 0) const;
    // False when a band has no valid pixels, and keeps what it had.
    bool keepWith(const Ref<IRasterDataset>& dataset, int32_t skipX, int32_t skipY,
                  const std::vector<double>& ignored) const;

private:
    const Ref<IArray> all_;
    const Ref<IRasterCalcStatsHistogramImpl> merger_ =
        create<IRasterCalcStatsHistogramImpl>(classes::RasterCalcStatsHistogram);
};

struct TileSample {
    Ref<IEnvelope> extent;         // null: all
    int32_t skipX = 1, skipY = 1;  // one of so many columns and rows
    std::vector<double> ignored;
    bool everywhere = false;  // also where the settings leave tiles out, and where nothing is valid
};

void measureTiles(const TileSettings& settings, const Ref<IRasterDataset>& dataset, const TileSample& sample,
                  ITrackCancel* cancel);
// The attribute table of the first band. Of a raster with slices it counts all of them, and each in a column of its own
// ("Count_S0").
void countTiles(const TileSettings& settings, const Ref<IRasterDataset>& dataset, ITrackCancel* cancel);

}  // namespace vexa
