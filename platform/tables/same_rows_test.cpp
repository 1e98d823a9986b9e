#include "platform/tables/same_rows.h"

#include <gtest/gtest.h>

#include <string>

namespace vexa {

// Each row is two letters: the upper-case one stands for the part that seldom changes.
TEST(SameRows, AreFoundWhereOthersHaveChangedSome) {
    struct Case {
        std::string before, now;
        std::vector<size_t> places;
    };
    const Case cases[] = {
        {"Aa Bb Cc Dd", "Aa Cc Dd Ee", {0, 2, 3, newRow}},
        {"Aa Bb Cc Dd", "Aa Xb Dd", {0, 1, 3}},          // B was changed, C was deleted
        {"Aa Bb Cc", "Aa Xx Cc Yy", {0, 1, 2, newRow}},  // both parts of B were changed
        {"Aa Xx Bb Xx", "Bb Xx", {2, 3}},                // equal rows before and after the others
        {"Xx Xx Xx Aa Xx", "Xx Aa Xx Xx", {0, 3, 4, newRow}},
    };
    for (const Case& one : cases) {
        const auto marksOf = [](const std::string& rows) {
            std::vector<RowMarks> marks;
            for (size_t i = 0; i < rows.size(); i += 3)
                marks.push_back({static_cast<size_t>(rows[i]), static_cast<size_t>(rows[i + 1])});
            return marks;
        };
        EXPECT_EQ(placesBefore(marksOf(one.before), marksOf(one.now)), one.places) << one.before << " / " << one.now;
    }
}

}  // namespace vexa
