// Settings that are as before when a scope ends, however it ends.
#pragma once

#include <vexa/environment.h>
#include <vexa/raster.h>

#include "platform/com/variant.h"
#include "platform/raster_core/raster_settings.h"

#include <string>
#include <vector>

namespace vexa {

// What was said of a raster. One of ours goes on following its bands in all that nobody had said; one of a host has its size,
// extent, reference and pixel type as before.
//
//     const RasterPropertyHelper asBefore(properties);
//     properties->put_Extent(area);                     // for this scope
class RasterPropertyHelper {
public:
    explicit RasterPropertyHelper(IRasterProps* properties);
    ~RasterPropertyHelper();
    RasterPropertyHelper(const RasterPropertyHelper&) = delete;
    RasterPropertyHelper& operator=(const RasterPropertyHelper&) = delete;

private:
    const Ref<IRasterProps> raster_;
    std::optional<RasterSettings> settings_;
    int32_t width_ = 0, height_ = 0;
    rstPixelType type_{};
    Ref<IEnvelope> extent_;
    Ref<ISpatialReference> reference_;
};

// Settings of the calling thread's raster environment.
class ScopedRasterEnvironmentSetting {
public:
    ScopedRasterEnvironmentSetting() = default;
    ScopedRasterEnvironmentSetting(std::string_view name, const Variant& value) { PutProperty(name, value); }
    ~ScopedRasterEnvironmentSetting();
    ScopedRasterEnvironmentSetting(const ScopedRasterEnvironmentSetting&) = delete;
    ScopedRasterEnvironmentSetting& operator=(const ScopedRasterEnvironmentSetting&) = delete;

    void PutProperty(std::string_view name, const Variant& value);

private:
    struct Before {
        Bstr name;
        bool there;
        Variant value;
    };
    Ref<IRasterEnvironment> environment_;
    std::vector<Before> before_;
};

}  // namespace vexa
