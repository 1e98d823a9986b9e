// Stores are places where data may lie, as the calling thread knows them: shared folders, raster stores (where outputs
// are written), cloud stores and databases. A store has several names: its path on the site ("/cloudStores/images"),
// its folder or URL, and its GDAL path ("/vsis3/bucket"). All of them lead to the same description. A path belongs to
// the store whose name is its longest prefix.
//
// A description can hold keys and passwords. Callers get them, but they are never written to a log.
#pragma once

#include <vexa/commands.h>
#include <vexa/site.h>
#include <vexa/text_forms.h>

namespace vexa {

// Kinds of stores, combined as bits.
enum StoreKind : int32_t {
    storeFileShare = 0x02,
    storeCloud = 0x04,
    storeRasters = 0x08,  // outputs are written there
    storeTemporary = 0x10,
    storeDatabase = 0x20,
    storeOfSite = 0x40,  // told by the site; Refresh forgets it
};

// An open connection to a cloud store, as hosts provide it.
struct CloudConnectionStore : Unused<8> {
    virtual HRESULT get_Store(IUnknown** store) = 0;  // an ICloudStore
};
struct ICloudConnection : Unused<3, CloudConnectionStore> {
    static constexpr Guid iid{"BB64937E-45A3-44A6-B7E7-019D4007CBCC"};
    virtual HRESULT get_Name(BSTR* name) = 0;
};
struct ICloudStore : Unused<24> {
    static constexpr Guid iid{"D5FFB135-BD89-4287-9156-11138AD32945"};
    virtual HRESULT get_Provider(BSTR* provider) = 0;
    virtual HRESULT get_Info(IJSONObject** info) = 0;
};

// Finds and describes stores. Class RasterStoreHelper, one object per thread; it answers IDataStoreInfos, too. The
// operations that choose a store or folder to write to need a thread that serves a site.
struct IRasterStoreHelper : IUnknown {
    static constexpr Guid iid{"283A6CA6-4B32-4DEA-9FAA-57E629965AFE"};
    // Turns a path within a store into its physical path. Any other name gets a place in a raster store.
    virtual HRESULT ResolvePath(BSTR path, BSTR* physicalPath) = 0;
    virtual HRESULT GetConnectionProperties(BSTR storePath, IPropertySet* properties) = 0;
    virtual HRESULT get_Info(BSTR path, IJSONObject** info) = 0;  // a null `info` only asks whether there is a store
    virtual HRESULT GetDefaultTempFolder(BSTR* folder) = 0;
    virtual HRESULT GetTempFolder(BSTR* folder) = 0;  // a writable one
    virtual HRESULT GetLocalTempFolder(BSTR* folder, BSTR* localFolder) = 0;
    virtual HRESULT GetFileShareRasterStore(BSTR* store) = 0;
    virtual HRESULT RegisterCloudConnection(IUnknown* connection) = 0;  // an ICloudConnection
    virtual HRESULT FindProvider(BSTR idOrPath, int32_t* index) = 0;    // -1 and S_FALSE when there is none
    virtual HRESULT GetProvider(int32_t index, IJSONObject** provider) = 0;
    virtual HRESULT GetProviderId(int32_t index, BSTR* id) = 0;
    virtual HRESULT GetRegionNames(BSTR provider, BSTR* names) = 0;
    // S_FALSE: there is no such region; `endpoint` is that of the first one.
    virtual HRESULT GetRegionEndpoint(int32_t index, BSTR regionOrUrl, BSTR* endpoint) = 0;
    virtual HRESULT GetRegionId(int32_t index, BSTR url, BSTR* id) = 0;
    virtual HRESULT GetProviderIds(BSTR* ids) = 0;
    virtual HRESULT GetProviderOptionNames(BSTR provider, BSTR* names) = 0;
    // Kinds 5 and 10 are tables, placed in a database.
    virtual HRESULT GetStorePath(BSTR name, int32_t kind, BSTR* path) = 0;
    virtual HRESULT GetCloudRasterStore(BSTR* store) = 0;
    virtual HRESULT GetPublicStores(BSTR* list) = 0;
    virtual HRESULT Refresh(int32_t maximumAge) = 0;  // in seconds; younger information is kept
    virtual HRESULT ToCloudStorePath(BSTR path, BSTR* cloudStorePath) = 0;
    virtual HRESULT ToVsiPath(BSTR path, BSTR* vsiPath) = 0;
    virtual HRESULT GetProviderOptions(BSTR provider, IPropertySet** options) = 0;
    virtual HRESULT RegisterInfo(BSTR name, BSTR provider, int32_t kind, IJSONObject* info) = 0;
    virtual HRESULT GetRegionName(BSTR provider, BSTR regionId, BSTR* name) = 0;
    virtual HRESULT GetServerConnection(IUnknown** connection) = 0;
    // Connects to a server site (site.h), whose stores are known from then on.
    virtual HRESULT SetServerConnection(IUnknown* connection) = 0;
    virtual HRESULT IsRegistered(BSTR path) = 0;  // S_FALSE: it isn't
    virtual HRESULT SetKeyedValue(BSTR key1, BSTR key2, BSTR value) = 0;
    virtual HRESULT GetKeyedValue(BSTR key1, BSTR key2, BSTR* value) = 0;
    virtual HRESULT GetClientPath(BSTR path, BSTR platform, BSTR* clientPath) = 0;
    virtual HRESULT GetServerPlatform(BSTR* platform) = 0;
};

inline constexpr HRESULT E_NO_RASTER_STORE = static_cast<HRESULT>(0x8004803B);

}  // namespace vexa
