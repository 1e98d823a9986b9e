#include "platform/raster_core/scoped_settings.h"

#include "platform/com/activation.h"
#include "platform/core/trace.h"

namespace vexa {

RasterPropertyHelper::RasterPropertyHelper(IRasterProps* properties) : raster_(properties) {
    if (!raster_) fail(E_POINTER);
    if (const auto own = raster_.query<IRasterSettings>()) {
        check(own->GetSettings(&settings_.emplace()));
        return;
    }
    check(raster_->get_Width(&width_));
    check(raster_->get_Height(&height_));
    check(raster_->get_PixelType(&type_));
    check(raster_->get_Extent(extent_.out()));
    check(raster_->get_SpatialReference(reference_.out()));
}

// Restores the reference first, as setting it may change the extent.
RasterPropertyHelper::~RasterPropertyHelper() {
    try {
        if (settings_) {
            check(raster_.query<IRasterSettings>()->PutSettings(*settings_));
            return;
        }
        check(raster_->put_SpatialReference(reference_.get()));
        check(raster_->put_Extent(extent_.get()));
        check(raster_->put_Width(width_));
        check(raster_->put_Height(height_));
        check(raster_->put_PixelType(type_));
    } catch (const std::exception& trouble) {
        if (traces(1)) writeTrace("RasterPropertyHelper", trouble.what());
    }
}

void ScopedRasterEnvironmentSetting::PutProperty(std::string_view name, const Variant& value) {
    if (!environment_) environment_ = create<IRasterEnvironment>(classes::RasterEnvironment);
    Before before{Bstr(name), false, {}};
    before.there = environment_->GetProperty(before.name, before.value.out()) == S_OK;
    check(environment_->SetProperty(before.name, value));
    before_.push_back(std::move(before));
}

ScopedRasterEnvironmentSetting::~ScopedRasterEnvironmentSetting() {
    while (!before_.empty()) {  // in reverse order, so that a setting changed twice gets its first value back
        const Before& last = before_.back();
        last.there ? environment_->SetProperty(last.name, last.value) : environment_->RemoveProperty(last.name);
        before_.pop_back();
    }
}

}  // namespace vexa
