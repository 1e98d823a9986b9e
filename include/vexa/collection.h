// Answered by every persisted collection beside its own typed interface, which in turn always begins with
//     get_Count, get_Element (index), Remove (index), RemoveAll, Add, Insert (index; -1 and the count append).
#pragma once

#include <vexa/unknown.h>

namespace vexa {

struct IXMLObjectArrayImpl : IUnknown {
    static constexpr Guid iid{"87EDD101-3431-4518-823D-F62D10CCABF6"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, IUnknown** element) = 0;
    virtual HRESULT Remove(IUnknown* element) = 0;  // S_FALSE when it isn't there
    virtual HRESULT Add(IUnknown* element) = 0;
};

}  // namespace vexa
