// Numbers as text, the same in every locale: the shortest text that reads back as the same number.
#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>

namespace vexa {

std::string numberText(double value);  // also "nan", "inf", "-inf"
std::string numberText(float value);
std::string numberText(std::integral auto value) { return std::to_string(value); }
double parseNumber(std::string_view text);  // the whole text, spaces around it aside; raises E_FAIL
int64_t parseInteger(std::string_view text);
bool readNumber(std::string_view text, double& value);  // false, and nothing changed, when it is none
bool readNumber(std::string_view text, float& value);   // by way of a double, not every float would come back as itself
bool readInteger(std::string_view text, int64_t& value);
bool readInteger(std::string_view text, uint64_t& value);

// For callers and files that keep row ids and counts in 32 bits; raises E_NOT_IN_32_BITS and names the number.
int32_t in32Bits(int64_t number, const char* what = "row id");

}  // namespace vexa
