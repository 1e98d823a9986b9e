// The part that all pixel filters share. A filter writes its arithmetic and nothing around it:
//
//     class Invert final : public Object<Invert, BasicFilter, IInvert> {
//     public:
//         ...
//     protected:
//         void filterPlane(const Plane& plane, int32_t) override {
//             if (isReal(plane.type)) visitPlane(plane, [&](auto view) { view.forEachValid([&](auto& value) { ... });
//             });
//         }
//     };
//
// One that looks around sets `window`. One that needs all planes at once, or answers S_FALSE, overrides filterBlock.
// Filtering changes nothing of the filter, as many threads may be in it at once; one that must says so (`IsSerial`).
// Most filters leave pixels as they are that aren't one real number. Those of single values build on value_map.h, which
// is faster than the walk above.
#pragma once

#include <vexa/pixel_filter.h>

#include "filter/filter_at.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/raster_core/block_planes.h"

namespace vexa {

struct FilterWindow {
    int32_t columns = 1, rows = 1;
    int32_t column = 0, row = 0;  // of the cell that is computed

    static FilterWindow centred(int32_t columns, int32_t rows) { return {columns, rows, columns / 2, rows / 2}; }
    bool fits(const Plane& plane) const { return columns <= plane.width && rows <= plane.height; }
};

class BasicFilter : public IPixelFilter, public IFilterAt {
public:
    OBJECT_PART(IPixelFilter, IFilterAt);

    bool IsSerial() override { return false; }
    HRESULT FilterAt(const BlockPlace&, IPixelBlock* block) override { return Filter(block); }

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

protected:
    virtual HRESULT filterBlock(IPixelBlock* block) {
        int32_t band = 0;
        for (const Plane& plane : planesOf(block)) filterPlane(plane, band++);
        return S_OK;
    }
    virtual void filterPlane(const Plane&, int32_t /*band*/) {}

    FilterWindow window;
};

// Setting one of a filter's objects, as all `putref_` operations do.
template<class I> HRESULT hold(Ref<I>& place, I* object) {
    place = Ref<I>(object);
    return S_OK;
}

}  // namespace vexa
