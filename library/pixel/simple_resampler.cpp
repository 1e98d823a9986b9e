// The resampler for blocks of every pixel type; it works plane by plane.
#include "pixel/resampler_part.h"
#include "platform/core/trace.h"
#include "platform/raster_core/gaussian_blur.h"

#include <cstdio>

namespace vexa {
namespace {

// Resample only adds a trace around the base class, while checkSource and resample are the private
// overrides that hold what is particular to this kind. Settings live partly in the base (method_,
// linear_) and partly here (weights_, window_), so copying has to handle both.
class SimplePixelResampler final
    : public Object<SimplePixelResampler, ResamplerPart<ISimplePixelResampler>, ClonedByAsking<SimplePixelResampler>> {
public:
    static constexpr Guid clsid = classes::SimplePixelResampler;
    static constexpr auto className = "SimplePixelResampler";

    HRESULT Resample(int32_t column, int32_t row, int32_t columns, int32_t rows, double* points, double x, double y,
                     double dx, double dy, IPixelBlock* source, IPixelBlock* target) override {
        return guarded([&] {
            const Trace trace(200, "SimplePixelResampler::Resample", [&] {
                // Stays -1 in the trace if there is no source block.
                rstPixelType type = -1;
                if (source) source->get_PixelType(0, &type);
                // snprintf cuts the text at this size, so even huge coordinates, which %f writes
                // out in full, can't overrun it.
                char text[400];
                std::snprintf(text, sizeof text,
                              "SimplePixelResampler::Resample (iCol=%d, iRow=%d, nCols=%d, nRows=%d, ulx=%f, uly=%f, "
                              "dx=%f, dy=%f, pixelType=%d, m_resamplingMethod=%d, m_linearScaling=%d)",
                              column, row, columns, rows, x, y, dx, dy, type, method_, linear_);
                return std::string(text);
            });
            return ResamplerPart::Resample(column, row, columns, rows, points, x, y, dx, dy, source, target);
        });
    }
    HRESULT get_KernelSize(int32_t* pixels) override { return give(pixels, method().kernelSize); }
    HRESULT get_PrefersFinerLevel(VARIANT_BOOL* prefers) override { return give(prefers, method_ == ResampleMajority); }
    HRESULT get_CubicParameter(double* a) override { return give(a, weights_.parameter()); }
    HRESULT put_CubicParameter(double a) override {
        // Written as a negation so that not-a-number is refused too; both ends of the range are
        // excluded.
        if (!(a > -3 && a < 0)) return E_INVALIDARG;
        if (a != weights_.parameter()) weights_ = CubicWeights(a);
        return S_OK;
    }
    HRESULT put_MajorityWindowSize(int32_t pixels) override {
        if (pixels < 1) return E_INVALIDARG;
        window_ = pixels;
        return S_OK;
    }

    // The cubic parameter is read through the interface, so it can come from any implementation,
    // and is set through put_CubicParameter, so a value out of range fails here as well. The
    // window size is read from the object itself and otherwise keeps its present value.
    void takeFrom(IUnknown& other) {
        const auto source = queryAs<ISimplePixelResampler>(&other);
        if (!source) fail(E_INVALIDARG, "Only another resampler of this kind can be copied.");
        takeSettings(*source);
        double a = 0;
        check(source->get_CubicParameter(&a));
        check(put_CubicParameter(a));
        // Resamplers of other libraries don't tell the size of their window.
        if (const auto own = implementation<SimplePixelResampler>(&other)) window_ = own->window_;
    }

private:
    const ResamplingMethod& method() const { return resamplingMethod(method_, ResampleNearest); }

    void checkSource(rstPixelType type) const override {
        if (method_ == ResampleMajority && type >= PT_F32)
            fail(E_NOTIMPL, "The pixels aren't whole numbers, so they have no majority.");
    }

    void resample(IPixelBlock* source, IPixelBlock* target, int32_t column, int32_t row,
                  SamplePlaces& places) override {
        const std::vector<Plane> sourcePlanes = planesOf(source), targetPlanes = planesOf(target);
        const double stepX = places.stepX(), stepY = places.stepY();
        // One long step is enough: steps of 3 and 1 blur, steps of 1.9 and 1.9 don't. Both must be
        // positive.
        const bool smooth = method().hasBlur && stepX > 0 && stepY > 0 && (stepX >= 2 || stepY >= 2);
        // A copy is blurred, as a cache may hold the caller's block.
        const Ref<IPixelBlock> copy =
            smooth ? newPixelBlock({1, sourcePlanes[0].width, sourcePlanes[0].height, sourcePlanes[0].type}) : nullptr;

        // The copy has a single band that is overwritten for each plane, so a plane must be
        // resampled before the next is blurred. Its size and type are those of the first plane,
        // which the others have to share.
        for (size_t p = 0; p < sourcePlanes.size(); ++p) {
            Plane plane = sourcePlanes[p];
            if (smooth) {
                const Plane smoothed = planeOf(copy.get(), 0);
                // If the blur reports that it did nothing, the unblurred plane is used.
                if (GaussianBlur().Apply(plane, smoothed, stepX, stepY, places)) plane = smoothed;
            }
            // The qualification is needed, as the member function of the same name hides the free
            // one.
            vexa::resample(method(), plane, {targetPlanes[p], column, row}, places, weights_, window_);
        }
    }

    CubicWeights weights_{-0.5};
    int32_t window_ = 4;
};
REGISTER_CLASS(SimplePixelResampler);

}  // namespace
}  // namespace vexa
