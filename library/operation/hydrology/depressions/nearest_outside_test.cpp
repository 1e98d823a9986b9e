#include "operation/hydrology/depressions/nearest_outside.h"

#include <gtest/gtest.h>

namespace vexa {

// The box of a long furrow covers most of a field. Searching all of it for each furrow takes minutes.
TEST(NearestOutside, Tiles_far_from_a_slanting_furrow_are_skipped) {
    const BlockGrid tiles{{0, 0, 640, 640}, 64, 64};
    Rim furrow(tiles.area, 1);
    for (int32_t i = 0; i < 640; ++i) furrow.add(639 - i, i);
    int32_t visits = 0;
    const auto nearest = findNearest(furrow, tiles, 1e9, [&](int32_t tile, const FoundCell& found) {
        ++visits;
        const Box cells = tiles.block(tile);
        for (int32_t row = cells.row; row < cells.endRow(); ++row)
            for (int32_t column = cells.column; column < cells.endColumn(); ++column)
                if (std::abs(column + row - 639) >= 3) found(column, row);
    });
    ASSERT_TRUE(nearest);
    EXPECT_EQ(std::tuple(nearest->distance, nearest->column, nearest->row), std::tuple(5, 636, 0));
    EXPECT_EQ(visits, 28);  // 10 on the furrow, and 18 beside them
}

}  // namespace vexa
