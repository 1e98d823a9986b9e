// Values that everybody finds without being handed them: settings of the calling thread, and objects of the whole
// process.
#pragma once

#include <vexa/automation.h>

namespace vexa {

// Each thread has its own. Class RasterEnvironment.
struct IRasterEnvironment : IUnknown {
    static constexpr Guid iid{"67A6A891-6328-410A-B06C-F838DFC6FBE2"};
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;
    virtual HRESULT SetProperty(BSTR name, VARIANT value) = 0;
    // These two also look at the environment variables of the process, after the settings.
    virtual HRESULT GetBoolProperty(BSTR name, VARIANT* value) = 0;    // S_FALSE when there is none
    virtual HRESULT GetStringProperty(BSTR name, VARIANT* value) = 0;  // a setting comes as it is, a variable as text
    virtual HRESULT RemoveProperty(BSTR name) = 0;
};

// One for all threads, which may call it at the same time. It keeps the raster library loaded until Shutdown. Letter
// case in keys matters. Class SharedRasterProperties.
struct ISharedRasterProperties : IUnknown {
    static constexpr Guid iid{"BEA3CCC1-C383-487F-9A6A-5AA71A61C29A"};
    virtual HRESULT Shutdown() = 0;  // lets all objects go; the class can't be created afterwards
    virtual HRESULT SetProperty(const char16_t* key, IUnknown* value) = 0;
    // S_FALSE, and `value` as it was, when there is none.
    virtual HRESULT GetProperty(const char16_t* key, IUnknown** value) = 0;
    // Whether the object under the key is a property set with a "StatsHistogram".
    virtual HRESULT HasStatsHistogram(const char16_t* key, VARIANT_BOOL* has) = 0;
};

namespace classes {
// Answers IRasterEnvironment.
inline constexpr Guid RasterEnvironment{"FD11A9D1-5E34-4A95-802A-5B9CEC40AF10"};
// Answers ISharedRasterProperties, IClassFactory.
inline constexpr Guid SharedRasterProperties{"1BF25F50-33EB-45A2-9C42-C7E26EAC8837"};
}  // namespace classes

}  // namespace vexa
