// Keeps metadata up to date with the data. `IMetadata::Synchronize` of a dataset or a band writes name,
// extent, size, cells, colours and format into its metadata. The elements follow the FGDC Content Standard for
// Digital Geospatial Metadata.
#pragma once

#include <vexa/dataset.h>

namespace vexa {

struct IGeoDataset;
struct ITable;

enum vexaMetadataSyncAction : int32_t {
    SyncAll = 0,      // values from the data replace those written before
    SyncMissing = 1,  // only elements that don't exist yet are written
};

// Answered by the property set that holds the metadata.
struct IMetadataElements : IUnknown {
    static constexpr Guid iid{"121BD4BC-2508-11D3-A641-0008C7D3AE50"};
    virtual HRESULT Reserved1() { return E_NOTIMPL; }
    virtual HRESULT Reserved2() { return E_NOTIMPL; }
    // Writes the element at a path like "spdoinfo/rastinfo/rowcount". S_FALSE when the element stays as it is, because
    // `option` is SyncMissing or `replace` is false.
    virtual HRESULT SetElement(BSTR path, VARIANT value, int32_t reserved, int32_t option, VARIANT_BOOL replace) = 0;
};

struct MetadataSyncPlan {
    int32_t isNeeded = 0;
    int32_t option = SyncAll;  // the `option` for SetElement
};
// Writes the elements that all kinds of data have in common. It works on one document between Plan and Finish.
struct IMetadataSynchronizer : IUnknown {
    static constexpr Guid iid{"7002C8B5-1D00-11D3-A63B-0008C7D3AE50"};
    virtual HRESULT Plan(IPropertySet* metadata, int32_t action, int32_t value, MetadataSyncPlan* plan) = 0;
    virtual HRESULT Finish(IPropertySet* metadata) = 0;
    virtual HRESULT Begin(IPropertySet* metadata) = 0;
    virtual HRESULT WritePlace(IGeoDataset* data, IPropertySet* metadata) = 0;
    virtual HRESULT Reserved1() { return E_NOTIMPL; }
    virtual HRESULT WriteTable(ITable* table, int32_t band, IPropertySet* metadata) = 0;
    virtual HRESULT Reserved2() { return E_NOTIMPL; }
    virtual HRESULT WriteFormat(BSTR path, BSTR format, IPropertySet* metadata) = 0;
};

// Writes the properties "DatasetName", "DatasetLocation", "GeoForm", "NativeForm" and "GeometryType"; S_FALSE for other
// names and for empty values.
struct IMetadataPropertyWriter : IUnknown {
    static constexpr Guid iid{"6A07CA46-9575-4CFC-A0D4-F2C8F9D30569"};
    virtual HRESULT Reserved1() { return E_NOTIMPL; }
    virtual HRESULT Reserved2() { return E_NOTIMPL; }
    virtual HRESULT WriteProperty(IPropertySet* metadata, BSTR name, VARIANT value) = 0;
};
struct IMetadataSyncAction : IUnknown {
    static constexpr Guid iid{"2EE1831F-BFF5-4E48-AED1-EAE8ABA9BDB3"};
    virtual HRESULT put_Action(int32_t action) = 0;
};

namespace classes {
// Answers IMetadataSynchronizer.
inline constexpr Guid MetadataSynchronizer{"7002C8B6-1D00-11D3-A63B-0008C7D3AE50"};
// Answers IMetadataPropertyWriter, IMetadataSyncAction.
inline constexpr Guid MetadataPropertyWriter{"C10124EE-3648-445E-A16B-9D2755FBD690"};
}  // namespace classes

}  // namespace vexa
