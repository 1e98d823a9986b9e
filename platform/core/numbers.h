// Numbers as text, the same in every locale: the shortest text that reads back as the same number.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace vexa {

std::string numberText(double value);   // also "nan", "inf", "-inf"
std::string numberText(int64_t value);
double parseNumber(std::string_view text);    // the whole text, spaces around it aside; raises E_FAIL
int64_t parseInteger(std::string_view text);
bool readNumber(std::string_view text, double& value);  // false, and nothing changed, when it is none
bool readInteger(std::string_view text, int64_t& value);

}  // namespace vexa
