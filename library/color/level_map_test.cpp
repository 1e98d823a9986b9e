/*
 * Checks the tables and the sigmoid against worked numbers and formulas. `through` sends a row of
 * pixels through `apply`; its last pixel is invalid, so the last expected value shows that such
 * pixels stay as they are. The tests of single levels ask the map directly, by band and level.
 */
#include "color/level_map.h"

#include "platform/raster_core/owned_plane.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

constexpr rstPixelType types[] = {PT_U8, PT_S8, PT_U16, PT_S16, PT_U32, PT_S32, PT_F32, PT_F64};

// Applies the map to one row of pixels, of which the last is invalid.
std::vector<double> through(const LevelMap& map, rstPixelType type, const std::vector<double>& values,
                            std::optional<double> noData = {}) {
    const OwnedPlane owned(static_cast<int32_t>(values.size()), 1, type);
    std::vector<double> made;
    visitPlane(owned.plane(), [&](auto view) {
        using T = typename decltype(view)::Value;
        for (size_t i = 0; i < values.size(); ++i) view.pixels[i] = static_cast<T>(values[i]);
        // The row needs at least one value, as size() - 1 would wrap around for an empty one.
        view.mask.fill(0, values.size() - 1, true);
        view.mask.fill(values.size() - 1, 1, false);
        map.apply(0, owned.plane(), noData);
        for (size_t i = 0; i < values.size(); ++i) made.push_back(static_cast<double>(view.pixels[i]));
    });
    return made;
}

}  // namespace

// Integer results that equal NoData must move by one level: 0 to 1, 100 to 99, 255 to 254. No
// result is 100.5, so nothing moves there. The last pixel stays 20, although level 20 becomes 100.
TEST(LevelMap, StepsAsideOfTheValueOfHoles) {
    LevelMap map(PT_U8, 1);
    map.set(0, 10, 0);
    map.set(0, 20, 100);
    map.set(0, 30, 255);
    using Values = std::vector<double>;
    const struct {
        std::optional<double> noData;
        Values expected;
    } cases[] = {{{}, {0, 100, 255, 40, 20}},
                 {0, {1, 100, 255, 40, 20}},
                 {100, {0, 99, 255, 40, 20}},
                 {255, {0, 100, 254, 40, 20}},
                 {100.5, {0, 100, 255, 40, 20}}};
    for (const rstPixelType type : types) {
        if (type == PT_S8) continue;  // checked below
        for (const auto& [noData, expected] : cases) {
            const Values made = through(map, type, {10, 20, 30, 40, 20}, noData);
            for (size_t i = 0; i < made.size(); ++i) {
                // Floating-point results may step aside by less than a whole level, so up to 1 of
                // difference is accepted, but not NoData itself.
                EXPECT_NEAR(made[i], expected[i], isInteger(type) ? 0 : 1) << type << " " << noData.value_or(-1);
                if (noData) {
                    EXPECT_NE(made[i], *noData) << type;
                }
            }
        }
    }
    LevelMap below(PT_S8, 1);
    below.set(0, -5, -128);
    below.set(0, 7, 127);
    // At the ends of the type, the only way is inwards: -128 becomes -127, and 127 becomes 126.
    EXPECT_EQ(through(below, PT_S8, {-5, 7, -1, 7}, -128), (Values{-127, 127, -1, 7}));
    EXPECT_EQ(through(below, PT_S8, {-5, 7, -1, 7}, 127), (Values{-128, 126, -1, 7}));
}

// Asks for band 1, so that the offset of the second band in the table is checked too.
TEST(LevelMap, KeepsAllLevelsOfItsPixels) {
    for (const rstPixelType type : {PT_U8, PT_S8, PT_U16, PT_S16}) {
        const LevelMap map(type, 2);
        const bool isSigned = type == PT_S8 || type == PT_S16;
        for (int32_t i = 0; i < map.entries; ++i) {
            const double level = isSigned ? i - map.entries / 2 : i;
            ASSERT_EQ(map(1, level), level) << type;
        }
    }
    EXPECT_ANY_THROW(LevelMap(PT_F32, 1));
    EXPECT_ANY_THROW(LevelMap(PT_S32, 1));
}

// A map with 16-bit entries applied to 8-bit pixels, and maps that don't cover the whole range of the pixels.
TEST(LevelMap, FindsEntriesByScaleAndShift) {
    LevelMap map(PT_U8, 1);
    // The scale is 1 / 257. So 65535 finds entry 255, whose 200 stands for 200 * 257 = 51400, and
    // 32896 finds entry 128, whose 1 stands for 257.
    map.scale = 255.0F / 65535;
    map.table[255] = 200;
    map.table[128] = 1;
    EXPECT_EQ(through(map, PT_U16, {65535, 0, 32896, 0}), (std::vector<double>{51400, 0, 257, 0}));
    map.scale = 1;
    // Entries after 100 are now out of use: 1e300 takes entry 100, and not-a-number takes the
    // first.
    map.lastEntry = 100;
    EXPECT_EQ(through(map, PT_F64, {1e300, -1e300, NAN, 0}), (std::vector<double>{100, 0, 0, 0}));
}

TEST(LevelMap, FollowsAGamma) {
    LevelMap darker(PT_U8, 2);
    // Gamma 0.5 squares the share of the range: 128 becomes 64.
    darker.applyGamma(0.5, {0, 255}, {0, 255});
    for (int i = 0; i < 256; ++i) EXPECT_EQ(darker(1, i), std::floor(i / 255.0 * i / 255.0 * 255 + 0.5));
    LevelMap brighter(PT_U16, 1);
    brighter.applyGamma(1.5, {100, 1000}, {100, 1000});
    EXPECT_EQ(brighter(0, 100), 100);
    EXPECT_EQ(brighter(0, 1000), 1000);
    // Level 400 lies a third of the way up; (1 / 3) ^ (2 / 3) is 0.48 of the range, which gives
    // 533.
    EXPECT_GT(brighter(0, 400), 500);
    EXPECT_EQ(brighter(0, 30), 100) << "darker than the range";
    LevelMap flat(PT_U8, 1);
    flat.applyGamma(2, {7, 7}, {0, 255});
    EXPECT_EQ(flat(0, 7), 7);
}

TEST(LevelMap, GoesOnBeyondKnownLevels) {
    std::vector<std::optional<int32_t>> known(256);
    known[10] = 20;
    known[20] = 40;
    LevelMap map(PT_U8, 1);
    map.complete(0, 0, known);
    for (const auto& [level, expected] : {std::pair(5, 15), {10, 20}, {15, 30}, {20, 40}, {100, 120}, {255, 255}})
        EXPECT_EQ(map(0, level), expected) << level;
    LevelMap back(PT_U8, 1);
    back.stretch(0, {20, 120, 220}, {0, 100, 255});
    // Level 20 becomes 40 and then 20; in the other order it would become 10.
    const LevelMap both = map.then(back);
    for (int level = 0; level < 256; ++level) EXPECT_EQ(both(0, level), back(0, map(0, level)));
    for (const auto& [level, expected] : {std::pair(3, 0), {20, 0}, {70, 50}, {120, 100}, {170, 178}, {250, 255}})
        EXPECT_EQ(back(0, level), expected) << level;
}

TEST(LevelMap, HasASigmoid) {
    EXPECT_EQ(sigmoidLevels(0, 3, 6), (std::vector<int32_t>{3, 4, 5, 6}));
    int32_t before = 0;
    for (int32_t strength = 1; strength <= 6; ++strength) {
        const std::vector<int32_t> levels = sigmoidLevels(strength, 0, 255);
        EXPECT_TRUE(std::ranges::is_sorted(levels));
        EXPECT_EQ(std::pair(levels.front(), levels.back()), std::pair(0, 255));
        // The first round compares with 192 itself, later ones with the weaker sigmoid: each step
        // in strength must brighten this level further.
        EXPECT_GT(levels[192], std::max(before, 192));
        before = levels[192];
    }
}

}  // namespace vexa
