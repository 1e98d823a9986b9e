// A chain of filters: each works on what the one before it left.
#include "filter/filter_list.h"

namespace vexa {
namespace {

class PixelFilterCollection final : public Object<PixelFilterCollection, FilterList> {
public:
    static constexpr Guid clsid = classes::PixelFilterCollection;
    static constexpr auto className = "PixelFilterCollection";

    // A new chain of what acts on that band.
    HRESULT GetBandFilter(int32_t band, IPixelFilter** filter) override {
        if (!filter) return E_POINTER;
        return guarded([&] {
            const Ref<PixelFilterCollection> chain = make<PixelFilterCollection>();
            for (Ref<IPixelFilter> member : members) {
                if (const auto byBand = member.query<IMultibandFilter>()) byBand->GetBandFilter(band, member.out());
                if (member) chain->members.push_back(member);
            }
            give(filter, chain);
        });
    }

    OpenPixels Over(const OpenPixels& source, rstResamplingTypes method) override {
        OpenPixels all = source;
        for (const auto& member : members) {
            const auto own = member.query<IFilterOver>();
            all = own ? own->Over(all, method) : nullptr;
            if (!all) return nullptr;
        }
        return all;
    }

private:
    HRESULT filterBlock(IPixelBlock* block) override {
        for (const auto& member : members) check(member->Filter(block));
        return S_OK;
    }
};
REGISTER_CLASS(PixelFilterCollection);

}  // namespace
}  // namespace vexa
