/*
 * Checks that ViewedBands splits a read of many bands, using a source that fills in no pixels and
 * only records the largest request it gets.
 */
#include "pixel/viewed_bands.h"

#include "platform/raster_core/owned_planes.h"

#include <gtest/gtest.h>

namespace vexa {

TEST(ViewedBands, ReadManyBandsInSmallerParts) {
    struct Spectra final : PixelSource {
        Origin originOf(int32_t) const override { return {}; }
        std::shared_ptr<const SourceShape> shape() const override { return known; }
        void readInside(int32_t, const CellArea&, std::span<const Plane> planes, Resampling) const override {
            mostCells = std::max(mostCells, planes.size() * planes[0].size());
        }
        const std::shared_ptr<const SourceShape> known = std::make_shared<SourceShape>(
            SourceShape{{500000, 5000000, 10, 10, 2000, 2000}, {}, std::vector<SourceBand>(300), {}});
        mutable size_t mostCells = 0;
    };
    const auto source = std::make_shared<Spectra>();
    // A pixel of 200 covers 20 x 20 cells of 10, so the grid spans all 2000 x 2000 cells. For 300
    // bands that makes 1.2 billion values, three times the limit below.
    const GridGeometry grid{500000, 5000000, 200, 200, 100, 100};
    const ViewedBands view({source, 1, 300}, {.grid = grid, .ignoresPyramids = true});
    const OwnedPlanes pixels(grid.columns, grid.rows, source->known->bands);
    view.read(1, {0, 0, 100, 100}, pixels);
    EXPECT_GT(source->mostCells, 0U);
    EXPECT_LE(source->mostCells, 400'000'000U);
}

}  // namespace vexa
