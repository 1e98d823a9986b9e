/*
 * Converts whole planes between pixel types and computes amplitudes and phases of complex pixels.
 * convertPlane() copies the validity first, then lets convertPixels() choose a way by the two
 * types, and finally corrects what the numbers alone can't express: not-a-number in integer planes
 * and types narrower than a byte. Complex pixels become real ones through ComputeAmplitude(),
 * which shares its loop with ComputePhase().
 */
#include "platform/raster_core/convert.h"

#include "platform/raster_core/vectorized.h"

namespace vexa {
namespace {

// Visiting both planes creates a loop for each pair of types, and the rounding is a template
// argument, so nothing is decided per pixel. Pixels with several elements are treated as one long
// row of numbers.
template<Rounding rounding> void convertAll(const Plane& source, const Plane& target) {
    visitPlane(source, [&](auto from) {
        visitPlane(target, [&](auto to) {
            using From = typename decltype(from)::Value;
            using To = typename decltype(to)::Value;
            const From* in = from.pixels;
            To* out = to.pixels;
            const size_t count = from.size() * static_cast<size_t>(from.elements);
            vectorized([=] {
                for (size_t i = 0; i < count; ++i) out[i] = pixelValue<To, rounding>(in[i]);
            });
        });
    });
}

// Each pixel is two numbers in succession, real part first. Both are widened to double before
// `measure` sees them, so integer parts can't overflow there.
template<class Measure>
void measureComplex(const void* pixels, double* measures, rstPixelType type, size_t count, Measure&& measure) {
    if (!isComplex(type))
        fail(E_INVALID_PIXEL_TYPE, "The pixels aren't complex numbers, so they have no amplitude or phase.");
    visitElement(type, [&](auto element) {
        const auto* parts = static_cast<const typename decltype(element)::type*>(pixels);
        for (size_t i = 0; i < count; ++i)
            measures[i] = measure(static_cast<double>(parts[2 * i]), static_cast<double>(parts[2 * i + 1]));
    });
}

void convertPixels(const Plane& source, const Plane& target, Rounding rounding) {
    if (source.type == target.type) {
        std::memcpy(target.pixels, source.pixels, source.size() * static_cast<size_t>(bytesPerPixel(source.type)));
        return;
    }
    // A complex pixel becomes its amplitude, so 3 + 4i gives 5; the phase is lost.
    if (isComplex(source.type) && !isComplex(target.type) && elementCount(target.type) == 1) {
        visitPlane(target, [&](auto to) {
            // The amplitudes pass through a small buffer on the stack, 256 at a time, which avoids
            // allocating doubles for the whole plane. The last block may be shorter.
            double moduli[256];
            const size_t bytes = static_cast<size_t>(bytesPerPixel(source.type));
            for (size_t first = 0; first < source.size(); first += std::size(moduli)) {
                const size_t count = std::min(std::size(moduli), source.size() - first);
                ComputeAmplitude(static_cast<const uint8_t*>(source.pixels) + first * bytes, moduli, source.type,
                                 count);
                for (size_t i = 0; i < count; ++i) to.pixels[first + i] = pixelValue<decltype(*to.pixels)>(moduli[i]);
            }
        });
        return;
    }
    // A real number becomes the real part, with an imaginary part of 0.
    if (isReal(source.type) && isComplex(target.type) && elementCount(target.type) == 1) {
        visitPlane(source, [&](auto from) {
            visitPlane(target, [&](auto to) {
                for (size_t i = 0; i < from.size(); ++i) {
                    to.pixels[2 * i] = pixelValue<typename decltype(to)::Value>(from.pixels[i]);
                    to.pixels[2 * i + 1] = 0;
                }
            });
        });
        return;
    }
    // What remains is converted element by element, which needs equal numbers of elements. The
    // view's type doesn't matter here, as only its element count is used.
    if (source.as<uint8_t>().elements != target.as<uint8_t>().elements)
        fail(E_NOTIMPL, "Pixels can't be converted between these types.");
    // Turns the run-time choice into a template argument. For signed integers, -2.5 becomes -3
    // with `nearest`, but -2 with `halfUp` and `cut`.
    switch (rounding) {
        case Rounding::nearest: return convertAll<Rounding::nearest>(source, target);
        case Rounding::halfUp: return convertAll<Rounding::halfUp>(source, target);
        case Rounding::cut: return convertAll<Rounding::cut>(source, target);
    }
}

// Only not-a-number differs from itself, which is what the comparisons test. A quick pass over all
// pixels comes first, so that the slower one, which clears single bits, runs only if it has
// something to find.
void invalidateNaN(const Plane& source, const BitMask& mask) {
    visitPlane(source, [&](auto view) {
        bool isAny = false;
        // The lambda captures by value, so the result leaves it through a pointer.
        vectorized([=, found = &isAny] {
            bool any = false;
            for (size_t i = 0; i < view.size(); ++i) any |= view.pixels[i] != view.pixels[i];
            *found = any;
        });
        for (size_t i = 0; i < view.size() && isAny; ++i)
            if (view.pixels[i] != view.pixels[i]) mask.clear(i);
    });
}

}  // namespace

void convertPlane(const Plane& source, const Plane& target, Rounding rounding) {
    if (source.width != target.width || source.height != target.height)
        fail(E_INVALIDARG, "The planes differ in size.");
    // This must come before invalidateNaN(), which clears bits in the copied mask.
    std::memcpy(target.mask.data(), source.mask.data(), BitMask::bytesFor(source.size()));
    convertPixels(source, target, rounding);
    if ((source.type == PT_F32 || source.type == PT_F64) && isInteger(target.type)) invalidateNaN(source, target.mask);
    // Relies on the types below 8 bits preceding PT_U8 in the enumeration.
    if (target.type >= PT_U8) return;
    // Pixels of less than 8 bits take a whole byte here, but lose the upper bits in files. So they are limited to the
    // range of their type.
    const auto most = static_cast<uint8_t>(rangeOf(target.type).maximum);
    vectorized([=, values = static_cast<uint8_t*>(target.pixels), count = target.size()] {
        for (size_t i = 0; i < count; ++i) values[i] = std::min(values[i], most);
    });
}

// std::hypot avoids an overflow of the squares for large parts.
void ComputeAmplitude(const void* pixels, double* amplitudes, rstPixelType type, size_t count) {
    measureComplex(pixels, amplitudes, type, count,
                   [](double real, double imaginary) { return std::hypot(real, imaginary); });
}

// The phases lie between -pi and pi; a pixel of 0 + 0i has phase 0.
void ComputePhase(const void* pixels, double* phases, rstPixelType type, size_t count) {
    measureComplex(pixels, phases, type, count,
                   [](double real, double imaginary) { return std::atan2(imaginary, real); });
}

}  // namespace vexa
