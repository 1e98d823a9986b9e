// Colours of pixel values, and the text formats that hold them.
//
// Packed colours are 0xAABBGGRR: red is in the lowest byte, then green, blue and opacity.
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

// Colours without an alpha channel have opacity 0. If this is so for all of them, they are made opaque.
std::vector<int32_t> withOpacity(std::vector<int32_t> colors);

struct ColorTable {
    static constexpr int32_t noValue = INT32_MIN;  // marks an entry without a pixel value
    std::vector<int32_t> colors;
    std::vector<int32_t> values;  // empty: 0, 1, 2, ...
    std::vector<std::string> labels;
};

// Reads "#FF8000", "#FF800080" with opacity, or a common colour name. Empty for any other text.
std::optional<int32_t> colorOf(std::string_view text);
std::string hexOf(int32_t color);  // with the opacity if it isn't 255

// Reads lines as "3 255 0 0" (value, red, green, blue). Comments after '#' and all other lines are ignored.
ColorTable colorsInText(std::string_view text, char lineEnd = '\n');
std::string textOf(const ColorTable& table);
ColorTable colorsInBytes(std::string_view bytes);  // three bytes for each of up to 256 values

// Reads [[value, red, green, blue], "red", "#00FF00"], or an object with lists "colors", "values" and "labels".
ColorTable colorsInList(const Json& list);

}  // namespace vexa
