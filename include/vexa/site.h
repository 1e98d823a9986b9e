// Interfaces of a server site, which tells its workers where its data lies and on which machines it runs. A host gives
// the site's object, or a name that opens a connection to it, to IRasterStoreHelper::SetServerConnection.
#pragma once

#include <vexa/text_forms.h>

#include <type_traits>

namespace vexa {

// Placeholders for operations that this system never calls. They keep the operations behind them at their
// places in the binary layout.
template<int count, class Before = IUnknown> struct Unused : Unused<count - 1, Before> {
    using Unused<count - 1, Before>::unused;
    virtual HRESULT unused(std::integral_constant<int, count>, Before*) { return E_NOTIMPL; }
};
template<class Before> struct Unused<0, Before> : Before {};
template<> struct Unused<0, IUnknown> : IUnknown {
    void unused() = delete;  // something for the `using` of the next one to name
};

struct IEnumSite : IUnknown {
    static constexpr Guid iid{"22F74B48-C152-4641-9B76-AB59BF446971"};
    virtual HRESULT Next(IUnknown** item) = 0;  // S_FALSE and null at the end
    virtual HRESULT Reset() = 0;
};

// ---- items of a site: raster stores, file shares, cloud stores and databases

struct SiteItemPath : Unused<5> {
    virtual HRESULT get_Path(BSTR* path) = 0;  // "/cloudStores/images"
};
struct SiteItemClientPath : Unused<1, SiteItemPath> {
    virtual HRESULT get_ClientPath(BSTR* path) = 0;  // the path under which clients reach the same place
};
struct SiteItemProperties : Unused<3, SiteItemClientPath> {
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;  // "path" of a file share
};
struct SiteItemProvider : Unused<1, SiteItemProperties> {
    virtual HRESULT get_Provider(BSTR* provider) = 0;
};
struct ISiteItem : Unused<1, SiteItemProvider> {
    static constexpr Guid iid{"795D3A69-2584-4870-A3ED-EF1AF0D2EE09"};
    virtual HRESULT get_Info(IJSONObject** info) = 0;
};

struct SiteItems : Unused<16> {
    virtual HRESULT GetItems(BSTR path, int32_t mode, IEnumSite** items) = 0;
};
struct ISiteQuery : Unused<53, SiteItems> {
    static constexpr Guid iid{"2E0AAB50-42F9-4893-AFF1-1EABF14FF405"};
    virtual HRESULT GetItemsWith(BSTR path, int32_t mode, IPropertySet* options, IEnumSite** items) = 0;
};

// ---- machines and folders of a site

struct ISiteMachine : IUnknown {
    static constexpr Guid iid{"2A1FCE04-3295-4D9C-8018-5EDDAF382119"};
    virtual HRESULT get_Name(BSTR* name) = 0;
};
struct ISitePlatform : Unused<8> {  // answered by machines
    static constexpr Guid iid{"C0445F7E-124C-487D-A364-6506E3574865"};
    virtual HRESULT get_Platform(BSTR* platform) = 0;
};
struct ISiteFolder : IUnknown {
    static constexpr Guid iid{"4918CDCB-B46F-4C36-A098-D594C2D2C9F5"};
    virtual HRESULT get_Path(BSTR* path) = 0;
};
struct ISiteFolderKind : Unused<10> {  // answered by folders
    static constexpr Guid iid{"F284D482-F71B-4542-9C93-1DC4B7E79881"};
    virtual HRESULT get_Kind(int32_t* kind) = 0;  // 0: for temporary files
};
struct SiteFolders : Unused<5> {
    virtual HRESULT get_Folders(IEnumSite** folders) = 0;
};
struct ISiteService : Unused<6> {
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;  // "serviceId"
};
struct SiteServices : Unused<2, SiteFolders> {
    virtual HRESULT GetService(BSTR, BSTR, ISiteService**) { return E_NOTIMPL; }  // by its name and its type
};
struct ISiteAdministration : Unused<10, SiteServices> {
    static constexpr Guid iid{"01F6DB39-6458-4C12-BCC7-30F1021075E2"};
    virtual HRESULT get_Machines(IEnumSite** machines) = 0;
};

// ---- connections to a site

struct ISiteConnection : Unused<1> {
    static constexpr Guid iid{"2609D396-4C06-4C35-9AE3-DF690ED88506"};
    virtual HRESULT get_Site(IUnknown** site) = 0;
};
struct ISiteConnectionName : Unused<1> {  // answered by names of connections
    static constexpr Guid iid{"298CCE6A-4D86-40EE-8F4A-BEBC419B9A4D"};
    virtual HRESULT get_Properties(IPropertySet** properties) = 0;  // "URL"
};

}  // namespace vexa
