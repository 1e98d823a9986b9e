// A fixture with a folder as a workspace, and rasters whose cells are all known: a ramp over 60 x 40 cells of 10
// metres, with one NoData cell.
#pragma once

#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/raster_store/test_folder.h"

namespace vexa {

// Provides a test folder that is opened as a raster workspace, with helpers to write a raster of
// known values, reopen it and read blocks from it. A test calls make() for a new dataset, or
// open() for a file already there, then full() for a raster and read() for a block. The values
// follow from column, row and band alone, so a test can compute what it expects with valueAt().
inline constexpr int32_t columns = 60, rows = 40;
inline constexpr double left = 500000, top = 5500000, cell = 10;  // UTM zone 33
// Column 3 of row 2 in band 1 holds 6 + 600 + 100000 = 100606. A row adds at most 2 * 59 = 118
// along its columns, less than the step of 300 between rows, so no value occurs twice.
inline double valueAt(double column, double row, int32_t band = 0) { return 2 * column + 300 * row + 1e5 * band; }

class RampFolder : public TestFolder {
protected:
    void SetUp() override {
        TestFolder::SetUp();
        check(create<IWorkspaceFactory>(classes::RasterWorkspaceFactory)->OpenFromFile(Bstr(path("")), 0, place.out()));
        workspace = place.query<IRasterWorkspace>();
    }
    void TearDown() override {
        // Both references are let go before the base class tears down, as they point into its
        // folder.
        workspace = nullptr;
        place = nullptr;
        TestFolder::TearDown();
    }

    Ref<IRasterDataset> make(const char* name, int32_t bands = 1, rstPixelType type = PT_F64,
                             const char* format = "TIFF") {
        Ref<IRasterDataset> dataset;
        // The origin is the lower left corner, here 500000, 5499600.
        check(workspace.query<IRasterWorkspace2>()->CreateRasterDataset(
            Bstr(name), Bstr(format), newPoint({left, top - rows * cell}).get(), columns, rows, cell, cell, bands, type,
            newReference(SpatialReference::fromCode(32633)).get(), VARIANT_TRUE, dataset.out()));
        const Ref<IRaster> raster = full(dataset);
        const Ref<IPixelBlock> block = newPixelBlock({bands, columns, rows, type});
        int32_t band = 0;
        for (const Plane& plane : planesOf(block.get())) {
            visitPlane(plane, [&](auto view) {
                for (int32_t y = 0; y < rows; ++y)
                    for (int32_t x = 0; x < columns; ++x)
                        view.at(x, y) = static_cast<typename decltype(view)::Value>(valueAt(x, y, band));
            });
            plane.mask.clear(5);  // one NoData cell
            ++band;
        }
        VARIANT_BOOL can = VARIANT_FALSE;
        const auto edit = raster.query<IRasterEdit>();
        check(edit->CanEdit(&can));
        EXPECT_TRUE(can);
        check(edit->Write(newPnt(0, 0).get(), block.get()));
        check(dataset.query<IRawBlocks>()->Flush());
        return dataset;
    }
    Ref<IRasterDataset> open(const char* name) {
        Ref<IRasterDataset> dataset;
        check(workspace->OpenRasterDataset(Bstr(name), dataset.out()));
        return dataset;
    }
    static Ref<IRaster> full(const Ref<IRasterDataset>& dataset) {
        Ref<IRaster> raster;
        check(dataset->CreateDefaultRaster(raster.out()));
        return raster;
    }
    static Ref<IPixelBlock> read(const Ref<IRaster>& raster, int32_t x, int32_t y, int32_t width, int32_t height) {
        Ref<IPixelBlock> block;
        // The block is created with its size and then filled from the upper left corner x, y.
        check(raster->CreatePixelBlock(newPnt(width, height).get(), block.out()));
        check(raster->Read(newPnt(x, y).get(), block.get()));
        return block;
    }

    Ref<IWorkspace> place;
    Ref<IRasterWorkspace> workspace;
};

}  // namespace vexa
