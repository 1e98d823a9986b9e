/*
 * Converts colors packed into 32 bits from and to names, hexadecimal text, lines of numbers, raw
 * bytes and JSON lists. The readers fill a ColorTable, whose values and colors belong together by
 * position; without values, the writer takes the position itself as the value. Lines of text are
 * read leniently, with unusable ones skipped and unreadable numbers taken as 0, while a bad color
 * in JSON throws. Opacity survives in hexadecimal text but not in the lines of numbers, which have
 * three channels.
 */
#include "statistics/color_table.h"

#include "platform/com/error.h"
#include "platform/com/text.h"
#include "platform/core/path.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <charconv>

namespace vexa {
namespace {

// Names may share a color, as aqua and cyan do. Here green is the full 255 and equals lime, unlike
// in CSS, where green is darker.
constexpr struct {
    std::string_view name;
    int32_t color;
} namedColors[] = {
    {"red", packedColor(255, 0, 0)},        {"green", packedColor(0, 255, 0)},     {"blue", packedColor(0, 0, 255)},
    {"white", packedColor(255, 255, 255)},  {"black", packedColor(0, 0, 0)},       {"yellow", packedColor(255, 255, 0)},
    {"silver", packedColor(192, 192, 192)}, {"gray", packedColor(128, 128, 128)},  {"maroon", packedColor(128, 0, 0)},
    {"olive", packedColor(128, 128, 0)},    {"lime", packedColor(0, 255, 0)},      {"aqua", packedColor(0, 255, 255)},
    {"cyan", packedColor(0, 255, 255)},     {"teal", packedColor(0, 128, 128)},    {"navy", packedColor(0, 0, 128)},
    {"fuchsia", packedColor(255, 0, 255)},  {"magenta", packedColor(255, 0, 255)}, {"purple", packedColor(128, 0, 128)},
};

// Reads digits up to the first other character; 0 without digits or if the number is too large.
template<class T> T leadingNumber(std::string_view text, int base = 10) {
    // from_chars accepts a minus but no plus. When it fails it leaves value untouched, so the 0
    // set here is the result.
    if (text.starts_with('+')) text.remove_prefix(1);
    T value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value, base);
    return value;
}

int32_t numberIn(const Json& value) {
    if (!value.is_number()) fail(E_INVALIDARG, "Invalid color value: " + value.dump());
    const double number = value.get<double>();
    // The range is tested before the cast, which would be undefined outside it. Fractions are cut,
    // so 2.9 gives 2, and 4294967295 gives noValue.
    return number >= INT32_MIN && number <= INT32_MAX ? static_cast<int32_t>(number) : ColorTable::noValue;
}

}  // namespace

std::vector<int32_t> withOpacity(std::vector<int32_t> colors) {
    // If no color has any opacity, the channel is taken as unused and all are made opaque. A
    // single color with opacity leaves the list as it is, so its fully transparent entries stay
    // transparent.
    if (std::ranges::all_of(colors, [](int32_t color) { return channelOf(color, 3) == 0; }))
        for (int32_t& color : colors) color |= packedColor(0, 0, 0);
    return colors;
}

std::optional<int32_t> colorOf(std::string_view text) {
    if (text.starts_with('#')) {
        // Seven characters are the # and three pairs of digits. Shorter forms such as #F00 aren't
        // accepted.
        if (text.size() < 7) return std::nullopt;
        const auto part = [&](size_t at) { return leadingNumber<uint32_t>(text.substr(at, 2), 16); };
        // "#FF800040" gives 255, 128, 0 with an opacity of 64, and "#FF8000" is opaque. A pair
        // without hexadecimal digits counts as 0.
        return packedColor(part(1), part(3), part(5), text.size() > 7 ? part(7) : 255);
    }
    const auto found = std::ranges::find_if(namedColors, [&](const auto& one) { return equalNoCase(one.name, text); });
    return found == std::end(namedColors) ? std::nullopt : std::optional(found->color);
}

std::string hexOf(int32_t color) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string text = "#";
    // The fourth channel is written only if the color isn't opaque, so colorOf gets the same color
    // back in both cases.
    for (int channel = 0; channel < (channelOf(color, 3) == 255 ? 3 : 4); ++channel) {
        const uint8_t byte = channelOf(color, channel);
        // The high half of the byte comes first: 192 is 12 * 16 + 0 and gives C0.
        text += {digits[byte >> 4], digits[byte & 15]};
    }
    return text;
}

ColorTable colorsInText(std::string_view text, char lineEnd) {
    ColorTable table;
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);  // text editors write a byte order mark
    for (const std::string& line : splitList(text, {&lineEnd, 1})) {
        // With \r among the separators, lines ending in \r\n don't leave it on the last number.
        const std::vector<std::string> fields = splitList(line, " \t\r\n");
        // Comments and lines with fewer than four fields are passed over without an error. Fields
        // after the fourth are ignored.
        if (fields.size() < 4 || fields[0].starts_with('#')) continue;
        table.values.push_back(leadingNumber<int32_t>(fields[0]));
        table.colors.push_back(packedColor(leadingNumber<int32_t>(fields[1]), leadingNumber<int32_t>(fields[2]),
                                           leadingNumber<int32_t>(fields[3])));
    }
    return table;
}

std::string textOf(const ColorTable& table) {
    std::string text;
    for (size_t i = 0; i < table.colors.size(); ++i) {
        // Three colors with the values 5 and 9 give two lines, as the third color has no value and
        // is left out. Without any values they would be numbered 0, 1 and 2.
        const int32_t value = table.values.empty()      ? static_cast<int32_t>(i)
                              : i < table.values.size() ? table.values[i]
                                                        : ColorTable::noValue;
        if (value == ColorTable::noValue) continue;
        text += std::to_string(value);
        for (int channel = 0; channel < 3; ++channel) text += " " + std::to_string(channelOf(table.colors[i], channel));
        text += "\n";
    }
    return text;
}

ColorTable colorsInBytes(std::string_view bytes) {
    ColorTable table;
    const auto* const all = reinterpret_cast<const uint8_t*>(bytes.data());
    // Takes whole triples only, 256 at most: 10 bytes give three colors, and the last byte is
    // ignored.
    for (size_t i = 0; i < 256 && 3 * i + 3 <= bytes.size(); ++i) {
        table.values.push_back(static_cast<int32_t>(i));
        table.colors.push_back(packedColor(all[3 * i], all[3 * i + 1], all[3 * i + 2]));
    }
    return table;
}

ColorTable colorsInList(const Json& list) {
    // The list is either a plain array of colors or an object that has them under "colors", with
    // optional "values" and "labels".
    const Json &colors = list.is_array() ? list : listIn(list, "colors"), &values = listIn(list, "values");
    if (colors.empty()) fail(E_INVALIDARG, "There are no colors.");
    ColorTable table;
    for (size_t i = 0; i < colors.size(); ++i) {
        const Json& entry = colors[i];
        if (entry.is_string()) {
            const auto text = entry.get<std::string>();
            const std::optional<int32_t> color = colorOf(text);
            if (!color) fail(E_INVALIDARG, "Invalid color name: " + text);
            table.colors.push_back(*color);
            // Without values the table's list stays empty, and textOf then numbers the colors from
            // 0.
            if (values.empty()) continue;
            if (i >= values.size()) break;
            table.values.push_back(numberIn(values[i]));
        } else {
            // An entry that isn't text brings its own value in front of the three channels: [5,
            // 255, 0, 0] makes value 5 red. The "values" list isn't used for it.
            if (!entry.is_array() || entry.size() < 4) fail(E_INVALIDARG, "Invalid color value: " + entry.dump());
            table.values.push_back(numberIn(entry[0]));
            table.colors.push_back(packedColor(numberIn(entry[1]), numberIn(entry[2]), numberIn(entry[3])));
        }
    }
    // A label that isn't text becomes an empty one instead of being dropped, so the labels after
    // it keep their positions.
    for (const Json& label : listIn(list, "labels"))
        table.labels.push_back(label.is_string() ? label.get<std::string>() : "");
    return table;
}

}  // namespace vexa
