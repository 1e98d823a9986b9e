// Commands on whole mosaic datasets, which a host's own class carries out. RasterCommander passes them on to it by
// name, and answers E_NOTIMPL when no host has the class.
#pragma once

#include <vexa/automation.h>

namespace vexa {

// Hosts implement it as class MosaicDatasetCommands.
struct IMosaicDatasetCommands : IUnknown {
    static constexpr Guid iid{"FFF54EAD-75F4-4D06-897A-4CE7BA64D6A8"};
    virtual HRESULT Reserved1() { return E_NOTIMPL; }
    virtual HRESULT BuildItemCache(VARIANT argument, VARIANT* result) = 0;
    virtual HRESULT RefreshItemCache(VARIANT argument, VARIANT* result) = 0;
    virtual HRESULT GenerateOverviewImage(VARIANT argument, VARIANT* result) = 0;
    virtual HRESULT BuildItemURI(VARIANT argument, VARIANT* result) = 0;
    virtual HRESULT ReplacePaths(VARIANT argument, VARIANT* result) = 0;
    virtual HRESULT Reserved2() { return E_NOTIMPL; }
    virtual HRESULT BuildFootprintsByRadiometry(VARIANT argument, VARIANT* result) = 0;
    virtual HRESULT AnalyzeItems(VARIANT argument, VARIANT* result) = 0;
    virtual HRESULT Reserved3() { return E_NOTIMPL; }
    virtual HRESULT Reserved4() { return E_NOTIMPL; }
    virtual HRESULT Reserved5() { return E_NOTIMPL; }
    virtual HRESULT ConstructUnion(VARIANT argument, VARIANT* result) = 0;
    virtual HRESULT BuildSeamlinesInParallel(VARIANT argument, VARIANT* result) = 0;
    virtual HRESULT Reserved6() { return E_NOTIMPL; }
    virtual HRESULT ExportItems(VARIANT argument, VARIANT* result) = 0;
    virtual HRESULT GetSubdatasetNames(VARIANT argument, VARIANT* result) = 0;
    virtual HRESULT RemoveMD(VARIANT argument, VARIANT* result) = 0;
    virtual HRESULT Close() = 0;  // called after the last command of a commander
};

namespace classes {
inline constexpr Guid MosaicDatasetCommands{"EC867B5C-7CB7-47D8-855E-43517817C5F5"};
}  // namespace classes

}  // namespace vexa
