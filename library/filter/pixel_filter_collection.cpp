// A chain of filters: each works on what the one before it left.
#include "filter/filter_list.h"

#include "platform/raster_core/owned_plane.h"

#include <vexa/focal_filters.h>

namespace vexa {
namespace {

// Those that count see each block that is read, as it is where they stand in the chain; nobody else reads through them.
class CountedPixels final : public OpenOver {
public:
    CountedPixels(OpenPixels source, std::vector<OpenPixels> counts)
        : OpenOver(std::move(source)), counts_(std::move(counts)) {}
    bool isSerial() const override { return true; }
    void readFrom(int32_t first, int64_t column, int64_t row, std::span<const Plane> planes) const override {
        source_->readFrom(first, column, row, planes);
        for (const OpenPixels& counted : counts_) {
            std::vector<OwnedPlane> own;
            std::vector<Plane> same;
            for (const Plane& plane : planes)
                same.push_back(own.emplace_back(plane.width, plane.height, counted->shape()->bands.at(0).type).plane());
            counted->readFrom(first, column, row, same);
        }
    }

private:
    const std::vector<OpenPixels> counts_;
};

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
        std::vector<OpenPixels> counts;
        bool isOfHost = false;
        const bool needsEdges =
            std::ranges::any_of(members, [](const Ref<IPixelFilter>& one) { return !!one.query<IBackgroundFilter>(); });
        for (const auto& member : members) {
            // Counts are read by themselves; a filter of a host, which may add up what it sees, gets each block once. Where
            // background is looked for, single blocks would have edges inside of the raster: the pixels go first there.
            if (isOfHost && !needsEdges && member.query<IStatsHistogramFilter>()) return nullptr;
            if (member.query<IStatsHistogramFilter>()) {
                counts.push_back(blocksThrough(member.get(), all));
                continue;
            }
            const auto own = member.query<IFilterOver>();
            OpenPixels next = own ? own->Over(all, method) : nullptr;
            if (!next && member.query<IPixelFilter3>()) return nullptr;  // it has to be told of the raster
            // Only it gets blocks: others may need to see more.
            isOfHost = isOfHost || !next;
            all = next ? std::move(next) : blocksThrough(member.get(), all);
        }
        if (counts.empty()) return all;
        if (counts.size() == members.size()) return nullptr;  // blocks are as good
        return std::make_shared<CountedPixels>(std::move(all), std::move(counts));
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
