// Keeps a persisted object as compressed bytes. Class CompressedObject.
#pragma once

#include <vexa/unknown.h>

namespace vexa {

struct ICompressedObject : IUnknown {
    static constexpr Guid iid{"F26B41BC-1BC0-470D-AF36-13F16C7A727D"};
    virtual HRESULT SetObject(IUnknown* object) = 0;
    virtual HRESULT GetObject(IUnknown** object) = 0;  // a new object at each call
};

namespace classes {
// Answers ICompressedObject.
inline constexpr Guid CompressedObject{"1F244B3F-D913-43F2-91E0-45A1C706FDD1"};
}  // namespace classes

}  // namespace vexa
