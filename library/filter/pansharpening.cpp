/*
 * Computes sharpened colours pixel by pixel, with one small struct for each method. sharpen picks
 * the element type, sharpenAs the method, and sharpenRuns builds the method object once and hands
 * each run of valid pixels to sharpenRun, which overwrites the bands in place. A method struct
 * offers a constructor from weights, range and the presence of infrared, then `colours` and
 * `nearInfrared`; a new method needs the same three and a case in sharpenAs. sharpenPixel takes
 * the same path with doubles and a mask of one pixel.
 */
#include "filter/pansharpening.h"

#include "platform/raster_core/vectorized.h"

#include <type_traits>

namespace vexa {
namespace {

struct Bands {
    double red, green, blue, infrared, pan;  // infrared is the panchromatic value if there is no infrared band
};
struct Colours {
    double red, green, blue;
};

// Without an infrared band the panchromatic band replaces it, with a smaller weight.
double infraredWeight(double weight, double filterWeight, bool hasInfrared) {
    // If both weights are 0.5, the result is 0.25 without an infrared band.
    return hasInfrared ? weight : weight * (1 - filterWeight);
}

// Each method computes the new colours, and then the infrared from the old values and the colours as they are stored.

struct HsvSharpen {
    // keptInfrared isn't reduced for a missing band, as only nearInfrared uses it, and that is
    // called only when the band exists.
    double scale, infrared, keptInfrared;
    HsvSharpen(const BandWeights& weights, const OutputRange& range, bool hasInfrared)
        : scale(range.scale),
          infrared(infraredWeight(weights.infrared, weights.infrared, hasInfrared)),
          keptInfrared(1 - weights.infrared) {}

    // Hue is a fraction of a full turn.
    static Colours RgbToHsv(double r, double g, double b) {
        // The result carries hue, saturation and value in the fields red, green and blue.
        const double maximum = std::max({r, g, b}), minimum = std::min({r, g, b});
        // Black and grey have no hue; returning here also avoids a division by zero below.
        if (maximum == 0 || maximum == minimum) return {0, 0, maximum};
        const double middle = std::max(std::min(r, g), std::min(std::max(r, g), b));
        // Position within a sixth of the colour circle. For (1, 0.5, 0) the middle value is 0.5,
        // so f and the hue are 1/12. The comparisons with `==` below are exact, because maximum
        // and middle are copies of the inputs.
        const double f = (middle - minimum) / (maximum - minimum) / 6;
        const auto hue = [&] {
            if (r == maximum) return middle == g ? f : 1 - f;
            if (g == maximum) return middle == b ? 1.0 / 3 + f : 1.0 / 3 - f;
            return middle == r ? 2.0 / 3 + f : 2.0 / 3 - f;
        };
        return {hue(), (maximum - minimum) / maximum, maximum};
    }
    static Colours HsvToRgb(double hue, double saturation, double value) {
        if (value == 0 || saturation == 0) return {value, value, value};
        const double minimum = (1 - saturation) * value, range = value - minimum;
        // In each sixth of the circle one channel equals value, one equals minimum, and the third
        // moves between them. Hue 1/12 with saturation and value 1 gives rising(0) = 0.5, hence
        // (1, 0.5, 0) again.
        const auto rising = [&](double from) { return minimum + 6 * (hue - from) * range; };
        const auto falling = [&](double from) { return value - 6 * (hue - from) * range; };
        if (hue < 1.0 / 6) return {value, rising(0), minimum};
        if (hue < 1.0 / 3) return {falling(1.0 / 6), value, minimum};
        if (hue < 1.0 / 2) return {minimum, value, rising(1.0 / 3)};
        if (hue < 2.0 / 3) return {minimum, falling(1.0 / 2), value};
        if (hue < 5.0 / 6) return {rising(2.0 / 3), minimum, value};
        return {value, minimum, falling(5.0 / 6)};
    }
    Colours colours(const Bands& in) const {
        const auto [hue, saturation, value] = RgbToHsv(in.red / scale, in.green / scale, in.blue / scale);
        // Only the value is replaced; hue and saturation stay. With infrared weight 0.5, pan 200
        // and infrared 100, the greatest channel becomes 200 - 50 = 150, so (100, 50, 0) turns
        // into (150, 75, 0). The lower bound 0 applies if the infrared share exceeds pan.
        const auto [r, g, b] =
            HsvToRgb(hue, saturation, std::max(in.pan / scale - infrared * in.infrared / scale, 0.0));
        return {r * scale, g * scale, b * scale};
    }
    double nearInfrared(const Bands& in, const Colours& stored) const {
        // Continuing with stored colours (150, 75, 0), pan 200 and infrared 100: 200 - 75 + 0.5 *
        // 100 = 175.
        return in.pan - (stored.red + stored.green + stored.blue) / 3 + keptInfrared * in.infrared;
    }
};

struct BroveySharpen {
    BandWeights part;
    BroveySharpen(const BandWeights& weights, const OutputRange&, bool hasInfrared) {
        // Multiplying by the number of weighted bands makes equal weights come out as 1: four
        // times 0.25, or three times 1/3 without infrared. These are also the factors used if a
        // colour has no positive weight.
        const double bands = weights.infrared > 0 ? 4 : 3;
        if (weights.colours())
            part = {bands * weights.red, bands * weights.green, bands * weights.blue, bands * weights.infrared};
        else part = {1, 1, 1, hasInfrared ? 1.0 : 0.0};
        // The reduction uses the original weight, not the multiplied one. With weight 0.5 the part
        // is 2 and falls to 1; reducing by 2 itself would turn it negative.
        part.infrared = infraredWeight(part.infrared, weights.infrared, hasInfrared);
    }
    double factor(const Bands& in) const {
        const double sum =
            part.red * in.red + part.green * in.green + part.blue * in.blue + part.infrared * in.infrared;
        // If the weighted sum is zero there is no ratio, and the pixel becomes 0 before clamping.
        return sum != 0 ? in.pan / sum : 0;
    }
    Colours colours(const Bands& in) const {
        const double k = factor(in);
        return {in.red * k, in.green * k, in.blue * k};
    }
    double nearInfrared(const Bands& in, const Colours&) const { return in.infrared * factor(in); }
};

struct DifferenceSharpen {
    BandWeights part;
    DifferenceSharpen(const BandWeights& weights, const OutputRange&, bool hasInfrared) {
        // Unless all three colours have positive weights, `part` keeps the defaults of
        // BandWeights, its infrared weight included.
        if (weights.colours()) part = weights;
        part.infrared = infraredWeight(part.infrared, part.infrared, hasInfrared);
    }
    double difference(const Bands& in) const {
        // With the default weights, which add up to 1, bands of 100 and pan 130 give a difference
        // of 30, and each band becomes 130.
        return in.pan - part.red * in.red - part.green * in.green - part.blue * in.blue - part.infrared * in.infrared;
    }
    Colours colours(const Bands& in) const {
        const double d = difference(in);
        return {in.red + d, in.green + d, in.blue + d};
    }
    double nearInfrared(const Bands& in, const Colours&) const { return in.infrared + difference(in); }
};

struct MeanSharpen {
    // Takes arguments it doesn't need, so that sharpenRuns can construct every method alike.
    MeanSharpen(const BandWeights&, const OutputRange&, bool) {}
    Colours colours(const Bands& in) const {
        return {(in.red + in.pan) * 0.5, (in.green + in.pan) * 0.5, (in.blue + in.pan) * 0.5};
    }
    double nearInfrared(const Bands& in, const Colours&) const { return (in.infrared + in.pan) * 0.5; }
};

// Truncates towards zero. The output range lies within that of the type.
template<class T> T truncated(double value) {
    // Values above 2147483647 don't fit into int32_t, so uint32_t goes through int64_t. Callers
    // must clamp first, since converting a value outside the integer's range is undefined.
    if constexpr (std::is_same_v<T, uint32_t>) return static_cast<T>(static_cast<int64_t>(value));
    else if constexpr (std::is_integral_v<T>) return static_cast<T>(static_cast<int32_t>(value));
    else return value;
}

template<class T, class Method, bool hasInfrared>
VEXA_VECTORIZED void sharpenRun(const Method& method, const OutputRange& range, const SharpenedBands<T>& bands,
                                size_t first, size_t count) {
    // `__restrict` promises that the bands don't overlap; passing the same memory for two of them
    // would break the loop.
    T* __restrict red = bands.red + first;
    T* __restrict green = bands.green + first;
    T* __restrict blue = bands.blue + first;
    T* __restrict infrared = hasInfrared ? bands.infrared + first : nullptr;
    const T* __restrict pan = bands.pan + first;
    const Method methodCopy = method;
    const OutputRange outputRange = range;
    for (size_t i = 0; i < count; ++i) {
        // All old values are read before the first band is overwritten, because each new colour
        // may depend on all of them.
        const Bands input{static_cast<double>(red[i]), static_cast<double>(green[i]), static_cast<double>(blue[i]),
                          static_cast<double>(hasInfrared ? infrared[i] : pan[i]), static_cast<double>(pan[i])};
        const Colours out = methodCopy.colours(input);
        red[i] = truncated<T>(outputRange.clamp(out.red));
        green[i] = truncated<T>(outputRange.clamp(out.green));
        blue[i] = truncated<T>(outputRange.clamp(out.blue));
        if constexpr (hasInfrared) {
            // Read back after clamping and truncation, because the HSV infrared is computed from
            // the colours actually stored.
            const Colours stored{static_cast<double>(red[i]), static_cast<double>(green[i]),
                                 static_cast<double>(blue[i])};
            infrared[i] = truncated<T>(outputRange.clamp(methodCopy.nearInfrared(input, stored)));
        }
    }
}

template<class T, class Method>
void sharpenRuns(const BandWeights& weights, const OutputRange& range, const SharpenedBands<T>& bands,
                 const BitMask& valid) {
    const Method method(weights, range, bands.infrared != nullptr);
    // NoData pixels are skipped and keep their values. Whether there is infrared is decided here
    // per run, not per pixel.
    valid.forEachRun(true, 0, valid.size(), [&](size_t i, size_t end) {
        if (bands.infrared) sharpenRun<T, Method, true>(method, range, bands, i, end - i);
        else sharpenRun<T, Method, false>(method, range, bands, i, end - i);
    });
}

template<class T>
void sharpenAs(int32_t method, const BandWeights& weights, const OutputRange& range, const SharpenedBands<T>& bands,
               const BitMask& valid) {
    switch (method) {
        case SharpenHSV: return sharpenRuns<T, HsvSharpen>(weights, range, bands, valid);
        case SharpenBrovey: return sharpenRuns<T, BroveySharpen>(weights, range, bands, valid);
        case SharpenDifference: return sharpenRuns<T, DifferenceSharpen>(weights, range, bands, valid);
        case SharpenMean: return sharpenRuns<T, MeanSharpen>(weights, range, bands, valid);
        default: fail(E_NOTIMPL, "There is no such method of pansharpening.");
    }
}

}  // namespace

void sharpen(int32_t method, const BandWeights& weights, const OutputRange& range, const SharpenedBands<void>& bands,
             rstPixelType type, const BitMask& valid) {
    if (!isInteger(type) || type == PT_S8) fail(E_NOTIMPL, "Pixels of this type can't be sharpened.");
    visitElement(type, [&](auto element) {
        using T = typename decltype(element)::type;
        // Repeats the test above at compile time, so that no code is generated for types that were
        // refused.
        if constexpr (std::is_integral_v<T> && !std::is_same_v<T, int8_t>) {
            // A null infrared band stays null through the cast, which sharpenRuns relies on.
            const auto as = [](void* band) { return static_cast<T*>(band); };
            sharpenAs<T>(
                method, weights, range,
                {as(bands.red), as(bands.green), as(bands.blue), as(bands.infrared), static_cast<const T*>(bands.pan)},
                valid);
        }
    });
}

void sharpenPixel(int32_t method, const BandWeights& weights, const OutputRange& range,
                  const SharpenedBands<double>& bands) {
    // All bits are set, so the single pixel is valid.
    uint8_t valid = 0xFF;
    sharpenAs(method, weights, range, bands, BitMask(&valid, 1));
}

}  // namespace vexa
