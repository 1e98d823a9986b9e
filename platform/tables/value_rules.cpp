/*
 * Orders, calculates and matches table values as SQL does. orderOf ranks the kinds of values first
 * and compares within a kind, leaving an integer and a real number to orderOfMixed. resultOf
 * calculates in integers where it can and otherwise in the doubles that numberOf gives. The text
 * functions work on the bytes of UTF-8 and tell characters apart by their first bytes.
 */
#include "platform/tables/value_rules.h"

#include <algorithm>
#include <cmath>

namespace vexa {
namespace {

// Compares an integer with a real number without rounding either.
int orderOfMixed(int64_t whole, double real) {
    // Outside the range of int64_t the cast below would be undefined. The lower bound itself still
    // fits, but the upper one is one more than the largest int64_t, hence < here and >= there.
    if (std::isnan(real) || real < -9223372036854775808.0) return 1;
    if (real >= 9223372036854775808.0) return -1;
    const auto cut = static_cast<int64_t>(real);
    // 9007199254740993 against 9007199254740992.0 gives 1 here, although both are equal as
    // doubles. If the whole parts are equal, the fraction decides: 5 against 5.5 leaves 0.5 and
    // gives -1.
    if (whole != cut) return whole < cut ? -1 : 1;
    const double rest = real - static_cast<double>(cut);
    return rest > 0 ? -1 : rest < 0 ? 1 : 0;
}

}  // namespace

int orderOf(const Value& a, const Value& b) {
    const auto rank = [](const Value& v) { return isNumber(v) ? 0 : v.index() == 3 ? 1 : 2; };
    if (rank(a) != rank(b)) return rank(a) < rank(b) ? -1 : 1;
    const auto order = [](const auto& x, const auto& y) { return x < y ? -1 : y < x ? 1 : 0; };
    if (const auto* x = std::get_if<int64_t>(&a), *y = std::get_if<int64_t>(&b); x || y) {
        if (x && y) return order(*x, *y);
        return x ? orderOfMixed(*x, std::get<double>(b)) : -orderOfMixed(*y, std::get<double>(a));
    }
    if (isNumber(a)) return order(std::get<double>(a), std::get<double>(b));
    if (a.index() == 3) return order(std::get<std::string>(a), std::get<std::string>(b));
    return order(std::get<Blob>(a), std::get<Blob>(b));
}

Value resultOf(const Value& a, char sign, const Value& b) {
    const bool isWhole = a.index() == 1 && b.index() == 1;
    const double p = numberOf(a), q = numberOf(b);
    if (sign == '%') {
        // Remainders are taken of whole numbers, so 7.5 % 2 gives 1.0. Reals beyond the range
        // become the nearest int64_t.
        const auto cut = [](double real) {
            return real >= 0x1p63 ? INT64_MAX : real <= -0x1p63 ? INT64_MIN : static_cast<int64_t>(real);
        };
        const int64_t x = a.index() == 1 ? std::get<int64_t>(a) : cut(p),
                      y = b.index() == 1 ? std::get<int64_t>(b) : cut(q);
        if (y == 0) return {};
        // The smallest int64_t % -1 would overflow, though the remainder by -1 is 0 for any
        // number.
        const int64_t rest = y == -1 ? 0 : x % y;
        return isWhole ? Value(rest) : Value(static_cast<double>(rest));
    }
    if (sign == '/' && q == 0) return {};
    // 7 / 2 gives 3. If the result doesn't fit, as for the smallest int64_t / -1, the calculation
    // in doubles below takes over.
    if (isWhole) {
        const int64_t x = std::get<int64_t>(a), y = std::get<int64_t>(b);
        int64_t result = 0;
        const bool fits = sign == '+'   ? !__builtin_add_overflow(x, y, &result)
                          : sign == '-' ? !__builtin_sub_overflow(x, y, &result)
                          : sign == '*' ? !__builtin_mul_overflow(x, y, &result)
                                        : !(x == INT64_MIN && y == -1) && (result = x / y, true);
        if (fits) return result;
    }
    const double result = sign == '+' ? p + q : sign == '-' ? p - q : sign == '*' ? p * q : p / q;
    return std::isnan(result) ? Value() : result;  // infinity minus infinity is unknown
}

// Matches LIKE patterns. Backtracking to the last % only is enough, and takes no exponential time.
bool isLike(std::string_view text, std::string_view pattern, char escape) {
    const auto lowerLetter = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
    const auto next = [](std::string_view t, size_t i) {
        do ++i;
        while (i < t.size() && (t[i] & 0xC0) == 0x80);
        return i;
    };
    size_t t = 0, p = 0, backText = 0, backPattern = std::string_view::npos;
    while (t < text.size()) {
        // An escape character at the very end of the pattern has nothing to escape and counts as
        // an ordinary one.
        const bool isEscaped = p < pattern.size() && escape && pattern[p] == escape && p + 1 < pattern.size();
        if (p < pattern.size() && !isEscaped && pattern[p] == '%') {
            backPattern = ++p;
            backText = t;
        } else if (p < pattern.size() && !isEscaped && pattern[p] == '_') {
            t = next(text, t);
            ++p;
        } else if (p < pattern.size() && lowerLetter(pattern[p + isEscaped]) == lowerLetter(text[t])) {
            ++t;
            p += 1 + isEscaped;
        } else if (backPattern != std::string_view::npos) {
            // Lets the last % take one more character and tries again from there. With "abcbd" and
            // "a%bd", the b at index 1 is followed by c and fails, then the b at index 3 matches.
            p = backPattern;
            t = backText = next(text, backText);
        } else {
            return false;
        }
    }
    while (p < pattern.size() && pattern[p] == '%') ++p;
    return p == pattern.size();
}

size_t characters(std::string_view text) {
    return static_cast<size_t>(std::count_if(text.begin(), text.end(), [](char c) { return (c & 0xC0) != 0x80; }));
}

}  // namespace vexa
