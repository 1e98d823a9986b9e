#include "platform/raster_core/scoped_settings.h"

#include "platform/com/activation.h"
#include "platform/core/trace.h"
#include "platform/geometry/objects.h"

namespace vexa {

RasterPropertyHelper::RasterPropertyHelper(IRasterProps* properties) : raster_(properties) {
    if (!raster_) fail(E_POINTER);
    check(raster_->get_Width(&width_));
    check(raster_->get_Height(&height_));
    check(raster_->get_PixelType(&type_));
    check(raster_->get_Extent(extent_.out()));
    check(raster_->get_SpatialReference(reference_.out()));
}

// Only what was changed is set: a raster whose size nobody set goes on following its extent. The reference goes first, as
// it moves the extent.
RasterPropertyHelper::~RasterPropertyHelper() {
    try {
        int32_t width = 0, height = 0;
        rstPixelType type{};
        Ref<IEnvelope> extent;
        Ref<ISpatialReference> reference;
        check(raster_->get_SpatialReference(reference.out()));
        if (!systemOf(reference.get()).sameAs(systemOf(reference_.get())))
            check(raster_->put_SpatialReference(reference_.get()));
        check(raster_->get_Extent(extent.out()));
        if (boxOf(extent.get()) != boxOf(extent_.get())) check(raster_->put_Extent(extent_.get()));
        check(raster_->get_Width(&width));
        check(raster_->get_Height(&height));
        if (width != width_) check(raster_->put_Width(width_));
        if (height != height_) check(raster_->put_Height(height_));
        check(raster_->get_PixelType(&type));
        if (type != type_) check(raster_->put_PixelType(type_));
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
    while (!before_.empty()) {  // a name set twice ends with its first value
        const Before& last = before_.back();
        last.there ? environment_->SetProperty(last.name, last.value) : environment_->RemoveProperty(last.name);
        before_.pop_back();
    }
}

}  // namespace vexa
