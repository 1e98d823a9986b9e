// Takes the background away that lies at the edges of a block: along each row and column, from both ends up to the
// first valid pixel of another value.
#include <vexa/focal_filters.h>

#include "filter/basic_filter.h"
#include "platform/com/variant.h"

namespace vexa {
namespace {

class BackgroundFilter final : public Object<BackgroundFilter, BasicFilter, IBackgroundFilter> {
public:
    static constexpr Guid clsid = classes::BackgroundFilter;
    static constexpr auto className = "BackgroundFilter";

    HRESULT get_BackgroundValue(VARIANT* value) override {
        return value ? (*value = {}, VariantCopy(value, &value_.get())) : E_POINTER;
    }
    HRESULT put_BackgroundValue(VARIANT value) override {
        return guarded([&] {
            Variant given(value);
            if (!given.empty() && !given.isNumber()) fail(E_INVALIDARG, "The background is a number.");
            value_ = std::move(given);
        });
    }

private:
    HRESULT filterBlock(IPixelBlock* block) override {
        return value_.empty() ? S_FALSE : BasicFilter::filterBlock(block);
    }

    void filterPlane(const Plane& plane, int32_t) override {
        if (!isReal(plane.type)) return;
        visitPlane(plane, [&](auto view) {
            using T = typename decltype(view)::Value;
            // A 32-bit plane holds the background with as many digits as it has.
            const double given = value_.as<double>(),
                         background = std::is_same_v<T, float> ? static_cast<double>(static_cast<float>(given)) : given;
            const auto passes = [&](size_t i) {
                if (view.valid.isValid(i) && static_cast<double>(view.pixels[i]) != background) return false;
                view.valid.clear(i);
                return true;
            };
            const auto walk = [&](size_t first, size_t step, size_t count) {
                size_t begin = 0;
                while (begin < count && passes(first + begin * step)) ++begin;
                for (size_t end = count; end > begin && passes(first + (end - 1) * step);) --end;
            };
            for (int32_t y = 0; y < view.height; ++y) walk(view.index(0, y), 1, static_cast<size_t>(view.width));
            for (int32_t x = 0; x < view.width; ++x)
                walk(view.index(x, 0), static_cast<size_t>(view.width), static_cast<size_t>(view.height));
        });
    }

    Variant value_;
};
REGISTER_CLASS(BackgroundFilter);

}  // namespace
}  // namespace vexa
