// Changes settings for a scope and restores them at its end, also after an exception.
#pragma once

#include <vexa/environment.h>
#include <vexa/raster.h>

#include "platform/com/variant.h"
#include "platform/raster_core/raster_settings.h"

#include <string>
#include <vector>

namespace vexa {

// Saves the properties of a raster of this system. It gets back exactly those that were set, and derives the others from
// its bands as before.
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
    const Ref<IRasterSettings> raster_;
    RasterSettings settings_;
};

// Changes settings of the calling thread's raster environment.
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
        bool wasSet;
        Variant value;
    };
    Ref<IRasterEnvironment> environment_;
    std::vector<Before> oldValues_;
};

}  // namespace vexa
