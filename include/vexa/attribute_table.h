// Whose attribute table is it? Bands enter the tables that they give out with the calling thread's manager, for as long
// as these live.
#pragma once

#include <vexa/unknown.h>

namespace vexa {

// A table is known by the address of its ITable.
struct IRasterAttributeTableManager : IUnknown {
    static constexpr Guid iid{"D2270488-5946-430E-A1B3-26454A7C1687"};
    virtual HRESULT FindOwner(int64_t table, IUnknown** owner) = 0;  // S_OK and null when nobody told
};
struct IRasterAttributeTableManagerImpl : IUnknown {
    static constexpr Guid iid{"9878AB06-1535-4064-8C18-B247A476A3EA"};
    virtual HRESULT Register(int64_t table, IUnknown* owner) = 0;  // in place of an earlier owner
    virtual HRESULT Unregister(int64_t table) = 0;
};

namespace classes {
inline constexpr Guid RasterAttributeTableManager{"FE143BF3-8D4E-415A-A7E9-A3AC29AB65A7"};
}

}  // namespace vexa
