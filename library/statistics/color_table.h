// Colours of pixel values as plain data, and the texts and files that hold them.
//
// A packed colour has red in its lowest byte, then green, blue and opacity.
#pragma once

#include "platform/core/json.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

constexpr int32_t packedColor(int64_t red, int64_t green, int64_t blue, int64_t opacity = 255) {
    return static_cast<int32_t>((opacity & 255) << 24 | (blue & 255) << 16 | (green & 255) << 8 | (red & 255));
}
constexpr uint8_t channelOf(int32_t color, int channel) {
    return static_cast<uint8_t>(static_cast<uint32_t>(color) >> 8 * channel);
}

// Colours that were put in by channels know nothing of opacity: where none has any, all are opaque.
std::vector<int32_t> withOpacity(std::vector<int32_t> colors);

struct ColorTable {
    static constexpr int32_t noValue = INT32_MIN;  // of an entry that stands for no pixel
    std::vector<int32_t> colors;
    std::vector<int32_t> values;  // none: 0, 1, 2, ...
    std::vector<std::string> labels;
};

// "#FF8000", "#FF800080" with opacity, or one of the usual names; none for any other text.
std::optional<int32_t> colorOf(std::string_view text);
std::string hexOf(int32_t color);  // with opacity where it isn't full

// "3 255 0 0" for each value; other lines, and comments that begin with '#', are passed over.
ColorTable colorsInText(std::string_view text, char lineEnd = '\n');
std::string textOf(const ColorTable& table);
ColorTable colorsInBytes(std::string_view bytes);  // three for each of up to 256 values

// [[value, red, green, blue], "red", "#00FF00"], or an object with such "colors", "values" and "labels".
ColorTable colorsInList(const Json& list);

}  // namespace vexa
