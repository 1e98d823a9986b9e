/*
 * Compares the overlaps found through the tree with those of a plain loop over all pairs, then
 * checks how areas at the end of a map are moved. Rectangles are used throughout, so the expected
 * sizes follow from their extents.
 */
#include "registration/base/overlaps.h"

#include "platform/geometry/shape_algebra.h"

#include <gtest/gtest.h>

#include <random>

namespace vexa {
namespace {

TEST(Overlaps, AreThoseOfAllPairs) {
    std::mt19937 random(5);
    std::uniform_real_distribution<double> place(0, 100), size(1, 20);
    // Covers no areas, a single leaf, a full tree and one whose last leaves are unused.
    for (const size_t count : {0, 1, 2, 37}) {
        std::vector<Shape> areas(count);
        for (size_t i = 0; i < count; ++i) {
            // Areas 7, 17 and 27 stay empty. They must not be found, nor shift the indexes of
            // those after them.
            if (i % 10 == 7) continue;
            const double x = place(random), y = place(random);
            areas[i] = polygonOf({x, y, x + size(random), y + size(random)});
        }
        const Overlaps all(areas);
        for (size_t i = 0; i < count; ++i) {
            const auto found = all.of(areas[i], i + 1);
            auto next = found.begin();
            for (size_t k = i + 1; k < count; ++k) {
                const Box2 common = extentOf(areas[i]).intersection(extentOf(areas[k]));
                if (!(common.width() * common.height() > 0)) continue;
                // Results come in ascending order, so one iterator can follow the loop. It must be
                // at the end afterwards, or too many were found.
                ASSERT_NE(next, found.end()) << i << ' ' << k;
                EXPECT_EQ(next->index, k);
                EXPECT_NEAR(next++->area, common.width() * common.height(), 1e-9);
            }
            EXPECT_EQ(next, found.end());
        }
    }
}

// Footprints that were traced in an image's pixels aren't cut at 180 degrees: they jump from one end of the map to the
// other.
TEST(Overlaps, AreasThatJumpAcrossTheEndOfAMapLieBesideOthers) {
    // The corners at -1 and 1 go to 179 and -179, so the square of width 2 seems to span nearly
    // the whole map.
    Shape jumping = polygonOf({-1, 0, 1, 2});
    for (Coord& p : jumping.points) p.x += p.x < 0 ? 180 : -180;
    const auto both = besideEachOther({polygonOf({179, 0, 180, 2}), jumping}, SpatialReference::fromCode(4326));
    EXPECT_NEAR(areaOf(both[1]), 4, 1e-9);
    // Put right, the square reaches from 179 to 181 and shares a strip 1 wide and 2 high with the
    // other area.
    EXPECT_NEAR(areaOf(intersectionOf(both[0], both[1])), 2, 1e-9);
}

TEST(Overlaps, MapsOfTheWorldStayAsTheyAre) {
    for (const int code : {4326, 3857}) {
        const double end = code == 4326 ? 180 : 20037508.342789244;
        const Shape world = polygonOf({-end, -end / 3, end, end / 3}),
                    part = polygonOf({end / 20, 0, end / 10, end / 9}), west = polygonOf({-end, 0, 0, end / 3}),
                    east = polygonOf({0, 0, end, end / 3});
        for (const std::vector<Shape>& areas :
             {std::vector{world, part}, {part, world}, {west, east}, {world, world}}) {
            const auto beside = besideEachOther(areas, SpatialReference::fromCode(code));
            for (size_t i = 0; i < areas.size(); ++i)
                EXPECT_NEAR(extentOf(beside[i]).xMin, extentOf(areas[i]).xMin, 1e-6) << code;
            // A ratio suits both maps, since areas in square metres are far larger numbers than
            // those in square degrees.
            EXPECT_NEAR(areaOf(beside[0]) / areaOf(areas[0]), 1, 1e-9) << code;
        }
    }
}

}  // namespace
}  // namespace vexa
