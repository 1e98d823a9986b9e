#include "statistics/scan_statistics.h"

#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_core/read_tiles.h"
#include "statistics/accumulate.h"
#include "statistics/real_planes.h"

#include <algorithm>
#include <cmath>

namespace vexa {

std::vector<BandStatistics> scanStatistics(const SourceBands& bands, const ScanOptions& options) {
    if (options.stepX < 1 || options.stepY < 1)
        fail(E_INVALIDARG, "Statistics look at each column, or at one of some.");
    const std::shared_ptr<const SourceShape> shape = bands.source->shape();
    // If a source's blocks are whole rows, tiles are as wide. Narrower tiles would decompress each block several times.
    constexpr int32_t usualWidth = 4096, cells = usualWidth * 256;
    const int32_t tileWidth = std::clamp(shape->blockWidth, usualWidth, cells), tileHeight = cells / tileWidth;
    const CellArea area = options.area.value_or(
        CellArea{0, 0, static_cast<double>(shape->grid.columns), static_cast<double>(shape->grid.rows)});
    const auto samples = [](double cells, int32_t step) {
        return std::max(1, static_cast<int32_t>(std::floor(cells / step)));
    };
    const int32_t columns = samples(area.columns, options.stepX), rows = samples(area.rows, options.stepY);
    const double stepX = area.columns / columns, stepY = area.rows / rows;

    std::vector<BandStatistics> found(static_cast<size_t>(bands.count));
    std::vector<BandStatistics*> all;
    for (BandStatistics& band : found) {
        if (options.covariances) band.covariances.resize(found.size());
        all.push_back(&band);
    }
    const std::vector<CellWindow> tiles = tilesOf({.columns = columns, .rows = rows}, tileWidth, tileHeight);
    const auto typeOf = [&](int32_t i) { return shape->bands.at(static_cast<size_t>(bands.first - 1 + i)).type; };
    size_t tileBytes = 0;
    for (int32_t i = 0; i < bands.count; ++i)
        tileBytes += size_t{cells} * static_cast<size_t>(bytesPerPixel(typeOf(i)));
    RasterStatusHelper status;
    status.FireStart(static_cast<int64_t>(tiles.size()),
                     tiles.size() > 4 ? messageText(message::computingStatistics) : "");
    status.FirePosition(0);
    const auto planesOf = [](const std::vector<OwnedPlane>& owned) {
        std::vector<Plane> planes;
        for (const OwnedPlane& one : owned) planes.push_back(one.plane());
        return planes;
    };
    const auto read = [&](size_t i) {
        const CellWindow& tile = tiles[i];
        std::vector<OwnedPlane> owned;
        for (int32_t band = 0; band < bands.count; ++band)
            owned.emplace_back(static_cast<int32_t>(tile.columns), static_cast<int32_t>(tile.rows), typeOf(band));
        bands.read(
            {area.column + static_cast<double>(tile.column) * stepX, area.row + static_cast<double>(tile.row) * stepY,
             static_cast<double>(tile.columns) * stepX, static_cast<double>(tile.rows) * stepY},
            planesOf(owned));
        return owned;
    };
    inOrder(tiles.size(), readingThreads(*bands.source, tileBytes), read,
            [&](size_t, const std::vector<OwnedPlane>& owned) {
                const std::vector<Plane> planes = planesOf(owned);
                const RealPlanes real(planes);
                const size_t elements = real.all().size() / std::max<size_t>(planes.size(), 1);
                for (size_t i = 0; i < real.all().size(); ++i) {
                    for (const double value : options.ignored) maskNoData(real.all()[i], value);
                    accumulateWidening(real.all()[i], found[i / elements]);
                }
                if (options.covariances && elements == 1) accumulatePairs(real.all(), all);
                status.FireSteps();
            });
    for (BandStatistics& band : found) {
        band.finish();
        band.finishCovariances();
    }
    return found;
}

}  // namespace vexa
