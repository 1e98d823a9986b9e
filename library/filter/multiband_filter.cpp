// A filter for each band: member k works on plane k alone.
#include "filter/filter_list.h"

#include "platform/raster_core/convert.h"

namespace vexa {
namespace {

class MultibandFilter final : public Object<MultibandFilter, FilterList> {
public:
    static constexpr Guid clsid = classes::MultibandFilter;
    static constexpr auto className = "MultibandFilter";

    HRESULT GetBandFilter(int32_t band, IPixelFilter** filter) override { return get_Filter(band, filter); }

protected:
    // Members get a block of one plane, so a member that fails leaves its band as it was.
    HRESULT run(IPixelBlock* block, const Call& call) override {
        const std::vector<Plane> planes = planesOf(block);
        const size_t count = std::min(members.size(), planes.size());
        if (count == 0) return S_OK;
        const Ref<IPixelBlock> scratch = newPixelBlock({1, planes[0].width, planes[0].height, planes[0].type});
        for (size_t i = 0; i < count; ++i) {
            convertPlane(planes[i], planeOf(scratch.get(), 0));
            call(members[i].get(), scratch.get());
            convertPlane(planeOf(scratch.get(), 0), planes[i]);
        }
        return S_OK;
    }
};
REGISTER_CLASS(MultibandFilter);

}  // namespace
}  // namespace vexa
