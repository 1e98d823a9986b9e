/*
 * Finds where pixels can be valid by asking a source that knows, or the source behind a computed
 * raster that was opened as a file. An empty optional means unknown, whereas an empty list means
 * that no pixel is valid.
 */
#include "platform/raster_store/filled_windows.h"

#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/raster_source.h"

namespace vexa {

std::optional<std::vector<CellWindow>> filledWindowsOf(const PixelSource& source) {
    if (const auto* known = dynamic_cast<const PartlyFilled*>(&source)) return known->filledWindows();
    const auto* file = dynamic_cast<const RasterSource*>(&source);
    if (!file || file->info()->driver != computedRasterDriver) return {};
    // Shared ownership keeps the source for the recursion after use() has returned.
    std::shared_ptr<const PixelSource> computed;
    file->use([&](GDALDataset& dataset) { computed = sourceBehind(dataset); });
    return computed ? filledWindowsOf(*computed) : std::nullopt;
}

std::optional<std::vector<CellWindow>> filledWindowsIn(const GridGeometry& grid,
                                                       std::span<const std::shared_ptr<const PixelSource>> sources) {
    std::vector<CellWindow> windows;
    for (const auto& source : sources) {
        const auto ofSource = filledWindowsOf(*source);
        // One unknown source could have pixels anywhere, so the whole answer is unknown.
        if (!ofSource) return {};
        const GridGeometry sourceGrid = source->shape()->grid;
        // Goes through map coordinates, because the grids may differ in origin and cell size.
        for (const CellWindow& window : *ofSource) windows.push_back(grid.window(sourceGrid.extentOf(window)));
    }
    return windows;
}

}  // namespace vexa
