#include "platform/tables/same_rows.h"

#include <gtest/gtest.h>

#include <string>

namespace vexa {

// Rows as letters: all of a row, then what is seldom changed of it.
TEST(SameRows, AreFoundWhereOthersHaveChangedSome) {
    struct Case {
        std::string before, now;
        std::vector<size_t> places;
    };
    const Case cases[] = {
        {"Aa Bb Cc Dd", "Aa Cc Dd Ee", {0, 2, 3, newRow}},
        {"Aa Bb Cc Dd", "Aa Xb Dd", {0, 1, 3}},          // B was changed, C deleted
        {"Aa Bb Cc", "Aa Xx Cc Yy", {0, 1, 2, newRow}},  // all of B was changed
        {"Aa Xx Bb Xx", "Bb Xx", {2, 3}},                // rows alike stand before and behind the others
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
