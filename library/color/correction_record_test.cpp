/*
 * Checks the stored form of corrections byte by byte, and how unpacking copes with truncated and
 * altered bytes. One test packs a level map and a record of settings and compares them with fixed
 * words and texts, then reads them back. The other cuts a valid record at each length and
 * overwrites words of its header at random.
 */
#include "color/correction_record.h"

#include "platform/core/test_locale.h"

#include <gtest/gtest.h>

#include <cstring>
#include <optional>
#include <random>

namespace vexa {

// The bytes are exactly those that other programs read, also under a locale with decimal commas.
TEST(CorrectionRecord, IsStoredInOneWay) {
    std::optional<CommaLocale> commas(std::in_place);
    LevelMap map(PT_U8, 3);
    for (int level = 0; level < 256; ++level) map.set(1, level, 255 - level);
    const std::vector<ValueRange> bands{{0, 255}, {1.5, 250.5}, {7, 8}};
    const std::vector<uint8_t> bytes = CorrectionRecord::of(map, 3, bands).pack();
    const std::vector<uint8_t> text =
        CorrectionRecord::of(CorrectionRecord::parameters, {.balanceMethod = 1, .gamma = 2.5}, PT_F32, {0.2, 0.9},
                             std::vector<ValueRange>{{0.2, 0.9}})
            .pack();
    // Both records are packed while the comma locale is active; the comparisons no longer need it.
    commas.reset();

    ASSERT_EQ(bytes.size(), 885U);
    // The header has 10 + 2 * 3 = 16 words. The lows 0, 1, 7 come before the highs 255, 251, 8,
    // with 1.5 rounded down and 250.5 up.
    const std::vector<int32_t> words{16, 5, 1, 3, 0, 3, 256, 0, 0, 255, 0, 1, 7, 255, 251, 8};
    std::vector<int32_t> found(words.size());
    std::memcpy(found.data(), bytes.data(), 64);
    EXPECT_EQ(found, words);
    EXPECT_EQ(std::string(bytes.begin() + 64, bytes.begin() + 117),
              "{PreStretch=3, Scale256=1.000000, Shift256=0.000000};");
    // The data begins at 64 + 53 = 117. After the 256 entries of the first band comes entry 0 of
    // the second, which was set to 255 - 0.
    EXPECT_EQ(bytes[117 + 256], 255);
    EXPECT_EQ(CorrectionRecord::unpack(bytes).levels().table, map.table);

    // One band makes a header of 12 words, so the text begins at byte 48.
    EXPECT_EQ(std::string(text.begin() + 48, text.end()),
              "{PreStretch=3, PreStretchGamma=2.500000, BalanceMethod=1, SurfaceType=1, floatScale=175.714279, "
              "flooatMin=-35.942856, floatMax=-156.242859};");
    const ValueRange range = CorrectionRecord::unpack(text).range();
    EXPECT_NEAR(range.minimum, 0.2, 0.01);
    EXPECT_NEAR(range.maximum, 0.9, 0.01);
}

TEST(CorrectionRecord, TellsWhatIsDamaged) {
    const std::vector<uint8_t> whole =
        CorrectionRecord::of(LevelMap(PT_U8, 1), 3, std::vector{ValueRange{0, 255}}).pack();
    // The data ends exactly with the record, so even one missing byte has to be noticed.
    for (size_t size = 0; size < whole.size(); ++size)
        EXPECT_ANY_THROW(CorrectionRecord::unpack(std::span(whole).first(size))) << size;
    std::mt19937 random(5);
    for (int i = 0; i < 20000; ++i) {
        std::vector<uint8_t> bytes = whole;
        for (int word = 0; word < 3; ++word) {
            // Two of three values are small, so that many get past the first checks and reach the
            // later ones. The twelve words are the whole header of one band.
            const uint32_t value = random() % 3 ? random() % 300 : random();
            std::memcpy(bytes.data() + random() % 12 * 4, &value, 4);
        }
        try {
            const CorrectionRecord record = CorrectionRecord::unpack(bytes);
            // Looks up a level to exercise the limits that levels clamps. An exception other than
            // Failure would make the test fail.
            if (record.kind == CorrectionRecord::levelMap && record.entries > 0) record.levels()(0, 77);
        } catch (const Failure&) {}
    }
}

}  // namespace vexa
