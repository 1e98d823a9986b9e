/*
 * Converts between ISO 8601 text and dates as COM counts them, in days since 30 December 1899. In
 * such a number the fraction is the time of day and counts forward even when the day is negative,
 * so -1.25 is 06:00 on 29 December. Moment avoids this by keeping day and seconds apart;
 * `readDate` builds the number from it.
 */
#include "platform/core/date.h"

#include "platform/com/error.h"

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>

namespace vexa {
namespace {

constexpr std::chrono::sys_days dayZero = std::chrono::year{1899} / 12 / 30;
constexpr int64_t dayLength = 86400000;  // in milliseconds

}  // namespace

double dateNow() {
    return std::chrono::duration<double, std::chrono::days::period>(std::chrono::system_clock::now() - dayZero).count();
}

std::string dateText(double days) {
    // Written as a negation so that NaN, which fails each comparison, is refused too.
    if (!(days > -657435 && days < 2958466)) fail(E_INVALIDARG, "The date lies outside the years 100 to 9999.");
    const double whole = std::trunc(days);
    // Rounding can give a full day: 0.999999999999 becomes 86400000 ms. The division below then
    // moves the date on by one, and the remainder leaves 00:00.
    const int64_t time = std::llround(std::fabs(days - whole) * dayLength);
    const std::chrono::sys_days day =
        dayZero + std::chrono::days(static_cast<int>(whole) + static_cast<int>(time / dayLength));
    const std::chrono::year_month_day date(day);
    const int ms = static_cast<int>(time % dayLength);
    char text[40];
    std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02d.%03dZ", static_cast<int>(date.year()),
                  static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()), ms / 3600000, ms / 60000 % 60,
                  ms / 1000 % 60, ms % 1000);
    return text;
}

// Gives false for text it can't read to the end, and leaves `moment` untouched then.
bool readMoment(const std::string& text, Moment& moment) {
    int year, month, day, hour = 0, minute = 0, second = 0, used = 0, partLength = 0;
    if (std::sscanf(text.c_str(), "%4d-%2d-%2d%n", &year, &month, &day, &used) != 3) return false;
    const std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(static_cast<unsigned>(month)),
                                           std::chrono::day(static_cast<unsigned>(day))};
    if (!date.ok()) return false;
    const char* remainder = text.c_str() + used;
    double fraction = 0;
    if (*remainder == 'T' || *remainder == ' ') {
        if (std::sscanf(++remainder, "%2d:%2d%n", &hour, &minute, &partLength) != 2) return false;
        remainder += partLength;
        if (*remainder == ':') {
            if (std::sscanf(remainder, ":%2d%n", &second, &partLength) != 1) return false;
            remainder += partLength;
        }
        if (*remainder == '.')
            for (double digit = 0.1; *++remainder >= '0' && *remainder <= '9'; digit /= 10)
                fraction += digit * (*remainder - '0');
        if (hour < 0 || hour > 23 || minute < 0 || minute > 59 || second < 0 || second > 59) return false;
    }
    int zone = 0, zoneMinute = 0;  // times with a time zone are converted to universal time
    const char sign = *remainder;
    if (sign == 'Z') ++remainder;
    else if ((sign == '+' || sign == '-') &&
             std::sscanf(remainder + 1, "%2d:%2d%n", &zone, &zoneMinute, &partLength) == 2)
        remainder += 1 + partLength;
    if (*remainder) return false;
    const int offset = (zone * 60 + zoneMinute) * (sign == '-' ? -1 : 1);
    const int whole = hour * 3600 + minute * 60 + second - offset * 60;
    // Division rounds towards zero, so a time before midnight needs its own case.
    // "2024-01-01T01:00+02:00" gives 3600 - 7200 = -3600, thus day -1 and 82800 seconds, which is
    // 23:00 on the day before.
    const int days = whole < 0 ? -1 : whole / 86400;
    moment.day = static_cast<int32_t>((std::chrono::sys_days(date) - dayZero).count()) + days;
    moment.seconds = whole - days * 86400 + fraction;
    return true;
}

bool readDate(const std::string& text, double& days) {
    Moment moment;
    if (!readMoment(text, moment)) return false;
    const double time = moment.seconds / 86400;
    // Before day zero the time is subtracted: day -1 at 06:00 becomes -1 - 0.25 = -1.25, which
    // `dateText` reads back as the same moment.
    days = moment.day < 0 ? moment.day - time : moment.day + time;
    return true;
}

}  // namespace vexa
