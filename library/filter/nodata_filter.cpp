// NoDataFilter: gives NoData pixels a chosen value, or sets all pixels to 0 or 1 by their validity.
#include "filter/basic_filter.h"
#include "filter/value_map.h"

#include <vexa/pixel_filters.h>

namespace vexa {
namespace {

// Turns the validity of pixels into values, after which all pixels of a real plane are valid. The
// mode decides whether pixels that were valid before keep their values.
class NoDataFilter final : public Object<NoDataFilter, FilterOf<NoDataFilter>, INoDataFilter, INoDataFilter2> {
public:
    static constexpr Guid clsid = classes::NoDataFilter;
    static constexpr auto className = "NoDataFilter";

    FILTER_SETTING(double, NoDataValue, value_);
    HRESULT get_OutputMode(int32_t* mode) override { return give(mode, mode_); }
    HRESULT put_OutputMode(int32_t mode) override {
        if (mode < FillNoData || mode > FlagValid) return E_INVALIDARG;
        mode_ = mode;
        return changed();
    }

protected:
    // Filling leaves valid pixels as they were; in the other modes the numbers no longer measure
    // what the source did.
    Kept keptMeaning() const override { return mode_ == FillNoData ? Kept::values : Kept::role; }
    void filterPlane(const Plane& plane, int32_t) override {
        if (!isReal(plane.type)) return;
        visitPlane(plane, [&](auto view) {
            using T = typename decltype(view)::Value;
            if (mode_ == FillNoData) {
                view.fillInvalid(lowBits<T>(value_));
            } else {
                const bool one = mode_ == FlagValid;
                // With FlagValid, valid pixels become 1 and NoData pixels 0; otherwise it is the
                // other way round.
                for (size_t i = 0; i < view.size(); ++i) view.pixels[i] = view.mask.isValid(i) == one;
            }
            // Must come last, because both branches read the old mask.
            view.mask.setAll();
        });
    }

private:
    double value_ = 0;
    int32_t mode_ = FillNoData;
};
REGISTER_CLASS(NoDataFilter);

}  // namespace
}  // namespace vexa
