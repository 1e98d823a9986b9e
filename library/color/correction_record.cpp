/*
 * Turns colour corrections into bytes and back. The packed form holds whole numbers in the
 * machine's byte order, then the limits of the bands, a text with settings and the data; when it
 * is read, counts are checked against the length before the parts they announce are used. Records
 * are filled from a level map or from settings with value ranges, and can be turned back into
 * levels, doubles or a range. Limits pass through a linear function whose scale and shifts travel
 * in the text, so the limits of a record mean nothing without its settings.
 */
#include "color/correction_record.h"

#include "platform/com/numbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

namespace vexa {
namespace {

constexpr size_t headerWords = 10, leastBytes = 64;
// The text has no stored length: unpack recognises it by the name of its first setting and then
// looks for the end mark, so PreStretch has to be written first.
constexpr std::string_view textBegin = "{PreStretch=", textEnd = "};";

// Six decimals, independent of the locale.
std::string decimal(double value) {
    // The largest double has 309 digits before the point, so 400 characters also hold a sign, the
    // point and six decimals.
    char text[400];
    const auto [end, error] = std::to_chars(text, text + sizeof text, value, std::chars_format::fixed, 6);
    if (error != std::errc()) fail(E_INVALIDARG, "A setting is too large to be stored.");
    return {text, end};
}

std::string textOf(const CorrectionRecord& record) {
    const CorrectionSettings& s = record.settings;
    std::string text = std::string(textBegin) + std::to_string(s.preStretch);
    // A map of levels gets a shorter text, so its gamma, method, surface and linear function are
    // back at their defaults after unpack.
    if (record.kind == CorrectionRecord::levelMap)
        return text + ", Scale256=" + decimal(static_cast<float>(record.levelScale)) +
               ", Shift256=" + decimal(static_cast<float>(record.levelShift)) + "};";
    text += ", PreStretchGamma=" + decimal(s.gamma) + ", BalanceMethod=" + std::to_string(s.balanceMethod) +
            ", SurfaceType=" + std::to_string(s.surfaceType);
    // The spelling flooatMin belongs to the stored format: readText searches for the same letters.
    if (record.version >= 5)
        text += ", floatScale=" + decimal(s.scale) + ", flooatMin=" + decimal(s.lowShift) +
                ", floatMax=" + decimal(s.highShift);
    if (s.isMatched) text += ", Matched=1";  // at the end, as other readers expect the settings before it in this order
    return text + "};";
}

void readText(std::string_view text, CorrectionRecord& record) {
    // Sets a value if its name is followed by a finite number below 1e9 in size; otherwise the
    // default stays. The bound keeps the cast to a 32-bit integer defined. The equals sign is part
    // of the search, so PreStretch doesn't find PreStretchGamma.
    const auto number = [&](std::string_view name, auto& value) {
        const size_t at = text.find(std::string(name) + "=");
        if (at == std::string_view::npos) return;
        std::string_view from = text.substr(at + name.size() + 1);
        from = from.substr(0, from.find_first_of(",}"));
        double read = 0;
        if (readNumber(from, read) && std::isfinite(read) && std::abs(read) < 1e9)
            value = static_cast<std::remove_cvref_t<decltype(value)>>(read);
    };
    CorrectionSettings& s = record.settings;
    number("PreStretch", s.preStretch);
    number("PreStretchGamma", s.gamma);
    number("BalanceMethod", s.balanceMethod);
    number("SurfaceType", s.surfaceType);
    number("Matched", s.isMatched);
    if (s.preStretch < 0 || s.preStretch > 3) s.preStretch = 3;
    // Records of older versions keep scales of 1 and shifts of 0, whatever their text says.
    if (record.version < 5) return;
    number("floatScale", s.scale);
    number("flooatMin", s.lowShift);
    number("floatMax", s.highShift);
    number("Scale256", record.levelScale);
    number("Shift256", record.levelShift);
    // The method range divides by this scale, and six decimals turn a scale below 0.0000005 into
    // 0.
    if (s.scale == 0) s.scale = 1;
    if (record.levelScale == 0) record.levelScale = 1;
}

// Size of one entry of a band, which depends on the kind.
size_t entryBytes(const CorrectionRecord& record) {
    switch (record.kind) {
        case CorrectionRecord::targetValues: return 4;
        case CorrectionRecord::levelMap:
            if (record.type != PT_U8 && record.type != PT_U16)
                fail(E_INVALIDARG, "A stored map of levels has entries of another type than 8 or 16 bits.");
            return record.type == PT_U8 ? 1 : 2;
        // From version 5 on, each term has two doubles, for mean and deviation. Before that one
        // double is counted here, and unpack adds the common deviations.
        case CorrectionRecord::polynomials: return record.version >= 5 ? 16 : 8;
        case CorrectionRecord::models: return 8;
        default: return 0;
    }
}

// Casting a double beyond the limits of int32_t is undefined, so it is clamped first. Both limits
// are exact as doubles.
int32_t clampedToInt(double value) { return static_cast<int32_t>(std::clamp(value, -2147483648.0, 2147483647.0)); }

// The record stores values as whole numbers, so a narrow range of floating-point values, such as 0 to 1, is scaled up
// first.
void spread(CorrectionSettings& settings, rstPixelType pixels, const ValueRange& all,
            std::span<const ValueRange> bands) {
    settings.scale = 1;
    settings.lowShift = settings.highShift = 0;
    if (isInteger(pixels)) return;
    double minimum = all.minimum, maximum = all.maximum;
    for (const ValueRange& band : bands) {
        minimum = std::max(minimum, band.minimum);
        maximum = std::min(maximum, band.maximum);
    }
    // A range of 0.2 to 1.5 touches the whole numbers 0 to 2 and stays unscaled; 0.2 to 0.9
    // touches just 0 to 1 and is scaled. The second condition keeps the division below from having
    // a zero or negative divisor.
    if (std::ceil(maximum) - std::floor(minimum) >= 2 || !(maximum > minimum)) return;
    // For 0.2 to 0.9 the scale is 123 / 0.7 = 175.714, and the shifts are -174.714 * 0.2 - 1 =
    // -35.943 and -174.714 * 0.9 + 1 = -156.243. The limits become -0.8 and 1.9, stored as -1 and
    // 2.
    settings.scale = static_cast<float>(123.0 / (maximum - minimum));
    const float rest = 1.0F - settings.scale;
    settings.lowShift = static_cast<float>(rest * minimum - 1);
    settings.highShift = static_cast<float>(rest * maximum + 1);
}

void takeRanges(CorrectionRecord& record, const CorrectionSettings& by, std::span<const ValueRange> bands) {
    for (const ValueRange& band : bands) {
        // Low limits are rounded down and high ones up, so that rounding widens the stored range
        // and doesn't cut off values.
        record.lows.push_back(clampedToInt(std::floor(by.scale * band.minimum + by.lowShift)));
        record.highs.push_back(clampedToInt(std::ceil(by.scale * band.maximum + by.highShift)));
    }
}

}  // namespace

std::vector<double> CorrectionRecord::numbers() const {
    std::vector<double> all(data.size() / sizeof(double));
    if (!all.empty()) std::memcpy(all.data(), data.data(), all.size() * sizeof(double));
    return all;
}

std::vector<uint8_t> CorrectionRecord::pack() const {
    if (lows.empty() || highs.size() != lows.size()) fail(E_INVALIDARG, "A stored correction needs bands.");
    // The order must match the indices in unpack. The first word is the length of the header in
    // words, for three bands 10 + 2 * 3 = 16.
    std::vector<int32_t> words{static_cast<int32_t>(headerWords) + 2 * bands(),
                               version,
                               kind,
                               type,
                               order,
                               bands(),
                               entries,
                               groups,
                               lowestLevel,
                               highestLevel};
    words.insert(words.end(), lows.begin(), lows.end());
    words.insert(words.end(), highs.begin(), highs.end());
    const std::string text = textOf(*this);
    std::vector<uint8_t> bytes(words.size() * sizeof(int32_t));
    std::memcpy(bytes.data(), words.data(), bytes.size());
    bytes.insert(bytes.end(), text.begin(), text.end());
    bytes.insert(bytes.end(), data.begin(), data.end());
    return bytes;
}

CorrectionRecord CorrectionRecord::unpack(std::span<const uint8_t> bytes) {
    const auto refuseDamaged = [] { fail(E_INVALIDARG, "A stored colour correction is damaged."); };
    if (bytes.size() < leastBytes) refuseDamaged();
    const auto word = [&](size_t index) {
        int32_t value = 0;
        std::memcpy(&value, bytes.data() + index * sizeof value, sizeof value);
        return value;
    };
    const int32_t bands = word(5);
    // A negative count is taken as 0 here, so that it can't wrap to a huge size; the next check
    // refuses it.
    const size_t header = headerWords + 2 * static_cast<size_t>(std::max(bands, 0));
    if (bands < 1 || word(0) < 0 || static_cast<size_t>(word(0)) != header || header * 4 > bytes.size() ||
        word(2) < 0 || word(2) > models || word(6) < 0)
        refuseDamaged();
    CorrectionRecord record{.version = word(1),
                            .kind = static_cast<Kind>(word(2)),
                            .type = static_cast<rstPixelType>(word(3)),
                            .order = word(4),
                            .entries = word(6),
                            .groups = word(7),
                            .lowestLevel = word(8),
                            .highestLevel = word(9)};
    for (size_t band = 0; band < static_cast<size_t>(bands); ++band) {
        record.lows.push_back(word(headerWords + band));
        record.highs.push_back(word(headerWords + static_cast<size_t>(bands) + band));
    }
    std::string_view rest(reinterpret_cast<const char*>(bytes.data()) + header * 4, bytes.size() - header * 4);
    // Without a text the settings keep their defaults and the data begins right after the limits.
    if (rest.starts_with(textBegin)) {
        const size_t end = rest.find(textEnd);
        if (end == std::string_view::npos) refuseDamaged();
        readText(rest.substr(0, end + textEnd.size()), record);
        rest.remove_prefix(end + textEnd.size());
    }
    // Three bands of six terms need 3 * 6 * 16 = 288 bytes in version 5, but 3 * 6 * 8 + 6 * 8 =
    // 192 in version 4.
    const size_t each = entryBytes(record), perBand = static_cast<size_t>(record.entries) * each;
    size_t size = perBand * static_cast<size_t>(bands);
    // Up to version 4 one set of deviations serves all bands.
    if (record.kind == polynomials && record.version < 5) size += perBand;
    // Surplus bytes are ignored. The loop in levels relies on data that holds whole entries.
    if (size > rest.size()) refuseDamaged();
    record.data.assign(rest.begin(), rest.begin() + static_cast<ptrdiff_t>(size));
    return record;
}

CorrectionRecord CorrectionRecord::of(const LevelMap& map, int32_t preStretch, std::span<const ValueRange> bands) {
    CorrectionRecord record{.kind = levelMap,
                            .type = map.entries > 256 ? PT_U16 : PT_U8,
                            .entries = map.entries,
                            .lowestLevel = map.firstEntry,
                            .highestLevel = map.lastEntry,
                            .levelScale = map.scale,
                            .levelShift = map.shift};
    record.settings.preStretch = preStretch;
    // The text of a level map has no place for a linear function, so the limits are stored
    // unscaled: 1.5 to 250.5 becomes 1 to 251.
    CorrectionSettings by;
    takeRanges(record, by, bands);
    for (const uint16_t entry : map.table) {
        // The low byte comes first, as levels expects when it puts the two together.
        record.data.push_back(static_cast<uint8_t>(entry));
        if (record.type == PT_U16) record.data.push_back(static_cast<uint8_t>(entry >> 8));
    }
    return record;
}

LevelMap CorrectionRecord::levels() const {
    // With no entries, the upper limit of the clamps below would be -1 and lie under the lower
    // one, which std::clamp doesn't allow.
    if (kind != levelMap || entries < 1) fail(E_INVALIDARG, "A stored correction is no map of levels.");
    LevelMap map;
    map.bands = bands();
    map.entries = entries;
    map.firstEntry = std::clamp(lowestLevel, 0, entries - 1);
    map.lastEntry = std::clamp(highestLevel, map.firstEntry, entries - 1);
    map.scale = levelScale;
    map.shift = levelShift;
    const size_t each = entryBytes(*this);
    for (size_t at = 0; at < data.size(); at += each)
        map.table.push_back(static_cast<uint16_t>(data[at] | (each > 1 ? data[at + 1] << 8 : 0)));
    return map;
}

CorrectionRecord CorrectionRecord::of(Kind kind, CorrectionSettings settings, rstPixelType pixels,
                                      const ValueRange& all, std::span<const ValueRange> bands) {
    // This has to come first, as the limits below are computed with the scale and shifts it sets.
    // The settings are a copy, so the caller's stay unchanged.
    spread(settings, pixels, all, bands);
    CorrectionRecord record{.kind = kind,
                            .type = kind == grid         ? PT_S32
                                    : kind == parameters ? PT_U1
                                                         : PT_F64,
                            .lowestLevel = clampedToInt(std::floor(settings.scale * all.minimum + settings.lowShift)),
                            .highestLevel = clampedToInt(std::ceil(settings.scale * all.maximum + settings.highShift)),
                            .settings = settings};
    takeRanges(record, settings, bands);
    return record;
}

ValueRange CorrectionRecord::range() const {
    // Undoes the linear function, apart from the rounding: -1 and 2 from the example in spread
    // give 34.943 / 175.714 = 0.199 and 158.243 / 175.714 = 0.901.
    return {(static_cast<double>(lowestLevel) - settings.lowShift) / settings.scale,
            (static_cast<double>(highestLevel) - settings.highShift) / settings.scale};
}

}  // namespace vexa
