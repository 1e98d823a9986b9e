// Comparison, pattern matching and arithmetic of table values by the rules of SQL.
#pragma once

#include "platform/tables/value.h"

#include <string_view>

namespace vexa {

// Compares in SQL's order: numbers, then texts, then bytes. Numbers are compared without rounding. Negative, 0 or
// positive. Neither value may be null.
int orderOf(const Value& a, const Value& b);

// `sign` is one of + - * / %. Integers give an integer unless it would overflow; a division by zero gives null.
Value resultOf(const Value& a, char sign, const Value& b);

// The LIKE operator: % matches any text, _ a single character; the letters A to Z match in both cases. `escape` is the
// character that makes the next % or _ an ordinary one, or 0 for none.
bool isLike(std::string_view text, std::string_view pattern, char escape);

size_t characters(std::string_view text);  // number of characters in UTF-8 text

}  // namespace vexa
