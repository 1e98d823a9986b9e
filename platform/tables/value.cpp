/*
 * Converts cell values to numbers and to text. numericOf finds the number and whether it is whole,
 * numberOf builds on it to give a double, and textOf writes reals so that they can't be taken for
 * integers.
 */
#include "platform/tables/value.h"

#include "platform/com/numbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>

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
    // For an integer both parsers must stop at the same place: "12abc" gives 12, but in "1.5" and
    // "1e3" the real number reaches further. A text of 20 nines is too large for int64_t and
    // becomes a real number, too.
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
        // 5 becomes 5.0 and 1e+20 becomes 1.0e+20, while infinity gets no point.
        if (std::isfinite(*real) && shown.find('.') == std::string::npos)
            shown.insert(std::min(shown.find('e'), shown.size()), ".0");
        return shown;
    }
    const auto* text = std::get_if<std::string>(&value);
    return text ? *text : std::string();
}

}  // namespace vexa
