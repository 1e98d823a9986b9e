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

}  // namespace vexa
