/*
 * Marks, unmarks and fills pixels by their value. visitPlane supplies a typed view, and
 * exactValueOf converts the value to its type; if that fails, pixels and mask stay as they are.
 * maskNoData also does the comparison for unmaskNoData, which runs it on a temporary mask, and for
 * stepAside, which compares the masks before and after it. The last functions translate between a
 * VARIANT and optional values.
 */
#include "platform/raster_core/nodata.h"

#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/vectorized.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace vexa {
namespace {

// Converts the value to T if T can represent it.
template<class T> std::optional<T> exactValueOf(double value, ValueRange range) {
    if constexpr (std::is_floating_point_v<T>) {
        // Rounds before the range test: the lowest 32-bit float is a common NoData value, and written with fewer digits
        // it is below the range.
        const T element = static_cast<T>(value);
        if (std::isfinite(value) && !std::isfinite(element)) return std::nullopt;
        return element;
    } else {
        // The range test also protects the cast, which is undefined for values that don't fit T.
        // For PT_U8, -9999 fails the first test and 2.5 the second.
        if (!range.holds(value) || std::nearbyint(value) != value) return std::nullopt;
        return static_cast<T>(value);
    }
}

// Clears the mask bits of matching elements, 64 at a time.
template<class T, class Matches> void clearMatching(uint8_t* bits, const T* values, Matches matches, size_t words) {
    vectorized([=] {
        for (size_t word = 0; word < words; ++word) {
            uint8_t found[64];
            for (size_t i = 0; i < 64; ++i) found[i] = matches(values[word * 64 + i]);
            // Mask bits start at the highest one: a match in only the first of eight pixels gives
            // 0x80, and the AND with 0x7F clears just that bit. Bits that were 0 stay 0.
            for (size_t i = 0; i < 8; ++i) {
                uint64_t flags;
                std::memcpy(&flags, found + i * 8, 8);
                // The multiplication gathers the lowest bit of each byte.
                bits[word * 8 + i] &= static_cast<uint8_t>(~(flags * 0x8040201008040201u >> 56));
            }
        }
    });
}

template<class T, class Matches> void maskMatching(const PlaneView<T>& view, bool complex, Matches matches) {
    // Pixels with several elements get no words, so the loop below handles them all. With one
    // element it only handles the rest, such as pixels 192 to 199 of 200.
    const size_t words = view.elements == 1 ? view.size() / 64 : 0;
    clearMatching(view.mask.data(), view.pixels, matches, words);
    for (size_t i = words * 64; i < view.size(); ++i) {
        const T* pixel = view.pixels + i * view.elements;
        bool all = matches(pixel[0]);
        // In a complex NoData pixel, the real part has the value, and the imaginary part has the value or 0.
        for (int e = 1; all && e < view.elements; ++e) all = matches(pixel[e]) || (complex && pixel[e] == T{});
        if (all) view.mask.clear(i);
    }
}

// Invalid pixels may alternate with valid ones, so 64 pixels are processed at once instead of runs.
template<class T> void fillHoles(T* pixels, const BitMask& mask, T value) {
    vectorized([=] {
        for (size_t first = 0; first + 64 <= mask.size(); first += 64) {
            const uint64_t word = mask.word(first);
            T* const part = pixels + first;
            if (word == ~uint64_t{0}) continue;
            if (word == 0) std::fill_n(part, 64, value);
            else
                for (size_t i = 0; i < 64; ++i) part[i] = word >> (63 - i) & 1 ? part[i] : value;
        }
    });
    for (size_t i = mask.size() & ~size_t{63}; i < mask.size(); ++i)
        if (!mask.isValid(i)) pixels[i] = value;
}

}  // namespace

double roundedTo32Bits(double value) {
    const auto rounded = static_cast<double>(static_cast<float>(value));
    // The comparison fails for not-a-number, infinities and values far beyond the float range,
    // which are returned unchanged. 0.1 becomes about 0.1000000015, as the difference of 1.5e-9 is
    // below 0.1 * 1.2e-7.
    return std::abs(rounded - value) <= std::abs(value) * std::numeric_limits<float>::epsilon() ? rounded : value;
}

void maskNoData(const Plane& plane, double noData) {
    visitPlane(plane, [&](auto view) {
        using T = typename decltype(view)::Value;
        const std::optional<T> noDataValue = exactValueOf<T>(noData, rangeOf(plane.type));
        if (!noDataValue) return;
        const bool complex = isComplex(plane.type);
        // Not-a-number equals nothing, so the comparison below would never match it.
        if (*noDataValue != *noDataValue) return maskMatching(view, complex, [](T pixel) { return pixel != pixel; });
        const auto maskValue = [&](T value) { maskMatching(view, complex, [=](T pixel) { return pixel == value; }); };
        maskValue(*noDataValue);
        if constexpr (std::is_same_v<T, double>)
            if (const double shorter = roundedTo32Bits(*noDataValue); shorter != *noDataValue) maskValue(shorter);
    });
}

void unmaskNoData(const Plane& plane, double noData) {
    // Starts all valid, so that the bits that maskNoData clears here are exactly the matching
    // pixels, whether or not they are valid in the plane.
    const OwnedMask others(plane.size(), true);
    maskNoData({plane.pixels, others, plane.width, plane.height, plane.type}, noData);
    others.forEachRun(false, 0, plane.size(),
                      [&](size_t first, size_t end) { plane.mask.fill(first, end - first, true); });
}

// Integers stay unchanged: the neighbouring value may be another class, and a class that has the NoData value was meant
// to be invalid.
void stepAside(const Plane& plane, double noData) {
    if (isInteger(plane.type)) return;
    // maskNoData changes the mask in place. Without the copy, the pixels it clears couldn't be
    // told from those that were invalid before.
    const OwnedMask oldMask(plane.mask);
    maskNoData(plane, noData);
    // maskNoData never sets bits, so equal counts mean that nothing matched. Not-a-number has no
    // neighbour, so its pixels stay invalid.
    if (std::isnan(noData) || oldMask.countValid() == plane.mask.countValid()) return;
    visitPlane(plane, [&](auto view) {
        using T = typename decltype(view)::Value;
        // For -9999 the step is 0.009999, which gives about -9998.99.
        const T other = neighbouringValue(static_cast<T>(noData));
        for (size_t i = 0; i < view.size(); ++i) {
            if (view.mask.isValid(i) || !oldMask.isValid(i)) continue;
            // Changing the first element is enough, as a pixel only matches if all its elements
            // do.
            view.pixels[i * static_cast<size_t>(view.elements)] = other;
            view.mask.set(i);
        }
    });
}

bool fillPlane(const Plane& plane, double value) {
    return visitPlane(plane, [&](auto view) {
        using T = typename decltype(view)::Value;
        const std::optional<T> element = exactValueOf<T>(value, rangeOf(plane.type));
        if (element) std::fill_n(view.pixels, view.size() * static_cast<size_t>(view.elements), *element);
        return element.has_value();
    });
}

bool fillInvalid(const Plane& plane, double value) {
    return visitPlane(plane, [&](auto view) {
        using T = typename decltype(view)::Value;
        const std::optional<T> element = exactValueOf<T>(value, rangeOf(plane.type));
        if (element && view.elements == 1) fillHoles(view.pixels, view.mask, *element);
        else if (element) view.fillInvalid(*element);
        return element.has_value();
    });
}

std::optional<double> noDataOf(const VARIANT& noData, int32_t plane) {
    const size_t count = countOf(noData);
    // Planes count from 0 here: an array of two values serves planes 0 and 1, and plane 2 has
    // none. A single value serves every plane.
    if (count == 0 || (noData.vt & VT_ARRAY && static_cast<size_t>(plane) >= count)) return std::nullopt;
    const Variant value = noData.vt & VT_ARRAY ? elementOf(noData, static_cast<size_t>(plane)) : Variant(noData);
    if (value.empty()) return std::nullopt;
    return value.as<double>();
}
Variant noDataOfAll(std::span<const std::optional<double>> bands) {
    if (std::ranges::none_of(bands, [](const auto& value) { return value.has_value(); })) return {};
    std::vector<double> values;
    for (const auto& value : bands) values.push_back(value.value_or(std::nan("")));
    return values.size() == 1 ? Variant(values[0]) : Variant(values);
}
bool sameNoData(std::optional<double> a, std::optional<double> b) {
    // Two empty values are equal by the first comparison. Not-a-number needs the second, as it
    // differs from itself.
    return a == b || (a && b && std::isnan(*a) && std::isnan(*b));
}

}  // namespace vexa
