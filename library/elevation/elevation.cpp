/*
 * Answers height requests from another surface, scaled and offset, or from a constant height when
 * that surface has none to give. GetZ reads the settings afresh on each call, so they may be set
 * in whatever order. The extent plays no part in GetZ; it describes the area and carries the
 * spatial reference.
 */
#include <vexa/elevation.h>
#include <vexa/persist.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/geometry/reference_questions.h"

namespace vexa {
namespace {

class Elevation final : public Object<Elevation, IElevation2, IGeoDataset> {
public:
    static constexpr Guid clsid = classes::Elevation;
    static constexpr auto className = "Elevation";

    HRESULT GetZ(IPoint* point, double* z) override {
        if (!z) return E_POINTER;
        const auto surface = surface_.query<IElevation>();
        // An S_FALSE from the surface isn't enough and leads on to the constant, which is returned
        // without factor and offset.
        if (surface && surface->GetZ(point, z) == S_OK) return give(z, *z * zFactor_ + zOffset_);
        *z = constantZ_;
        return IsUndefinedElevation(constantZ_) ? S_FALSE : S_OK;
    }

    PROPERTY_OBJECT(IUnknown, Surface, surface_);
    PROPERTY(double, ConstantZ, constantZ_);
    HRESULT get_Extent(IEnvelope** extent) override { return give(extent, extent_); }
    HRESULT put_Extent(IEnvelope* extent) override {
        Ref<IClone> copy;
        // A copy is kept, so later changes to the caller's envelope don't reach this object. If no
        // copy can be made, the extent is cleared and the call still succeeds.
        const auto source = queryAs<IClone>(extent);
        extent_ = source && succeeded(source->Clone(copy.out())) ? copy.query<IEnvelope>() : nullptr;
        return S_OK;
    }
    PROPERTY(double, ZOffset, zOffset_);
    PROPERTY(double, ZFactor, zFactor_);

    HRESULT get_SpatialReference(ISpatialReference** reference) override {
        if (!reference) return E_POINTER;
        *reference = nullptr;
        return extent_ ? extent_->get_SpatialReference(reference) : S_OK;
    }

private:
    Ref<IUnknown> surface_;
    Ref<IEnvelope> extent_;
    double constantZ_ = UndefinedElevation, zOffset_ = 0, zFactor_ = 1;
};
REGISTER_CLASS(Elevation);

}  // namespace
}  // namespace vexa
