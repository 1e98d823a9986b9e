// Converters for the first plane of a block, with its validity: from bytes to a mask or to fractions of 1, and from codes
// to colours.
#include <vexa/pixel_access.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/safe_array.h"
#include "platform/raster_core/block_planes.h"

namespace vexa {
namespace {

// `Self` defines the conversion: `static bool converts(from, to)` and `void convert(source, target)`.
template<class Self, class Lead> struct ConverterPart : Lead {
    OBJECT_PART(Lead);

    // The answer is given twice, so a caller that only looks at the result code may pass null for
    // `can`.
    HRESULT CanConvert(rstPixelType from, rstPixelType to, VARIANT_BOOL* can) override {
        if (can) give(can, Self::converts(from, to));
        return Self::converts(from, to) ? S_OK : S_FALSE;
    }
    // Only plane 0 is converted. A pair of types that `Self` doesn't support gives S_FALSE and
    // leaves the target as it was.
    HRESULT Convert(IPixelBlock* source, IPixelBlock* target) override {
        if (!source || !target) return E_INVALIDARG;
        return guarded([&] {
            const Plane from = planeOf(source, 0), to = planeOf(target, 0);
            if (!Self::converts(from.type, to.type)) return S_FALSE;
            // Only the number of pixels counts, not the shape, because the conversions go by a
            // running index. In a larger target, the pixels after the source's last one keep their
            // values.
            if (to.size() < from.size()) fail(E_INVALIDARG, "The target has fewer pixels than the source.");
            static_cast<Self*>(this)->convert(from, to);
            // The validity is copied even if `convert` has left the pixels alone.
            to.mask.copy(0, from.mask, 0, from.size());
            return S_OK;
        });
    }
};

class PyramidPixelConverter final
    : public Object<PyramidPixelConverter, ConverterPart<PyramidPixelConverter, IPyramidPixelConverter>> {
public:
    static constexpr Guid clsid = classes::PyramidPixelConverter;
    static constexpr auto className = "PyramidPixelConverter";

    static bool converts(rstPixelType from, rstPixelType to) {
        return from == PT_U8 && (to == PT_U1 || to == PT_U8 || to == PT_F32 || to == PT_F64);
    }
    // The cast relies on `converts`, which Convert has asked before and which admits only PT_U8 as
    // a source.
    void convert(const Plane& source, const Plane& target) const {
        const auto* from = static_cast<const uint8_t*>(source.pixels);
        visitPlane(target, [&](auto to) {
            using T = typename decltype(to)::Value;
            for (size_t i = 0; i < source.size(); ++i) {
                // Fractions are computed as float for both floating-point types, so that 51 gives
                // about 0.2 and 255 gives 1. Integer targets, PT_U8 included, get a mask of 0 and
                // 1: 128 becomes 0 and 129 becomes 1.
                if constexpr (std::is_floating_point_v<T>) to.pixels[i] = static_cast<float>(from[i]) * (1.0f / 255);
                else to.pixels[i] = from[i] > 128;
            }
        });
    }
};
REGISTER_CLASS(PyramidPixelConverter);

class RGB32PixelConverter final
    : public Object<RGB32PixelConverter, ConverterPart<RGB32PixelConverter, IRGB32PixelConverter>> {
public:
    static constexpr Guid clsid = classes::RGB32PixelConverter;
    static constexpr auto className = "RGB32PixelConverter";

    // The test of the source is a range, so it depends on the numeric order of the rstPixelType
    // constants.
    static bool converts(rstPixelType from, rstPixelType to) {
        return from >= PT_U1 && from <= PT_S32 && (to == PT_U32 || to == PT_S32);
    }
    void convert(const Plane& source, const Plane& target) const {
        // Without a table the target's pixels stay as they are, and the modulo below never divides
        // by zero.
        if (colors_.empty()) return;
        // Both admitted target types are 32 bits wide, so one pointer type serves for them.
        auto* targetPixels = static_cast<uint32_t*>(target.pixels);
        const auto count = static_cast<uint32_t>(colors_.size());
        visitPlane(source, [&](auto from) {
            using T = typename decltype(from)::Value;
            // With first value 10 and 4 colours, 12 takes colour 2 and 15 takes colour 1. The
            // subtraction is unsigned, so values below the first wrap as well: 9 takes colour 3.
            if constexpr (std::is_integral_v<T>)  // values beyond the table wrap around to its first colours
                for (size_t i = 0; i < from.size(); ++i)
                    targetPixels[i] =
                        colors_[(static_cast<uint32_t>(from.pixels[i]) - static_cast<uint32_t>(firstValue_)) % count];
        });
    }

    HRESULT Reserved() override { return S_OK; }
    // Checks the size of the elements, not their type, and copies them, so the caller keeps its
    // array. A refused array leaves the earlier table in force.
    HRESULT put_Colormap(SAFEARRAY** colors) override {
        if (!colors || !*colors || (*colors)->elementSize != 4) return E_INVALIDARG;
        return guarded([&] {
            const auto* values = static_cast<const uint32_t*>((*colors)->data);
            colors_.assign(values, values + elementCount(*colors));
        });
    }
    // `first` is the pixel value that gets the first colour of the table.
    HRESULT SetValueRange(int32_t first, int32_t last) override { return firstValue_ = first, lastValue_ = last, S_OK; }
    HRESULT GetValueRange(int32_t* first, int32_t* last) override {
        if (first) *first = firstValue_;
        if (last) *last = lastValue_;
        return S_OK;
    }

private:
    std::vector<uint32_t> colors_;
    int32_t firstValue_ = 0, lastValue_ = 0;
};
REGISTER_CLASS(RGB32PixelConverter);

}  // namespace
}  // namespace vexa
