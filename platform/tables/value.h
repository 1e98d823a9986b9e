// A value of a table's cell: nothing, a whole number, a real one, a text or bytes.
#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

namespace vexa {

using Blob = std::vector<uint8_t>;
using Value = std::variant<std::monostate, int64_t, double, std::string, Blob>;

inline bool isNull(const Value& value) { return value.index() == 0; }
inline bool isNumber(const Value& value) { return value.index() == 1 || value.index() == 2; }

// As SQL reads and shows values of another type: a text by the number that it begins with, reals with 15 digits and a
// point.
Value numericOf(const Value& value);  // a whole number or a real one; 0 for what is none
double numberOf(const Value& value);
std::string textOf(const Value& value);  // "" for nothing and for bytes

// Dates are kept as texts, "2024-02-29T12:30:00.000Z", which sort as the dates do. Elsewhere they are days since
// 1899-12-30.
std::string dateText(double days);
bool readDate(const std::string& text,
              double& days);  // also without a time, or with a blank before it; false when it is none

}  // namespace vexa
