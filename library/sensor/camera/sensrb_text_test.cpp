/*
 * Fills records of dots through updateSensrb and compares the fields character by character. The
 * first test also limits the number of changed characters, to notice writes outside the fields.
 * The second cuts a record at every length and expects an exception and an unchanged text.
 */
#include "sensor/camera/sensrb_text.h"

#include "platform/com/error.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

// A record with all groups or with only the last one. Fields that the code shouldn't touch are full of dots.
std::u16string record(bool whole, std::u16string_view unit = u"DEG") {
    std::u16string groups;
    for (const size_t width : {204, 78, 122, 88 + 2 * 12})
        groups += whole ? u"Y" + std::u16string(width - 1, u'.') : std::u16string(u"N");
    if (whole) {
        groups.replace(137, 3, unit);
        // Announces two parameters, in agreement with the 2 * 12 characters added to this group's
        // width.
        groups[204 + 78 + 122 + 87] = u'2';
    }
    // These are 157 characters, of which updateSensrb writes none beyond the first 146.
    groups += std::u16string(86, u'.') + u"Y" + std::u16string(70, u'.');
    std::u16string text = u"SENSRB00000" + groups;
    // Writes the length from its last digit backwards over the zeros: 673 characters give 00673.
    for (size_t count = groups.size(), place = 10; count > 0; count /= 10, --place)
        text[place] = static_cast<char16_t>(u'0' + count % 10);
    return text;
}
std::string part(const std::u16string& text, size_t place, size_t width) {
    const std::u16string_view found = std::u16string_view(text).substr(place, width);
    return {found.begin(), found.end()};
}
const SensrbFacts facts{1080, 1920, 60, 100, {4000123.5, -612345.25, -4.5e6}, {1, 2, -90}, {-0.5, 10, 179}};

TEST(SensrbText, TakesTheCamerasFacts) {
    std::u16string text = record(true);
    const std::u16string before = text;
    ASSERT_TRUE(updateSensrb(text, facts));
    EXPECT_EQ(part(text, 11 + 126, 14), "WGS84CHAESIDEG");
    const size_t array = 11 + 204, formation = array + 78 + 122, last = formation + 88 + 24;
    EXPECT_EQ(part(text, array + 21, 16), "0000108000001920");
    EXPECT_EQ(part(text, array + 61, 16), "60.00000100.0000");
    EXPECT_EQ(part(text, formation + 19, 32), "00001080000019200000108000001920");
    EXPECT_EQ(part(text, last + 28, 34), "4000123.500-612345.2500-4500000.00");
    EXPECT_EQ(part(text, last + 86, 32), "Y1179.00000010.000000-0.5000000Y");
    EXPECT_EQ(part(text, last + 118, 28), "270.000002.00000001.00000000");
    size_t changed = 0;
    for (size_t i = 0; i < text.size(); ++i) changed += text[i] != before[i];
    EXPECT_EQ(text.size(), before.size());
    // The written fields have 184 characters in all, so more differences mean that something else
    // was overwritten.
    EXPECT_LT(changed, 11 + 32 + 48 + 34 + 60);

    std::u16string radians = record(true, u"RAD"), last5 = record(false);
    ASSERT_TRUE(updateSensrb(radians, facts));
    // 270 degrees times pi / 180, with the seven decimals that fit.
    EXPECT_EQ(part(radians, last + 118, 9), "4.7123890");
    EXPECT_FALSE(updateSensrb(last5, facts)) << "its reference isn't told";
    // Four missing groups take up four characters, so the last one begins at 11 + 4. Its angles
    // are written, in degrees, although the result is false.
    EXPECT_EQ(part(last5, 15 + 118, 9), "270.00000");
}

TEST(SensrbText, LeavesBrokenRecordsAlone) {
    const std::u16string whole = record(true);
    const auto refused = [](std::u16string text, const SensrbFacts& facts) {
        const std::u16string before = text;
        EXPECT_THROW(updateSensrb(text, facts), Failure);
        EXPECT_EQ(text, before);
    };
    for (size_t length = 0; length < whole.size(); ++length) {
        std::u16string cut = whole.substr(0, length);
        refused(cut, facts);
        // Losing up to 11 characters at the end cuts no field, so such a record would be accepted
        // once its length field agrees.
        if (length < 12 || length >= whole.size() - 11) continue;
        cut.replace(6, 5, u"00000");  // a cut record whose length field agrees with it
        for (size_t count = length - 11, place = 10; count > 0; count /= 10, --place)
            cut[place] = static_cast<char16_t>(u'0' + count % 10);
        refused(cut, facts);
    }
    SensrbFacts nowhere = facts;
    nowhere.position[1] = NAN;
    refused(whole, nowhere);
}

}  // namespace
}  // namespace vexa
