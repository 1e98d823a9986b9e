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

    // Each member can ask what those before it make of other parts; not of one that counts what it is given.
    HRESULT FilterAt(const BlockPlace& place, IPixelBlock* block) override {
        return guarded([&] {
            BlockPlace own = place;
            for (const auto& member : members) {
                filterAt(member.get(), own, block);
                if (!own.readBefore) continue;
                if (isSerial(member.get())) own.readBefore = nullptr;
                else
                    own.readBefore = [before = own, member](int32_t column, int32_t row, IPixelBlock* other) {
                        before.readBefore(column, row, other);
                        BlockPlace there = before;
                        there.column = column, there.row = row, there.margin = {};
                        filterAt(member.get(), there, other);
                    };
            }
        });
    }

protected:
    HRESULT run(IPixelBlock* block, const Call& call) override {
        for (const auto& member : members) call(member.get(), block);
        return S_OK;
    }
};
REGISTER_CLASS(PixelFilterCollection);

}  // namespace
}  // namespace vexa
