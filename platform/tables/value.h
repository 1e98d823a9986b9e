// A value of a table's cell: nothing, a whole number, a real one, a text or bytes. Dates are texts (date.h).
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

// As SQL reads and shows values of another type: a text by the number that it begins with, reals with 15 digits and a
// point.
Value numericOf(const Value& value);  // a whole number or a real one; 0 for what is none
double numberOf(const Value& value);
std::string textOf(const Value& value);  // "" for nothing and for bytes

}  // namespace vexa
