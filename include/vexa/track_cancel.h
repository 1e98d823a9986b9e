// How a host stops a long operation: it hands one of these in and calls Cancel, from whatever thread.
#pragma once

#include <vexa/unknown.h>

namespace vexa {

struct ITrackCancel : IUnknown {
    static constexpr Guid iid{"34C20005-4D3C-11D0-92D8-00805F7C28B0"};
    virtual HRESULT Cancel() = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Continue(VARIANT_BOOL* goOn) = 0;
};

namespace classes {
inline constexpr Guid TrackCancel{"EB16E597-B4F7-11D0-865F-0000F8751720"};
}  // namespace classes

}  // namespace vexa
