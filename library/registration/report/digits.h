// Writes a number with a given number of decimal places, the same in every locale. Empty for NaN and infinity.
#pragma once

#include <array>
#include <charconv>
#include <cmath>
#include <string>

namespace vexa {

inline std::string digitsOf(double value, int digits, std::chars_format format) {
    if (!std::isfinite(value)) return {};
    std::array<char, 400> text;
    return {text.data(), std::to_chars(text.data(), text.data() + text.size(), value + 0.0, format, digits).ptr};
}
inline std::string fixedText(double value, int digits) { return digitsOf(value, digits, std::chars_format::fixed); }
inline std::string powerText(double value, int digits) {
    return digitsOf(value, digits, std::chars_format::scientific);
}

}  // namespace vexa
