/*
 * Scatters points over sloping or level ground of uneven density, adds gross errors in height, and
 * checks that those are marked while nearly all good points stay.
 */
#include "registration/base/point_cloud.h"

#include "registration/base/test_block.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace vexa {
namespace {

TEST(PointCloud, LosesItsGrossErrorsAlone) {
    std::mt19937 random(3);
    std::uniform_real_distribution<double> place(0, 1);
    for (const int count : {20, 100, 1000, 30000}) {
        std::vector<WKSPointZ> points;
        for (int i = 0; i < count; ++i) {
            // One half is ten times as dense as the other.
            const double x = TestBlock::east + (i % 11 ? place(random) * 200 : 200 + place(random) * 200),
                         y = TestBlock::north + place(random) * 300;
            points.push_back({x, y, TestBlock::heightAt(x, y) + place(random) * 0.2});
        }
        const size_t good = points.size();
        // Errors lie in turn below and above the ground, 300 and more away. 20 good points get
        // none, 1000 get 10, and 30000 get 20.
        for (int i = 0; i < std::min(count / 100, 20); ++i)
            points.push_back({TestBlock::east + place(random) * 300, TestBlock::north + place(random) * 300,
                              TestBlock::level + (i % 2 ? 1 : -1) * (300 + 40 * i)});
        if (count > 20) points.push_back({NAN, 0, 0});
        const std::vector<char> marks = farOffPoints(points);
        const auto lost = std::count(marks.begin(), marks.begin() + static_cast<ptrdiff_t>(good), 1);
        // A few good points may be lost: 2 of 100, but none of 20.
        EXPECT_LE(lost, count / 50) << count;
        // Counts the marks that are 0, so a single missed error fails the test.
        EXPECT_EQ(std::count(marks.begin() + static_cast<ptrdiff_t>(good), marks.end(), 0), 0) << count;
    }
}

}  // namespace
}  // namespace vexa
