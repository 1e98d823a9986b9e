/*
 * Turns values into text for display. shownText asks ChangeVariantTypeLocalized for a string; that
 * function writes dates itself, through shownDate, and passes other conversions to
 * VariantChangeType. GetPropertyString looks up a property and hands it to shownText.
 */
#include "platform/core/shown_text.h"

#include "platform/com/error.h"

#include <langinfo.h>

#include <chrono>
#include <cmath>
#include <ctime>

namespace vexa {
namespace {

std::string shownDate(double days) {
    // The negated form also catches NaN, which fails both comparisons.
    if (!(days > -657435 && days < 2958466)) return "<?>";
    const double whole = std::trunc(days);
    // The fraction counts forward from midnight even for negative days: -1.25 is 06:00 on
    // 1899-12-29. Rounding can give 86400 seconds, which the sum below carries into the next day.
    const auto time = std::chrono::seconds(std::llround(std::fabs(days - whole) * 86400));
    constexpr std::chrono::sys_days dayZero = std::chrono::year{1899} / 12 / 30;
    const std::time_t moment = (dayZero + std::chrono::days(static_cast<int>(whole)) + time).time_since_epoch().count();
    std::tm parts;
    gmtime_r(&moment, &parts);  // dates have no time zone

    const locale_t users = newlocale(LC_TIME_MASK, "", nullptr),
                   locale = users ? users : newlocale(LC_TIME_MASK, "C", nullptr);
    // The C locale's date format has a year of two digits, so the ISO format is used instead.
    const std::string dateFormat = nl_langinfo_l(D_FMT, locale);
    char text[200] = "";
    size_t length = strftime_l(text, sizeof text, dateFormat == "%m/%d/%y" ? "%Y-%m-%d" : "%x", &parts, locale);
    // Midnight is written as a date alone. The remainder is needed because a time rounded up to
    // 86400 is midnight, too.
    if (time.count() % 86400) length += strftime_l(text + length, sizeof text - length, " %X", &parts, locale);
    freelocale(locale);
    if (length == 0) fail(E_FAIL, "The date can't be written in the user's way.");
    return text;
}

}  // namespace

HRESULT ChangeVariantTypeLocalized(VARIANT* target, const VARIANT* source, uint16_t, VARTYPE type) {
    if (!target || !source) return E_INVALIDARG;
    if (type != VT_BSTR || source->vt != VT_DATE) return VariantChangeType(target, source, type);
    return guarded([&] {
        Variant text(shownDate(source->r8));
        // The text is complete before the target is cleared, as clearing may also clear the
        // source.
        check(VariantClear(target));
        *target = text.detach();
    });
}

std::string shownText(const Variant& value, std::string otherwise) {
    Variant text;
    const bool has =
        value.type() != VT_EMPTY && succeeded(ChangeVariantTypeLocalized(text.out(), &value.get(), 0, VT_BSTR));
    return has ? text.text() : otherwise;
}

std::string GetPropertyString(IPropertySet* properties, std::string_view name, std::string otherwise) {
    return shownText(property(properties, name), std::move(otherwise));
}

}  // namespace vexa
