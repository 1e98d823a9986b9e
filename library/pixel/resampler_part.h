// The common part of the resamplers that hosts use: the settings, and the checks before any pixel is written.
#pragma once

#include <vexa/pixel_access.h>

#include "pixel/resample.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/clone.h"
#include "platform/raster_core/block_planes.h"

namespace vexa {

// `Lead` extends IPixelResampler with a getter and setter of the method, among others.
template<class Lead> struct ResamplerPart : Lead, IPixelResampler2 {
    OBJECT_PART(Lead, IPixelResampler2);

    HRESULT get_SupportsLinearScaling(VARIANT_BOOL* supports) override {
        if (supports) *supports = VARIANT_TRUE;
        return S_OK;
    }
    PROPERTY(VARIANT_BOOL, LinearScaling, linear_);
    PROPERTY(rstResamplingTypes, ResamplingMethod, method_);

    HRESULT Resample(int32_t column, int32_t row, int32_t columns, int32_t rows, double* points, double x, double y,
                     double dx, double dy, IPixelBlock* source, IPixelBlock* target) override {
        if (!points) return E_POINTER;
        if (!source || !target) return E_INVALIDARG;
        return guarded([&] {
            const BlockShape from = shapeOf(source), to = shapeOf(target);
            checkSource(from.type);
            if (to.type != from.type || to.planes < from.planes)
                fail(E_INVALIDARG, "The target has to have the source's pixel type and planes.");
            if (column < 0 || row < 0 || columns < 0 || rows < 0 || columns > to.width - column ||
                rows > to.height - row)
                fail(E_INVALIDARG, "The region reaches beyond the target.");
            SamplePlaces places(points, linear_ == VARIANT_TRUE, columns, rows, x, y, dx, dy);
            resample(source, target, column, row, places);
        });
    }

protected:
    virtual void checkSource(rstPixelType type) const = 0;
    virtual void resample(IPixelBlock* source, IPixelBlock* target, int32_t column, int32_t row,
                          SamplePlaces& places) = 0;

    // Copies the settings of any object with this interface.
    void takeSettings(Lead& other) {
        check(other.get_LinearScaling(&linear_));
        check(other.get_ResamplingMethod(&method_));
    }

    VARIANT_BOOL linear_ = VARIANT_FALSE;  // kept as set; only VARIANT_TRUE means one x for each column
    rstResamplingTypes method_ = ResampleNearest;
};

}  // namespace vexa
