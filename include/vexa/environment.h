// Values that are available everywhere without being passed along: settings of the calling thread, and objects
// shared by the whole process.
#pragma once

#include <vexa/automation.h>

namespace vexa {

// Settings of the calling thread. Class RasterEnvironment.
struct IRasterEnvironment : IUnknown {
    static constexpr Guid iid{"67A6A891-6328-410A-B06C-F838DFC6FBE2"};
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;
    virtual HRESULT SetProperty(BSTR name, VARIANT value) = 0;
    // GetBoolProperty and GetStringProperty look among the settings first, then in the process's environment variables.
    virtual HRESULT GetBoolProperty(BSTR name, VARIANT* value) = 0;  // S_FALSE when there is none
    // A setting keeps its type, an environment variable is text.
    virtual HRESULT GetStringProperty(BSTR name, VARIANT* value) = 0;
    virtual HRESULT RemoveProperty(BSTR name) = 0;
};

// Objects shared by all threads, which may call this at the same time. The single instance keeps the raster library
// loaded until Shutdown. Letter case in keys matters. Class SharedRasterProperties.
struct ISharedRasterProperties : IUnknown {
    static constexpr Guid iid{"BEA3CCC1-C383-487F-9A6A-5AA71A61C29A"};
    virtual HRESULT Shutdown() = 0;  // releases all objects; the class can't be created afterwards
    virtual HRESULT SetProperty(const char16_t* key, IUnknown* value) = 0;
    // S_FALSE, with `value` unchanged, when the key holds nothing.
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
