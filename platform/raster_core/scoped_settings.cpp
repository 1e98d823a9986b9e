/*
 * Puts raster settings and environment properties back when a scope ends: the first from one
 * snapshot taken at construction, the second from a stack of old values that grows with each
 * change.
 */
#include "platform/raster_core/scoped_settings.h"

#include "platform/com/activation.h"
#include "platform/core/trace.h"

namespace vexa {

RasterPropertyHelper::RasterPropertyHelper(IRasterProps* properties) : raster_(queryAs<IRasterSettings>(properties)) {
    // If this throws, the destructor doesn't run, so `raster_` is never null there.
    check(raster_ ? raster_->GetSettings(&settings_) : E_INVALIDARG);
}

RasterPropertyHelper::~RasterPropertyHelper() {
    // An exception that left a destructor would end the process.
    try {
        check(raster_->PutSettings(settings_));
    } catch (const std::exception& trouble) {
        if (traces(1)) writeTrace("RasterPropertyHelper", trouble.what());
    }
}

void ScopedRasterEnvironmentSetting::PutProperty(std::string_view name, const Variant& value) {
    if (!environment_) environment_ = create<IRasterEnvironment>(classes::RasterEnvironment);
    Before before{Bstr(name), false, {}};
    // With any result but S_OK, the destructor removes the property instead of restoring a value.
    before.wasSet = environment_->GetProperty(before.name, before.value.out()) == S_OK;
    check(environment_->SetProperty(before.name, value));
    // Recorded only once the change has succeeded, so a failed one isn't undone.
    oldValues_.push_back(std::move(before));
}

ScopedRasterEnvironmentSetting::~ScopedRasterEnvironmentSetting() {
    while (!oldValues_.empty()) {  // in reverse order, so that a setting changed twice gets its first value back
        const Before& last = oldValues_.back();
        last.wasSet ? environment_->SetProperty(last.name, last.value) : environment_->RemoveProperty(last.name);
        oldValues_.pop_back();
    }
}

}  // namespace vexa
