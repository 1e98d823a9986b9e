// The margin that has to be read around a block, so that a filter or chain of filters gives the same result whatever
// blocks the raster is read in. For a chain it is the sum over the members, which GetSize doesn't tell.
#pragma once

#include <vexa/pixel_filters.h>
#include <vexa/ref.h>

#include "filter/neighbour_fill.h"

#include <algorithm>

namespace vexa {

struct FilterReach {
    int32_t left = 0, top = 0, right = 0, bottom = 0;
    bool operator==(const FilterReach&) const = default;
};

// Implemented by filters that count pixels. Pixels in the margin belong to other blocks and must not be counted.
struct IFilterMargin : IUnknown {
    static constexpr Guid iid{"3E9B7C52-64A1-4D0F-8B2E-90C5D7A1F386"};
    virtual HRESULT put_Margin(const FilterReach& margin) = 0;
};

inline FilterReach reachOf(IPixelFilter* filter) {
    FilterReach reach;
    if (const auto chain = queryAs<IPixelFilterCollection>(filter)) {
        int32_t count = 0;
        chain->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            Ref<IPixelFilter> member;
            chain->get_Filter(i, member.out());
            const FilterReach more = reachOf(member.get());
            reach = {reach.left + more.left, reach.top + more.top, reach.right + more.right,
                     reach.bottom + more.bottom};
        }
    } else if (filter) {
        int32_t columns = 1, rows = 1, column = 0, row = 0;
        filter->GetSize(&columns, &rows);
        filter->GetCenterPosition(&column, &row);
        reach = {std::max(column, 0), std::max(row, 0), std::max(columns - 1 - column, 0), std::max(rows - 1 - row, 0)};
        if (queryAs<IRasterConvolutionFilter>(filter)) {  // convolution also uses the neighbours of NoData pixels
            const int32_t more = fillReach(std::max({columns, rows, 0}));
            reach = {reach.left + more, reach.top + more, reach.right + more, reach.bottom + more};
        }
    }
    return reach;
}

}  // namespace vexa
