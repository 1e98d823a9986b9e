// Text functions for the libraries' own use, beside those of <vexa/text.h>.
#pragma once

#include <vexa/text.h>

#include <compare>

namespace vexa {

// Compares keys, extensions and property names. Only for the letters A to Z case doesn't matter.
bool equalNoCase(std::string_view a, std::string_view b);
std::string lowerCase(std::string_view text);

// Natural order of numbered names: "img2" comes before "IMG10". Numbers are compared by value, letters without regard
// to case. Texts that differ at all are never equal.
std::strong_ordering naturalOrder(std::string_view a, std::string_view b);
struct NaturalLess {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return naturalOrder(a, b) < 0; }
};

}  // namespace vexa
