/*
 * Checks date texts through properties that hold in different locales, such as the year they
 * contain, and the fallback text for values and properties without one. The dates are converted in
 * place, with one VARIANT as source and target.
 */
#include "platform/core/shown_text.h"

#include <gtest/gtest.h>

namespace vexa {
namespace {

TEST(ShownText, WritesDatesForReaders) {
    const auto shown = [](double days) {
        VARIANT date;
        date.vt = VT_DATE;
        date.r8 = days;
        EXPECT_EQ(ChangeVariantTypeLocalized(&date, &date, 0, VT_BSTR), S_OK);
        const std::string text = bstrToUtf8(date.text);
        EXPECT_EQ(VariantClear(&date), S_OK);
        return text;
    };
    const std::string day = shown(45351);  // 2024-02-29
    EXPECT_NE(day.find("2024"), std::string::npos) << day;
    // One second after midnight adds a space and a time to the same date.
    EXPECT_EQ(shown(45351 + 1 / 86400.0).substr(0, day.size() + 1), day + " ");
    // 1e-7 days are 8.64 ms, so the time rounds to 86400 seconds and moves to the next day,
    // without a time.
    EXPECT_EQ(shown(45352 - 1e-7), shown(45352)) << "half a second more is the next day";
    EXPECT_NE(shown(-200000).find("1352"), std::string::npos);
    // Both limits are themselves outside the range.
    EXPECT_EQ(shown(-657435), "<?>");
    EXPECT_EQ(shown(2958466), "<?>");
    EXPECT_EQ(ChangeVariantTypeLocalized(nullptr, nullptr, 0, VT_BSTR), E_INVALIDARG);
}

TEST(ShownText, ReadsProperties) {
    const Ref<IPropertySet> set = newPropertySet();
    setProperty(set.get(), "count", Variant(5));
    setProperty(set.get(), "nothing", Variant());
    EXPECT_EQ(GetPropertyString(set.get(), "count", "none"), "5");
    EXPECT_EQ(GetPropertyString(set.get(), "nothing", "none"), "none");
    EXPECT_EQ(GetPropertyString(set.get(), "missing", "none"), "none");
    EXPECT_EQ(GetPropertyString(nullptr, "count", "none"), "none");
    EXPECT_EQ(shownText(Variant(Ref<IUnknown>(set)), "none"), "none");
}

}  // namespace
}  // namespace vexa
