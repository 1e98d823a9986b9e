// The part that all pixel filters share. A filter writes its arithmetic and nothing around it:
//
//     class Invert final : public Object<Invert, FilterOf<Invert>, IInvert> {
//     public:
//         FILTER_SETTING(double, Highest, highest_);  // get_Highest and put_Highest
//     protected:
//         Kept keptMeaning() const override { return Kept::role; }  // inverted heights are no heights
//         void filterPlane(const Plane& plane, int32_t) override {
//             if (isReal(plane.type)) visitPlane(plane, [](auto view) { view.forEachValid([](auto& value) { ... }); });
//         }
//     };
//
// Every change of the settings has to end with `changed()`, or rasters go on showing the earlier result. Rasters read a
// copy of the filter with many threads at once, so filtering must not change the filter itself. A filter that uses
// neighbouring pixels sets `window`. A filter whose results have another meaning than its input says so in `keptMeaning`;
// otherwise, for example, a slope would still be taken for heights in metres. A filter with nothing to do says so in
// `resultIfIdle`. A filter that needs more than single planes implements `Over` (for sources) and `filterBlock` (for single
// blocks).
//
// Most filters leave pixels unchanged that aren't a single real number. Filters of single values should use
// value_map.h, which is faster than the loop above.
#pragma once

#include <vexa/pixel_filter.h>

#include "filter/filter_over.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/raster_core/block_planes.h"

namespace vexa {

struct FilterWindow {
    int32_t columns = 1, rows = 1;
    int32_t column = 0, row = 0;  // position in the window of the pixel that is computed

    static FilterWindow centredOn(int32_t columns, int32_t rows) { return {columns, rows, columns / 2, rows / 2}; }
    bool fits(const Plane& plane) const { return columns <= plane.width && rows <= plane.height; }
};

class BasicFilter : public IPixelFilter, public IFilterOver {
public:
    OBJECT_PART(IPixelFilter, IFilterOver);

    OpenPixels Over(const OpenPixels&, rstResamplingTypes) override { return nullptr; }
    uint64_t GetRevision() override { return revision_; }

    HRESULT GetSize(int32_t* columns, int32_t* rows) override {
        if (!columns || !rows) return E_POINTER;
        *columns = window.columns;
        *rows = window.rows;
        return S_OK;
    }
    HRESULT GetCenterPosition(int32_t* column, int32_t* row) override {
        if (!column || !row) return E_POINTER;
        *column = window.column;
        *row = window.row;
        return S_OK;
    }
    HRESULT Filter(IPixelBlock* block) final {
        if (!block) return E_INVALIDARG;
        return guarded([&] { return filterBlock(block); });
    }

    // Filters single planes in place, for readers that use the filter as a source.
    void filterPlanes(int32_t first, int32_t count, std::span<const Plane> planes) {
        if (planes.empty() || resultIfIdle(count, planes[0].type)) return;
        for (const Plane& plane : planes) filterPlane(plane, first++ - 1);
    }

protected:
    HRESULT changed() { return revision_ = newRevision(), S_OK; }

    // Returns the result code for blocks with this many bands and this type that the filter leaves unchanged; empty for
    // all others.
    virtual std::optional<HRESULT> resultIfIdle(int32_t /*bands*/, rstPixelType) { return {}; }
    virtual Kept keptMeaning() const { return Kept::values; }
    virtual void filterPlane(const Plane&, int32_t /*band*/) {}
    virtual HRESULT filterBlock(IPixelBlock* block) {
        const std::vector<Plane> planes = planesOf(block);
        const auto count = static_cast<int32_t>(planes.size());
        if (const auto answer = resultIfIdle(count, shapeOf(block).type)) return *answer;
        for (int32_t band = 0; band < count; ++band) filterPlane(planes[static_cast<size_t>(band)], band);
        return S_OK;
    }

    FilterWindow window;

private:
    uint64_t revision_ = newRevision();
};

// Base of filters that work on single planes.
template<class Self> struct FilterOf : BasicFilter {
    using Interfaces = Answers<BasicFilter>;
    OpenPixels Over(const OpenPixels& source, rstResamplingTypes) override {
        const Ref<Self> now = make<Self>(static_cast<const Self&>(*this));
        const auto count = static_cast<int32_t>(source->shape()->bands.size());
        return changedBy([now, count](int32_t first, const CellWindow&,
                                      std::span<const Plane> planes) { now->filterPlanes(first, count, planes); },
                         source, reachOf(static_cast<IPixelFilter*>(this)), FilteredBands::each, keptMeaning());
    }
};

// Base of filters that have something of their own for each band, which `ofBands` returns as a list. A raster that shows
// a band alone gets a filter with the element of that band, as it would use the first one otherwise.
template<class Self> struct FilterOfBands : FilterOf<Self>, IMultibandFilter {
    using Interfaces = Answers<FilterOf<Self>, IMultibandFilter>;
    HRESULT GetBandFilter(int32_t band, IPixelFilter** filter) override {
        if (!filter) return E_POINTER;
        return this->guarded([&] {
            const Ref<Self> one = make<Self>(static_cast<const Self&>(*this));
            auto& all = one->ofBands();
            if (band >= 0 && band < std::ssize(all)) all = {all[static_cast<size_t>(band)]};
            else all.clear();
            one->changed();
            return give(filter, one);
        });
    }
};

}  // namespace vexa

#define FILTER_SETTING(Type, Name, member)                                        \
    HRESULT get_##Name(Type* value) override { return give(value, member); }      \
    HRESULT put_##Name(Type value) override { return member = value, changed(); } \
    static_assert(true)
