// Interfaces that every object answers, whatever it does (IUnknown, its class id, its
// errors), and factories of objects.
//
// Interfaces are plain structs of pure virtual functions. The order of declaration is their binary layout, so it must
// not change. Each interface names its id as `iid`. An interface that extends another one declares it as `Base`; a
// query for either id finds it.
#pragma once

#include <vexa/types.h>

namespace vexa {

struct IUnknown {
    static constexpr Guid iid{"00000000-0000-0000-C000-000000000046"};
    virtual HRESULT QueryInterface(const Guid& id, void** out) = 0;
    virtual ULONG AddRef() = 0;
    virtual ULONG Release() = 0;

protected:
    ~IUnknown() = default;  // objects are deleted by Release
};

struct IClassFactory : IUnknown {
    static constexpr Guid iid{"00000001-0000-0000-C000-000000000046"};
    virtual HRESULT CreateInstance(IUnknown* outer, const Guid& id, void** out) = 0;
    virtual HRESULT LockServer(BOOL lock) = 0;
};

// Answered by the factories of classes that keep one object per thread.
struct ISingleton : IUnknown {
    static constexpr Guid iid{"932AB930-A190-11D1-8467-0000F875B9C6"};
    virtual HRESULT ReleaseThreadInstance() = 0;  // lets go of the calling thread's object when nobody else holds it
};

struct IClassID : IUnknown {
    static constexpr Guid iid{"9F9650F1-5F49-4041-BA0F-D10BAFF1D7BC"};
    virtual HRESULT get_ClassID(Guid* classId) = 0;
    virtual HRESULT get_ProgID(BSTR* progId) = 0;
};

struct ISupportErrorInfo : IUnknown {
    static constexpr Guid iid{"DF0B3D60-548F-101B-8E65-08002B2BD119"};
    virtual HRESULT InterfaceSupportsErrorInfo(const Guid& id) = 0;
};

// Describes the calling thread's last failure; see GetErrorInfo in runtime.h.
struct IErrorInfo : IUnknown {
    static constexpr Guid iid{"1CF2B120-547D-101B-8E65-08002B2BD119"};
    virtual HRESULT GetGUID(Guid* interfaceId) = 0;
    virtual HRESULT GetSource(BSTR* source) = 0;
    virtual HRESULT GetDescription(BSTR* text) = 0;
    virtual HRESULT GetHelpFile(BSTR* file) = 0;
    virtual HRESULT GetHelpContext(uint32_t* context) = 0;
};

}  // namespace vexa
