// MultibandFilter: a list with one filter for each band; member k works on band k only.
#include "filter/filter_list.h"

#include "platform/raster_core/convert.h"
#include "platform/raster_core/owned_plane.h"

namespace vexa {
namespace {

// A source with a single band of another source.
class BandOf final : public OpenOver {
public:
    // `band` counts from 1, and `at` throws if the source has no such band. The shape keeps a
    // single entry, so the band is number 1 here whatever its number in the source.
    BandOf(OpenPixels source, int32_t band) : OpenOver(std::move(source)), band_(band) {
        SourceShape shape = *source_->shape();
        shape.bands = {shape.bands.at(static_cast<size_t>(band - 1))};
        shape_ = std::make_shared<const SourceShape>(std::move(shape));
    }
    std::shared_ptr<const SourceShape> shape() const override { return shape_; }
    Origin originOf(int32_t) const override { return {source_, band_}; }
    // Passing on a band adds no computation, so the source's answer is used instead of the fixed
    // true of OpenOver.
    bool isCostly() const override { return source_->isCostly(); }
    // The requested band number is ignored, as there is just one band; band_ is its number in the
    // source.
    void readFrom(int32_t, int64_t column, int64_t row, std::span<const Plane> planes) const override {
        source_->readFrom(band_, column, row, planes);
    }

private:
    const int32_t band_;
    std::shared_ptr<const SourceShape> shape_;
};

// Joins the filtered single-band sources with the remaining bands of the original source.
class FilteredBands final : public OpenOver {
public:
    FilteredBands(OpenPixels source, std::vector<OpenPixels> bands)
        : OpenOver(std::move(source)), bands_(std::move(bands)) {}
    Origin originOf(int32_t band) const override {
        const auto place = static_cast<size_t>(band - 1);
        // A filtered band is band 1 of its own source; a band without a filter keeps its number in
        // the original source.
        return place < bands_.size() ? Origin{bands_[place], 1} : Origin{source_, band};
    }
    void readFrom(int32_t first, int64_t column, int64_t row, std::span<const Plane> planes) const override {
        for (size_t i = 0; i < planes.size(); ++i) {
            const auto band = static_cast<size_t>(first - 1) + i;
            // With 2 filtered bands and 4 planes from band 1 on, planes 0 and 1 are read one by
            // one, then a single call reads bands 3 and 4 into the other two.
            if (band >= bands_.size())
                return source_->readFrom(first + static_cast<int32_t>(i), column, row, planes.subspan(i));
            bands_[band]->readFrom(1, column, row, planes.subspan(i, 1));
        }
    }

private:
    const std::vector<OpenPixels> bands_;  // the filtered bands; later bands have no filter
};

class MultibandFilter final : public Object<MultibandFilter, FilterList> {
public:
    static constexpr Guid clsid = classes::MultibandFilter;
    static constexpr auto className = "MultibandFilter";

    HRESULT GetBandFilter(int32_t band, IPixelFilter** filter) override { return get_Filter(band, filter); }

    OpenPixels Over(const OpenPixels& source, rstResamplingTypes method) override {
        std::vector<OpenPixels> bands;
        // Members beyond the last band are ignored; bands beyond the last member are read
        // unfiltered.
        for (size_t i = 0; i < std::min(members.size(), source->shape()->bands.size()); ++i) {
            const auto own = members[i].query<IFilterOver>();
            OpenPixels band =
                own ? own->Over(std::make_shared<BandOf>(source, static_cast<int32_t>(i + 1)), method) : nullptr;
            // One member that can't work over a source makes the whole list return null.
            if (!band) return nullptr;
            bands.push_back(std::move(band));
        }
        return std::make_shared<FilteredBands>(source, std::move(bands));
    }

private:
    // Each member gets a block with one band, so a member that fails leaves its band unchanged.
    HRESULT filterBlock(IPixelBlock* block) override {
        const std::vector<Plane> planes = planesOf(block);
        const size_t count = std::min(members.size(), planes.size());
        if (count == 0) return S_OK;
        const int32_t width = planes[0].width, height = planes[0].height;
        const Ref<IPixelBlock> scratch = newPixelBlock({1, width, height, planes[0].type});
        for (size_t i = 0; i < count; ++i) {
            copyPart(planes[i], 0, 0, planeOf(scratch.get(), 0), 0, 0, width, height);
            check(members[i]->Filter(scratch.get()));
            // Looked up after the call, since the member may have changed the type of the scratch
            // block.
            const Plane found = planeOf(scratch.get(), 0);
            if (found.type == planes[i].type) {
                copyPart(found, 0, 0, planes[i], 0, 0, width, height);
                continue;
            }
            convertPlane(found, planes[i]);  // filters of hosts may change the type of their block
            // Undoes the member's change of type, because the same scratch block serves the next
            // member.
            check(scratch.query<IPixelBlock2>()->put_PixelType(0, planes[i].type));
        }
        return S_OK;
    }
};
REGISTER_CLASS(MultibandFilter);

}  // namespace
}  // namespace vexa
