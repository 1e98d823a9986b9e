// SpeckleFilter: the speckle filters of speckle.h for hosts.
#include "filter/speckle.h"

#include "platform/core/persisted.h"

namespace vexa {
namespace {

// Keeps two windows: `settings_.window` is the size that was asked for, and the inherited `window`
// is the one in effect. They differ only under the refined Lee filter.
class SpeckleFilter final : public Object<SpeckleFilter, FilterOf<SpeckleFilter>, ISpeckleFilter, ISpeckleFilterImpl,
                                          VersionForm<SpeckleFilter>> {
public:
    static constexpr Guid clsid = classes::SpeckleFilter;
    static constexpr auto className = "SpeckleFilter";
    static constexpr Versions versions = Versions::from(5);

    SpeckleFilter() { window = settings_.window; }

    HRESULT get_FilterType(int32_t* method) override { return give(method, settings_.method); }
    HRESULT put_FilterType(int32_t method) override {
        settings_.method = method;
        // SetSize reads the method, so that has to be stored first. Passing the kept size brings
        // it back when the refined Lee filter is left: 4 x 6 becomes 7 x 7 and then 4 x 6 again.
        return SetSize(settings_.window.columns, settings_.window.rows);
    }
    // The refined Lee filter always has a 7 x 7 window. The size set here is kept for the other methods.
    HRESULT SetSize(int32_t columns, int32_t rows) override {
        settings_.window = FilterWindow::centredOn(columns, rows);
        window = settings_.method == SpeckleMethodRefinedLee ? FilterWindow::centredOn(7, 7) : settings_.window;
        return changed();
    }
    // Reports the window in effect, not the kept size.
    HRESULT GetSize(int32_t* columns, int32_t* rows) override { return BasicFilter::GetSize(columns, rows); }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override {
        return BasicFilter::GetCenterPosition(column, row);
    }
    FILTER_SETTING(int32_t, NoiseModel, settings_.noise);
    FILTER_SETTING(double, AdditiveNoiseVariance, settings_.additiveVariance);
    FILTER_SETTING(double, AdditiveNoiseMean, settings_.additiveMean);
    FILTER_SETTING(double, MultiplicativeNoiseMean, settings_.multiplicativeMean);
    FILTER_SETTING(int32_t, NumberOfLooks, settings_.looks);
    FILTER_SETTING(double, DampingFactor, settings_.damping);
    FILTER_SETTING(int32_t, SourcePixelType, sourceType_);

protected:
    void filterPlane(const Plane& plane, int32_t) override {
        // Works on a copy, so that the window in effect doesn't overwrite the kept size.
        SpeckleSuppression settings = settings_;
        settings.window = window;
        // Makes a difference for real pixels only, as complex ones are squared anyway.
        settings.amplitudes = sourceType_ == PT_CF32;
        suppressSpeckle(plane, settings);
    }

private:
    SpeckleSuppression settings_;
    // Until this is set, real pixels are taken as intensities.
    int32_t sourceType_ = -1;
};
REGISTER_CLASS(SpeckleFilter);

}  // namespace
}  // namespace vexa
