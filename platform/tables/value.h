// The value of a table cell: null, an integer, a real number, a text or bytes. Dates are texts (date.h).
#pragma once

#include "platform/core/date.h"

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

namespace vexa {

using Blob = std::vector<uint8_t>;
using Value = std::variant<std::monostate, int64_t, double, std::string, Blob>;

inline bool isNull(const Value& value) { return value.index() == 0; }
inline bool isNumber(const Value& value) { return value.index() == 1 || value.index() == 2; }

// Conversions by the rules of SQL: a text is converted by the number that it begins with, and reals are written with 15
// digits and a point.
Value numericOf(const Value& value);  // an integer or a real number; 0 for texts without one
double numberOf(const Value& value);
std::string textOf(const Value& value);  // empty for null and for bytes

}  // namespace vexa
