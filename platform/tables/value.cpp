#include "platform/tables/value.h"

#include "platform/com/error.h"
#include "platform/com/numbers.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdio>

namespace vexa {

Value numericOf(const Value& value) {
    if (isNumber(value)) return value;
    const auto* text = std::get_if<std::string>(&value);
    if (!text) return int64_t{0};
    const char *begin = text->data(), *end = begin + text->size();
    while (begin < end && std::isspace(static_cast<unsigned char>(*begin))) ++begin;
    if (begin + 1 < end && *begin == '+' && begin[1] != '-') ++begin;
    const char* digits = begin + (begin < end && *begin == '-');
    if (digits == end || !(std::isdigit(static_cast<unsigned char>(*digits)) || *digits == '.')) return int64_t{0};
    int64_t whole = 0;
    double real = 0;
    const auto asWhole = std::from_chars(begin, end, whole);
    const auto asReal = std::from_chars(begin, end, real);
    if (asReal.ec == std::errc::invalid_argument) return int64_t{0};
    if (asWhole.ec == std::errc() && asWhole.ptr == asReal.ptr) return whole;
    return real;
}

double numberOf(const Value& value) {
    const Value number = numericOf(value);
    const auto* whole = std::get_if<int64_t>(&number);
    return whole ? static_cast<double>(*whole) : std::get<double>(number);
}

std::string textOf(const Value& value) {
    if (const auto* whole = std::get_if<int64_t>(&value)) return numberText(*whole);
    if (const auto* real = std::get_if<double>(&value)) {
        char digits[40];
        std::string shown(digits, std::to_chars(digits, std::end(digits), *real, std::chars_format::general, 15).ptr);
        if (std::isfinite(*real) && shown.find('.') == std::string::npos)
            shown.insert(std::min(shown.find('e'), shown.size()), ".0");
        return shown;
    }
    const auto* text = std::get_if<std::string>(&value);
    return text ? *text : std::string();
}

namespace {
constexpr std::chrono::sys_days dayZero = std::chrono::year{1899} / 12 / 30;
constexpr int64_t dayLength = 86400000;  // in milliseconds
}  // namespace

std::string dateText(double days) {
    if (!(days > -657435 && days < 2958466)) fail(E_INVALIDARG, "The date lies outside the years 100 to 9999.");
    // Before day 0 the time still counts forward: -1.25 is six in the morning of the day before.
    const double whole = std::trunc(days);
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

bool readDate(const std::string& text, double& days) {
    int year, month, day, hour = 0, minute = 0, second = 0, used = 0, more = 0;
    if (std::sscanf(text.c_str(), "%4d-%2d-%2d%n", &year, &month, &day, &used) != 3) return false;
    const std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(static_cast<unsigned>(month)),
                                           std::chrono::day(static_cast<unsigned>(day))};
    if (!date.ok()) return false;
    const char* rest = text.c_str() + used;
    double fraction = 0;
    if (*rest == 'T' || *rest == ' ') {
        if (std::sscanf(++rest, "%2d:%2d%n", &hour, &minute, &more) != 2) return false;
        rest += more;
        if (*rest == ':') {
            if (std::sscanf(rest, ":%2d%n", &second, &more) != 1) return false;
            rest += more;
        }
        if (*rest == '.')
            for (double digit = 0.1; *++rest >= '0' && *rest <= '9'; digit /= 10) fraction += digit * (*rest - '0');
        if (hour < 0 || hour > 23 || minute < 0 || minute > 59 || second < 0 || second > 59) return false;
    }
    int zone = 0, zoneMinute = 0;  // what is said in another zone's time becomes universal time
    const char sign = *rest;
    if (sign == 'Z') ++rest;
    else if ((sign == '+' || sign == '-') && std::sscanf(rest + 1, "%2d:%2d%n", &zone, &zoneMinute, &more) == 2)
        rest += 1 + more;
    if (*rest) return false;
    const int offset = (zone * 60 + zoneMinute) * (sign == '-' ? -1 : 1);
    const double time = (hour * 3600 + minute * 60 + second + fraction - offset * 60) / 86400.0;
    const double total = static_cast<double>((std::chrono::sys_days(date) - dayZero).count()) + time;
    const double whole = std::floor(total);
    days = whole < 0 ? whole - (total - whole) : total;
    return true;
}

}  // namespace vexa
