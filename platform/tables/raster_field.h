// The value of a raster field: bytes in the table, and for hosts an object that reads and writes them. Tables only
// store the bytes; the object's class is in platform/mosaic.
#pragma once

#include <vexa/ref.h>
#include <vexa/table.h>

#include "platform/tables/value.h"

namespace vexa {

struct IKeptInRow : IUnknown {
    static constexpr Guid iid{"2B8E3C57-7E0A-4D52-9C1F-64A0D3B58E19"};
    // `row` is the row that the bytes were read from.
    virtual void read(const Ref<IRow>& row, int32_t field, const Blob& bytes) = 0;
    virtual Blob bytes() = 0;
};

}  // namespace vexa
