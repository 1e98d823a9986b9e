// Computes the statistics and value counts of a raster from its tiles. Workers measure the tiles, and one thread merges
// the results.
#pragma once

#include <vexa/statistics.h>

#include "learning/generate/tile_settings.h"
#include "platform/com/activation.h"

namespace vexa {

// Merges the statistics of tiles for all bands.
class TileStatistics {
public:
    TileStatistics(int32_t bands, bool covariances);
    void add(const CommandResult& result, size_t firstBand = 0) const;
    // Stores the statistics with the dataset. Returns false if a band has no valid pixels; such a band keeps its old
    // statistics.
    bool keepWith(const Ref<IRasterDataset>& dataset, int32_t skipX, int32_t skipY,
                  const std::vector<double>& ignored) const;

private:
    const Ref<IArray> statistics_;
    const Ref<IRasterCalcStatsHistogramImpl> merger_ =
        create<IRasterCalcStatsHistogramImpl>(classes::RasterCalcStatsHistogram);
};

struct TileSample {
    Ref<IEnvelope> extent;         // null: the whole raster
    int32_t skipX = 1, skipY = 1;  // measures only every n-th column and row
    std::vector<double> ignoredValues;
    bool everywhere = false;  // includes tiles that the settings exclude, and allows bands without valid pixels
};

void measureTiles(const TileSettings& settings, const Ref<IRasterDataset>& dataset, const TileSample& sample,
                  ITrackCancel* cancel);
// Creates the attribute table of the first band. For a raster with slices it counts the cells of all slices together,
// and those of each slice in a column of its own ("Count_S0").
void countTiles(const TileSettings& settings, const Ref<IRasterDataset>& dataset, ITrackCancel* cancel);

}  // namespace vexa
