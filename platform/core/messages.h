// Every text that the system shows by number: messages, titles of progress, names of categories, headings of reports;
// and what the codes of the raster classes mean.
#pragma once

#include <vexa/types.h>

#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

namespace vexa {

const char* messageText(int32_t id);  // empty when there is none

// With values in its places: in their order for "%s" and "%d", by number for "%1" and "%2!ld!".
//     messageText(1063, {numberText(index), numberText(count)})
std::string messageText(int32_t id, std::initializer_list<std::string_view> values);
std::string filledText(std::string_view text, std::span<const std::string_view> values);  // the same with any text

const char* errorMessage(HRESULT code);  // empty for codes that aren't the raster classes' own

}  // namespace vexa
