// Converts numbers to text and back, independently of the locale. The text is the shortest that gives the same number
// when it is read.
#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>

namespace vexa {

std::string numberText(double value);  // also "nan", "inf", "-inf"
std::string numberText(float value);
std::string numberText(std::integral auto value) { return std::to_string(value); }
double parseNumber(std::string_view text);  // reads the whole text but for spaces around it; raises E_FAIL
int64_t parseInteger(std::string_view text);
bool readNumber(std::string_view text, double& value);  // false, with `value` unchanged, when the text is no number
// Floats are read directly: by way of a double some would be rounded twice.
bool readNumber(std::string_view text, float& value);
bool readInteger(std::string_view text, int64_t& value);
bool readInteger(std::string_view text, uint64_t& value);

// Converts a number for callers and files with 32-bit row ids and counts. Raises E_NOT_IN_32_BITS, with the number in
// its text.
int32_t in32Bits(int64_t number, const char* what = "row id");

}  // namespace vexa
