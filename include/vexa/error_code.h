// Tells which failure the thread's error text (GetErrorInfo) belongs to. A text stays until somebody takes it, so it
// may be older than the failure at hand.
#pragma once

#include <vexa/unknown.h>

namespace vexa {

// Answered by the object that GetErrorInfo gives, unless the host itself has set that object with SetErrorInfo.
struct IErrorCode : IUnknown {
    static constexpr Guid iid{"D99DF015-6C74-4950-B78E-7DC7F29AC818"};
    virtual HRESULT get_Code(HRESULT* code) = 0;
};

}  // namespace vexa
