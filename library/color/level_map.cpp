/*
 * Builds, combines and applies tables that give a new level for each level of a pixel. Results are
 * stored as entries too, so entryOf rounds and clamps them like the levels looked up, and no
 * result leaves the range of the table. applyGamma, stretch and complete compute from the level
 * itself and overwrite what the table held; to chain corrections, build separate maps and join
 * them by `then`.
 */
#include "color/level_map.h"

#include "filter/value_map.h"

#include <algorithm>
#include <cmath>

namespace vexa {

LevelMap::LevelMap(rstPixelType pixels, int32_t bands) : bands(bands) {
    const rstPixelType type = elementType(pixels);
    if (!isInteger(type) || bitsPerPixel(type) > 16)
        fail(E_INVALIDARG, "The pixels aren't whole numbers of 8 or 16 bits, so their levels can't be mapped.");
    entries = bitsPerPixel(type) > 8 ? 65536 : 256;
    lastEntry = entries - 1;
    // Moves negative values to entries from 0 on: for PT_S8, -128 has entry 0, and 0 has entry
    // 128.
    if (type == PT_S8 || type == PT_S16) shift = entries / 2;
    for (int32_t band = 0; band < bands; ++band)
        for (int32_t entry = 0; entry < entries; ++entry) table.push_back(static_cast<uint16_t>(entry));
}

int32_t LevelMap::entryOf(double value) const {
    const double at = std::round(value * scale + shift);
    // Not-a-number fails the comparison and gets the first entry. The limit comes before the
    // conversion, as a huge double doesn't fit into an int32_t.
    return at > firstEntry ? static_cast<int32_t>(std::min<double>(at, lastEntry)) : firstEntry;
}

void LevelMap::set(int32_t band, double value, double becomes) {
    table.at(static_cast<size_t>(band) * static_cast<size_t>(entries) + static_cast<size_t>(entryOf(value))) =
        static_cast<uint16_t>(entryOf(becomes));
}

void LevelMap::applyGamma(double gamma, const ValueRange& from, const ValueRange& to) {
    const double width = from.maximum - from.minimum, height = to.maximum - to.minimum;
    if (!(width > 0) || !(height > 0) || !(gamma > 0)) return;
    double strength = 1;
    // Both formulas give 0 at gamma 2, so the strength doesn't jump there. With the 6.5 added
    // below, it is 12.75 at gamma 1.5, 6.5 at 2 and 7.5 at 3.
    if (gamma > 1) strength = gamma > 2 ? std::pow(gamma - 2, 2.5) : 100 * std::pow(2 - gamma, 4);
    strength += 6.5;
    for (int32_t entry = firstEntry; entry <= lastEntry; ++entry) {
        const double level = valueOf(entry);
        const double share = std::pow(std::clamp((level - std::round(from.minimum)) / width, 0.0, 1.0), 1 / gamma);
        // Damps the curve near the dark end, where a gamma above 1 is steepest; for bright levels
        // the factor is almost 1.
        const double bright = gamma > 1 ? 1 - std::pow(1 / height, share * strength) : 1;
        const double made = std::floor(bright * height * share + 0.5) + std::round(to.minimum);
        for (int32_t band = 0; band < bands; ++band) set(band, level, clampedTo(to, made));
    }
}

void LevelMap::stretch(int32_t band, const LevelRange& from, const LevelRange& to) {
    const auto line = [](double at, double begin, double end, double low, double high) {
        return end > begin ? low + (at - begin) * (high - low) / (end - begin) : high;
    };
    for (int32_t entry = firstEntry; entry <= lastEntry; ++entry) {
        const double level = valueOf(entry);
        // From {20, 120, 220} onto {0, 100, 255}, level 170 lies halfway between mean and maximum
        // and gets 177.5, which `set` rounds to 178.
        const double made = level <= from.minimum   ? to.minimum
                            : level >= from.maximum ? to.maximum
                            : level < from.mean     ? line(level, from.minimum, from.mean, to.minimum, to.mean)
                                                    : line(level, from.mean, from.maximum, to.mean, to.maximum);
        set(band, level, made);
    }
}

void LevelMap::complete(int32_t band, int32_t from, std::span<const std::optional<int32_t>> known) {
    const auto isKnown = [](const std::optional<int32_t>& one) { return one.has_value(); };
    const auto begin = std::ranges::find_if(known, isKnown);
    if (begin == known.end()) return;
    const auto end = std::find_if(known.rbegin(), known.rend(), isKnown).base() - 1;
    const auto levelOf = [&](auto place) { return from + static_cast<int32_t>(place - known.begin()); };
    for (int32_t entry = firstEntry; entry <= lastEntry; ++entry) {
        const double level = valueOf(entry);
        // If 10 becomes 20 and 20 becomes 40, level 5 becomes 15. Level 255 would become 275,
        // which `set` limits to 255 in an 8-bit map.
        if (level < levelOf(begin)) set(band, level, level + **begin - levelOf(begin));
        if (level > levelOf(end)) set(band, level, level + **end - levelOf(end));
    }
    for (auto place = begin; place != end;) {
        // Stops at `end` if no known level lies before it. As `end` is known too, `next` can be
        // dereferenced.
        const auto next = std::find_if(place + 1, end, isKnown);
        const double step = static_cast<double>(**next - **place) / static_cast<double>(next - place);
        for (auto between = place; between != next; ++between)
            set(band, levelOf(between), **place + step * static_cast<double>(between - place));
        place = next;
    }
    set(band, levelOf(end), **end);
}

LevelMap LevelMap::then(const LevelMap& next) const {
    if (bands != next.bands) fail(E_INVALIDARG, "Two maps of levels have different bands.");
    LevelMap combined = *this;
    for (int32_t band = 0; band < bands; ++band)
        for (int32_t entry = firstEntry; entry <= lastEntry; ++entry) {
            const double level = valueOf(entry);
            combined.set(band, level, next(band, (*this)(band, level)));
        }
    return combined;
}

void LevelMap::apply(int32_t band, const Plane& plane, std::optional<double> noData) const {
    if (band >= bands || !isReal(plane.type)) return;
    visitPlane(plane, [&](auto view) {
        using T = typename decltype(view)::Value;
        // Moves a result that equals `noData` to a value beside it, as a valid pixel would
        // otherwise turn into a hole.
        const CorrectedValue<T> corrected(allOf<T>(), noData);
        mapValues(view, Which::valid, [&](T value) { return corrected((*this)(band, static_cast<double>(value))); });
    });
}

std::vector<int32_t> sigmoidLevels(int32_t strength, int32_t lowest, int32_t highest) {
    std::vector<int32_t> levels;
    // Dividing by `end` carries both ends of the range onto themselves. At strength 6, level 64 of
    // 0 to 255 becomes 3.
    const double width = static_cast<double>(highest) - lowest, steep = 1.5 * strength, end = std::tanh(steep / 2);
    // Counts in 64 bits, as an int32_t would overflow if `highest` is the largest one.
    for (int64_t level = lowest; level <= highest; ++level) {
        const double share = width > 0 ? static_cast<double>(level - lowest) / width : 0;
        const double made = strength > 0 ? (1 + std::tanh(steep * (share - 0.5)) / end) / 2 : share;
        levels.push_back(static_cast<int32_t>(std::lround(lowest + made * width)));
    }
    return levels;
}

}  // namespace vexa
