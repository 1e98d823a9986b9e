// PixelFilterCollection: a chain of filters. Each one works on the result of the one before it.
#include "filter/filter_list.h"

#include "platform/raster_core/owned_planes.h"

#include <vexa/focal_filters.h>

namespace vexa {
namespace {

// Passes each block that is read to the filters that count pixels, with the values at their place in the chain.
class CountedPixels final : public OpenOver {
public:
    CountedPixels(OpenPixels source, std::vector<OpenPixels> counts)
        : OpenOver(std::move(source)), counts_(std::move(counts)) {}
    bool isSerial() const override { return true; }
    void readFrom(int32_t first, int64_t column, int64_t row, std::span<const Plane> planes) const override {
        if (planes.empty()) return;
        source_->readFrom(first, column, row, planes);
        for (const OpenPixels& counted : counts_)
            counted->readFrom(
                first, column, row,
                OwnedPlanes(planes[0].width, planes[0].height, planes.size(), counted->shape()->bands.at(0).type));
    }

private:
    const std::vector<OpenPixels> counts_;
};

class PixelFilterCollection final : public Object<PixelFilterCollection, FilterList> {
public:
    static constexpr Guid clsid = classes::PixelFilterCollection;
    static constexpr auto className = "PixelFilterCollection";

    // Makes a new chain of the filters that act on this band.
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
        OpenPixels filteredPixels = source;
        std::vector<OpenPixels> counts;
        bool isOfHost = false;
        const bool needsEdges =
            std::ranges::any_of(members, [](const Ref<IPixelFilter>& one) { return !!one.query<IBackgroundFilter>(); });
        for (const auto& member : members) {
            // Filters that count pixels read their place in the chain separately. With a host's filter before them the
            // chain runs block by block, because that filter may accumulate values and must see each block only once.
            // The exception is a background filter: it needs the edges of the whole raster, not those of blocks.
            if (isOfHost && !needsEdges && member.query<IStatsHistogramFilter>()) return nullptr;
            if (member.query<IStatsHistogramFilter>()) {
                counts.push_back(blocksThrough(member.get(), filteredPixels));
                continue;
            }
            const auto own = member.query<IFilterOver>();
            OpenPixels next = own ? own->Over(filteredPixels, method) : nullptr;
            // An IPixelFilter3 needs a call of PrepareRaster before each block, so the chain runs block by block.
            if (!next && member.query<IPixelFilter3>()) return nullptr;
            // Only the host's filter gets blocks. Other members may need the whole source.
            isOfHost = isOfHost || !next;
            filteredPixels = next ? std::move(next) : blocksThrough(member.get(), filteredPixels);
        }
        if (counts.empty()) return filteredPixels;
        if (counts.size() == members.size()) return nullptr;  // for filters that only count, blocks are as good
        return std::make_shared<CountedPixels>(std::move(filteredPixels), std::move(counts));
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
