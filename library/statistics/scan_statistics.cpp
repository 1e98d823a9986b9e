#include "statistics/scan_statistics.h"

#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/raster_core/nodata.h"
#include "platform/raster_core/owned_plane.h"
#include "statistics/accumulate.h"
#include "statistics/real_planes.h"

#include <algorithm>
#include <cmath>

namespace vexa {

std::vector<BandStatistics> scanStatistics(const SourceBands& bands, const ScanOptions& options) {
    if (options.stepX < 1 || options.stepY < 1)
        fail(E_INVALIDARG, "Statistics look at each column, or at one of some.");
    const std::shared_ptr<const SourceShape> shape = bands.source->shape();
    // Where blocks are whole rows, each part of these would have all of them unpacked.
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
    const int64_t tiles = int64_t{(columns - 1) / tileWidth + 1} * ((rows - 1) / tileHeight + 1);
    RasterStatusHelper status;
    status.FireStart(tiles, tiles > 4 ? messageText(630) : "");
    status.FirePosition(0);
    forEachTile(columns, rows, tileWidth, tileHeight, [&](int32_t x, int32_t y, int32_t width, int32_t height) {
        std::vector<OwnedPlane> owned;
        std::vector<Plane> planes;
        for (int32_t i = 0; i < bands.count; ++i) {
            const SourceBand& band = shape->bands.at(static_cast<size_t>(bands.first - 1 + i));
            planes.push_back(owned.emplace_back(width, height, band.type).plane());
        }
        bands.read({area.column + x * stepX, area.row + y * stepY, width * stepX, height * stepY}, planes);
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
