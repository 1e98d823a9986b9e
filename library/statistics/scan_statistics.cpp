/*
 * Reads the bands of a source tile by tile and gathers one BandStatistics for each band. A tile is
 * first split into real planes, then ignored values are masked, and what remains is accumulated.
 * The results are finished only after the last tile.
 */
#include "statistics/scan_statistics.h"

#include "platform/raster_core/nodata.h"
#include "platform/raster_store/filled_windows.h"
#include "statistics/accumulate.h"
#include "statistics/raster_tiles.h"
#include "statistics/real_planes.h"

#include <algorithm>

namespace vexa {

std::vector<BandStatistics> scanStatistics(const SourceBands& bands, const ScanOptions& options) {
    const std::shared_ptr<const SourceShape> shape = bands.source->shape();
    // If a source's blocks are whole rows, tiles are as wide. Narrower tiles would decompress each block several times.
    constexpr int32_t cells = statisticsTileWidth * statisticsTileHeight;
    // Tiles keep about 1048576 cells: blocks 10000 wide give tiles of 10000 by 104. The upper
    // limit keeps the height from becoming 0.
    const int32_t tileWidth = std::clamp(shape->blockWidth, statisticsTileWidth, cells), tileHeight = cells / tileWidth;
    const TileReading how{.firstBand = bands.firstBand,
                          .count = bands.count,
                          .stepX = options.stepX,
                          .stepY = options.stepY,
                          .filledWindows = filledWindowsOf(*bands.source)};
    RasterStatusHelper status;
    startStatistics(status, static_cast<int64_t>(tilesToRead(*bands.source, tileWidth, tileHeight, how).size()));
    status.FirePosition(0);

    std::vector<BandStatistics> statistics(static_cast<size_t>(bands.count));
    const auto add = [&](const CellWindow&, std::span<const Plane> planes) {
        const RealPlanes real(planes);
        // The real planes made from one band: 2 bands of 3 elements give 6 planes, so 0 to 2 count
        // for the first band and 3 to 5 for the second. max avoids dividing by zero.
        const size_t elements = real.planes().size() / std::max<size_t>(planes.size(), 1);
        for (size_t i = 0; i < real.planes().size(); ++i) {
            for (const double value : options.ignoredValues) maskNoData(real.planes()[i], value);
            accumulateWidening(real.planes()[i], statistics[i / elements]);
        }
        if (options.alsoTake) options.alsoTake(planes);
        status.FireSteps();
    };
    readTiles(*bands.source, tileWidth, tileHeight, add, how);
    for (BandStatistics& band : statistics) band.finish();
    return statistics;
}

}  // namespace vexa
