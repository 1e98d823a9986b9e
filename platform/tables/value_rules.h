// How values of tables are compared, matched and calculated with, as SQL has it.
#pragma once

#include "platform/tables/value.h"

#include <string_view>

namespace vexa {

// Numbers before texts before bytes; within them by size, without rounding. Negative, 0 or positive; of no empty value.
int orderOf(const Value& a, const Value& b);

// `sign` is one of + - * / %. Of whole numbers the result is whole as long as it fits; a division by nothing gives nothing.
Value calculated(const Value& a, char sign, const Value& b);

// % stands for any text, _ for one character; letters A to Z match in both cases. `escape` before one of these takes it as
// it is; 0: there is none.
bool isLike(std::string_view text, std::string_view pattern, char escape);

size_t characters(std::string_view text);  // of UTF-8

}  // namespace vexa
