// What the libraries need of texts beside <vexa/text.h>.
#pragma once

#include <vexa/text.h>

#include <compare>

namespace vexa {

// For keys, extensions and property names: letters A to Z without regard to case, everything else exact.
bool equalNoCase(std::string_view a, std::string_view b);
std::string lowerCase(std::string_view text);

// The order that people expect of numbered names: "img2" before "IMG10". Numbers within the texts count by their value,
// letters without regard to case; only equal texts are equal.
std::strong_ordering naturalOrder(std::string_view a, std::string_view b);
struct NaturalLess {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return naturalOrder(a, b) < 0; }
};

}  // namespace vexa
