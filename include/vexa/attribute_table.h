// Finds the raster that an attribute table belongs to. Bands register the tables that they give out with the calling
// thread's manager, for as long as the tables live.
#pragma once

#include <vexa/unknown.h>

namespace vexa {

// Answered by the attribute tables of rasters.
struct IRasterTable : IUnknown {
    static constexpr Guid iid{"7ACA3D04-0629-11D2-8D24-0000F8780535"};
    // 1: a field has the value of a row; 0: the row's position is the value.
    virtual HRESULT get_ValueMapping(int32_t* mapping) = 0;
    virtual HRESULT get_ValueFieldIndex(int32_t* index) = 0;
    virtual HRESULT put_ValueFieldIndex(int32_t index) = 0;
};

// Tables are identified by the address of their ITable.
struct IRasterAttributeTableManager : IUnknown {
    static constexpr Guid iid{"D2270488-5946-430E-A1B3-26454A7C1687"};
    virtual HRESULT FindOwner(int64_t table, IUnknown** owner) = 0;  // S_OK and null when no owner is registered
};
struct IRasterAttributeTableManagerImpl : IUnknown {
    static constexpr Guid iid{"9878AB06-1535-4064-8C18-B247A476A3EA"};
    virtual HRESULT Register(int64_t table, IUnknown* owner) = 0;  // replaces an earlier owner
    virtual HRESULT Unregister(int64_t table) = 0;
};

namespace classes {
// Answers IRasterAttributeTableManager, IRasterAttributeTableManagerImpl.
inline constexpr Guid RasterAttributeTableManager{"FE143BF3-8D4E-415A-A7E9-A3AC29AB65A7"};
}  // namespace classes

}  // namespace vexa
