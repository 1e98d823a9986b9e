// RemapFilter: replaces ranges of values by new values or NoData. For complex pixels only the validity changes, by
// amplitude or phase.
#include "filter/basic_filter.h"
#include "filter/phase_option.h"
#include "filter/value_classes.h"
#include "filter/value_map.h"

#include "platform/raster_core/convert.h"

#include <vexa/pixel_filters.h>

namespace vexa {
namespace {

// Holds a list of classes, each a range with its new value, where NaN as the value means NoData.
// Methods that change the list or a setting call changed(). Filtering looks up each value in the
// list and takes the new value from the class found.
class RemapFilter final : public Object<RemapFilter, FilterOf<RemapFilter>, IRemapFilter, IRemapFilterImpl> {
public:
    static constexpr Guid clsid = classes::RemapFilter;
    static constexpr auto className = "RemapFilter";

    HRESULT get_ClassCount(int32_t* count) override { return give(count, classes_.size()); }
    HRESULT AddClass(double minimum, double maximum, double value) override {
        if (minimum > maximum) return E_INVALIDARG;
        return guarded([&] { classes_.push_back({minimum, maximum, value}), changed(); });
    }
    // NaN can mark NoData here because keptMeaning and remap test for it before they use the value
    // as a number.
    HRESULT AddNoDataClass(double minimum, double maximum) override { return AddClass(minimum, maximum, std::nan("")); }
    HRESULT QueryClass(int32_t index, double* minimum, double* maximum, double* value) override {
        if (!has(index)) return E_INVALIDARG;
        if (!minimum || !maximum || !value) return E_POINTER;
        const ValueClass& found = classes_[static_cast<size_t>(index)];
        *minimum = found.minimum;
        *maximum = found.maximum;
        *value = found.value;
        return S_OK;
    }
    // Keeps the same rule as AddClass: minimum may equal maximum, which makes a class for a single
    // value, but may not exceed it.
    HRESULT PutClass(int32_t index, double minimum, double maximum, double value) override {
        if (!has(index) || minimum > maximum) return E_INVALIDARG;
        classes_[static_cast<size_t>(index)] = {minimum, maximum, value};
        return changed();
    }
    HRESULT ClearClasses() override { return classes_.clear(), changed(); }
    FILTER_SETTING(VARIANT_BOOL, KeepUnmatched, keepUnmatched_);
    HRESULT get_Properties(IPropertySet** properties) override { return give(properties, properties_); }
    HRESULT putref_Properties(IPropertySet* properties) override { return properties_ = Ref(properties), changed(); }

protected:
    // Tells how far the pixel values keep their meaning, judged by the classes that write a
    // different number.
    Kept keptMeaning() const override {
        const auto isSingle = [](const ValueClass& one) { return one.minimum == one.maximum; };
        // NoData classes don't count, since they change only the validity. Neither does a class
        // that maps a single value to itself, such as 5 to 5.
        const auto makesOthers = [&](const ValueClass& one) {
            return !std::isnan(one.value) && !(isSingle(one) && one.value == one.minimum);
        };
        const auto changing = std::ranges::find_if(classes_, makesOthers);
        if (changing == classes_.end()) return Kept::values;
        // If only a single value is replaced, it marks NoData or background. The meaning of all other values is then
        // unchanged.
        const bool isMark =
            keepUnmatched_ && isSingle(*changing) && std::none_of(changing + 1, classes_.end(), makesOthers);
        // Replacing just 5 by 7 and keeping the rest gives scale. Mapping 0 to 10 onto 1, or
        // replacing two single values, gives role.
        return isMark ? Kept::scale : Kept::role;
    }
    // An empty list is answered with S_FALSE, whatever KeepUnmatched says.
    std::optional<HRESULT> resultIfIdle(int32_t, rstPixelType) override {
        return classes_.empty() ? std::optional(S_FALSE) : std::nullopt;
    }
    void filterPlane(const Plane& plane, int32_t) override {
        const ValueClasses finder(classes_);
        if (isReal(plane.type)) {
            visitPlane(plane, [&](auto view) { remap(view, finder); });
        } else if (elementCount(plane.type) == 1 && isComplex(plane.type)) {
            // The classes are compared with amplitudes or phases in a scratch array. The view made
            // from it shares the mask of the plane, so validity reaches the plane, while new
            // values end in the scratch array and the complex pixels stay as they are.
            std::vector<double> measures(plane.size());
            (wantsPhase(properties_.get()) ? ComputePhase : ComputeAmplitude)(plane.pixels, measures.data(), plane.type,
                                                                              plane.size());
            remap(PlaneView<double>{measures.data(), plane.mask, plane.width, plane.height}, finder);
        } else {
            fail(E_NOTIMPL, "Pixels of this type can't be remapped.");
        }
    }

private:
    bool has(int32_t index) const { return index >= 0 && static_cast<size_t>(index) < classes_.size(); }

    // With a class of 0 to 10 that gives 3, the value 5 becomes 3. The value 20 matches nothing
    // and stays 20, valid or NoData depending on keep.
    template<class T> void remap(const PlaneView<T>& view, const ValueClasses& finder) const {
        mapValues(view, Which::valid, [&, keep = keepUnmatched_ == VARIANT_TRUE](T value, bool& valid) {
            // A negative index means that no class matches.
            const int32_t found = finder.find(static_cast<double>(value));
            const double to = found < 0 ? 0 : classes_[static_cast<size_t>(found)].value;
            // Pixels that become NoData keep their old value, so NaN is never converted to a pixel
            // type, which for integers would be undefined.
            valid = found < 0 ? keep : !std::isnan(to);
            return found < 0 || !valid ? value : pixelValue<T, Rounding::cut>(to);
        });
    }

    std::vector<ValueClass> classes_;
    VARIANT_BOOL keepUnmatched_ = VARIANT_TRUE;
    Ref<IPropertySet> properties_;
};
REGISTER_CLASS(RemapFilter);

}  // namespace
}  // namespace vexa
