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
double numberOf(const Value& value);      // 0 for what is none; a text by its number
std::string textOf(const Value& value);   // "" for nothing and for bytes

// Dates are kept as texts, "2024-02-29T12:30:00.000Z", which sort as the dates do. Elsewhere they are days since
// 1899-12-30.
std::string dateText(double days);
bool readDate(const std::string& text,
              double& days);  // also without a time, or with a blank before it; false when it is none

}  // namespace vexa
