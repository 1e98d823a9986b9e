/*
 * Checks the rounding of rows and columns, the counts after footprints are added and excluded, the
 * windows, and the block sizes that are refused.
 */
#include "registration/base/sample_grid.h"

#include "platform/com/error.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

TEST(SampleGrid, CountsTheImagesOfBlocks) {
    SampleGrid grid({0, 0, 42.5, 39}, 10);  // the rest on the right makes a block, the one below doesn't
    EXPECT_EQ(grid.grid().columns, 5);
    EXPECT_EQ(grid.grid().rows, 4);
    grid.add(polygonOf({0, 0, 30, 39}));
    grid.add(polygonOf({20, 0, 42.5, 39}));
    grid.exclude(polygonOf({0, 29, 50, 39}));
    grid.countImages();
    EXPECT_EQ(grid.countAt(0, 0), 0);
    // Growth by 5 takes the first footprint to x = 35 and the second back to x = 15, so both reach
    // a quarter of columns 1 and 3. Columns 0 and 4 see one image.
    const std::vector<int> counts{1, 2, 2, 2, 1};
    for (int32_t column = 0; column < 5; ++column)
        EXPECT_EQ(grid.countAt(column, 2), counts[static_cast<size_t>(column)]) << column;
    const auto shared = [&] {  // blocks that two images or more see
        int count = 0;
        for (int32_t i = 0; i < 20; ++i) count += grid.countAt(i % 5, i / 5) > 1;
        return count;
    };
    // Columns 1 to 3 in the three rows below the excluded one.
    EXPECT_EQ(shared(), 9);
    EXPECT_EQ(grid.windowOf({9, 0, 31, 39}), (CellWindow{1, 0, 2, 4}));
    EXPECT_EQ(grid.windowOf({900, 0, 901, 1}), (CellWindow{4, 3, 1, 1}));
    grid.keepOnly(polygonOf({0, 0, 10, 39}));
    grid.countImages();
    EXPECT_EQ(shared(), 0);

    for (const double block : {0.0, -1.0, 500.0, 1e-9, double(NAN)})
        EXPECT_THROW(SampleGrid({0, 0, 42, 39}, block), Failure);
    EXPECT_THROW(SampleGrid({}, 1), Failure);
}

}  // namespace
}  // namespace vexa
