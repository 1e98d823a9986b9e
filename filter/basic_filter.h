// The part that all pixel filters share. A filter writes its arithmetic and nothing around it:
//
//     class Invert final : public Object<Invert, BasicFilter, IInvert> {
//     public:
//         ...
//         void filterPlane(const Plane& plane, int32_t) override {
//             visitPlane(plane, [&](auto view) { view.forEachValid([&](auto& value) { ... }); });
//         }
//     };
//
// A filter that looks around sets `window`. One that needs all planes at once, or answers S_FALSE, overrides filterBlock.
#pragma once

#include <vexa/pixel_filter.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/raster_core/block_planes.h"

namespace vexa {

struct FilterWindow {
    int32_t columns = 1, rows = 1;
    int32_t column = 0, row = 0;  // of the cell that is computed
};

class BasicFilter : public IPixelFilter {
public:
    using Interfaces = Answers<IPixelFilter>;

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

}  // namespace vexa
