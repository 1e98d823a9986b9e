// Colours for the values of a band.
#pragma once

#include <vexa/automation.h>

namespace vexa {

struct IRasterColormap : IUnknown {
    static constexpr Guid iid{"7E7E6105-FA34-11D1-8D22-0000F8780535"};
    // Arrays of doubles from 0 to 1, one for each entry.
    virtual HRESULT get_RedValues(VARIANT* values) = 0;
    virtual HRESULT put_RedValues(VARIANT values) = 0;
    virtual HRESULT get_GreenValues(VARIANT* values) = 0;
    virtual HRESULT put_GreenValues(VARIANT values) = 0;
    virtual HRESULT get_BlueValues(VARIANT* values) = 0;
    virtual HRESULT put_BlueValues(VARIANT values) = 0;
    virtual HRESULT get_Colors(
        VARIANT* colors) = 0;  // an array of 32-bit numbers: red in the lowest byte, then green, blue
    virtual HRESULT put_Colors(VARIANT colors) = 0;
};

}  // namespace vexa
