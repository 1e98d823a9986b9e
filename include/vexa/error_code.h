// Which failure a thread's error text tells of. A text stays until somebody takes it, so that it may be older than the failure
// at hand.
#pragma once

#include <vexa/unknown.h>

namespace vexa {

// What GetErrorInfo gives answers it, unless the host itself has left that.
struct IErrorCode : IUnknown {
    static constexpr Guid iid{"D99DF015-6C74-4950-B78E-7DC7F29AC818"};
    virtual HRESULT get_Code(HRESULT* code) = 0;
};

}  // namespace vexa
