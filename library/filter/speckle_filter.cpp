// SpeckleFilter: the speckle filters of speckle.h for hosts.
#include "filter/speckle.h"

#include "platform/core/persisted.h"

namespace vexa {
namespace {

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
        return SetSize(settings_.window.columns, settings_.window.rows);
    }
    // The refined Lee filter always has a 7 x 7 window. The size set here is kept for the other methods.
    HRESULT SetSize(int32_t columns, int32_t rows) override {
        settings_.window = FilterWindow::centred(columns, rows);
        window = settings_.method == SpeckleMethodRefinedLee ? FilterWindow::centred(7, 7) : settings_.window;
        return changed();
    }
    HRESULT GetSize(int32_t* columns, int32_t* rows) override { return BasicFilter::GetSize(columns, rows); }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override {
        return BasicFilter::GetCenterPosition(column, row);
    }
    HRESULT get_NoiseModel(int32_t* model) override { return give(model, settings_.noise); }
    HRESULT put_NoiseModel(int32_t model) override { return settings_.noise = model, changed(); }
    HRESULT put_AdditiveNoiseVariance(double variance) override {
        return settings_.additiveVariance = variance, changed();
    }
    HRESULT get_AdditiveNoiseVariance(double* variance) override { return give(variance, settings_.additiveVariance); }
    HRESULT put_AdditiveNoiseMean(double mean) override { return settings_.additiveMean = mean, changed(); }
    HRESULT get_AdditiveNoiseMean(double* mean) override { return give(mean, settings_.additiveMean); }
    HRESULT put_MultiplicativeNoiseMean(double mean) override { return settings_.multiplicativeMean = mean, changed(); }
    HRESULT get_MultiplicativeNoiseMean(double* mean) override { return give(mean, settings_.multiplicativeMean); }
    HRESULT put_NumberOfLooks(int32_t looks) override { return settings_.looks = looks, changed(); }
    HRESULT get_NumberOfLooks(int32_t* looks) override { return give(looks, settings_.looks); }
    HRESULT put_DampingFactor(double factor) override { return settings_.damping = factor, changed(); }
    HRESULT get_DampingFactor(double* factor) override { return give(factor, settings_.damping); }
    HRESULT put_SourcePixelType(int32_t type) override { return sourceType_ = type, changed(); }
    HRESULT get_SourcePixelType(int32_t* type) override { return give(type, sourceType_); }

protected:
    void filterPlane(const Plane& plane, int32_t) override {
        SpeckleSuppression settings = settings_;
        settings.window = window;
        settings.amplitudes = sourceType_ == PT_CF32;
        suppressSpeckle(plane, settings);
    }

private:
    SpeckleSuppression settings_;
    int32_t sourceType_ = -1;
};
REGISTER_CLASS(SpeckleFilter);

}  // namespace
}  // namespace vexa
