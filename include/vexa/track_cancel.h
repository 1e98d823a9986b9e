// How a host follows and stops a long operation. The host passes in a cancel object and calls Cancel on it, from any
// thread. The object may bring a progress bar, and the host may lend a log for the operation's messages.
#pragma once

#include <vexa/unknown.h>

namespace vexa {

struct IProgressor : IUnknown {
    static constexpr Guid iid{"3141F2F1-38E2-11D1-8809-080009EC732A"};
    virtual HRESULT put_Message(BSTR text) = 0;
    virtual HRESULT get_Message(BSTR* text) = 0;
    virtual HRESULT Step() = 0;
    virtual HRESULT Show() = 0;
    virtual HRESULT Hide() = 0;
};
// A progress bar from MinRange to MaxRange.
struct IStepProgressor : IProgressor {
    using Base = IProgressor;
    static constexpr Guid iid{"CCDAD2C7-8EBC-11D1-8732-0000F8751720"};
    virtual HRESULT put_MinRange(int32_t value) = 0;
    virtual HRESULT get_MinRange(int32_t* value) = 0;
    virtual HRESULT put_MaxRange(int32_t value) = 0;
    virtual HRESULT get_MaxRange(int32_t* value) = 0;
    virtual HRESULT put_StepValue(int32_t value) = 0;
    virtual HRESULT get_StepValue(int32_t* value) = 0;
    virtual HRESULT put_Position(int32_t value) = 0;
    virtual HRESULT get_Position(int32_t* value) = 0;
};

struct ITrackCancel : IUnknown {
    static constexpr Guid iid{"34C20005-4D3C-11D0-92D8-00805F7C28B0"};
    virtual HRESULT Cancel() = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Continue(VARIANT_BOOL* goOn) = 0;           // S_FALSE and VARIANT_FALSE: stop
    virtual HRESULT get_Progressor(IProgressor** progressor) {  // null: there is no progress bar
        return progressor ? *progressor = nullptr, S_OK : E_POINTER;
    }
    virtual HRESULT putref_Progressor(IProgressor*) { return E_NOTIMPL; }
};

// A log that operations write to. Levels: 1 errors, 2 warnings, 3 progress; 100 and 200 details for troubleshooting.
struct ILog : IUnknown {
    static constexpr Guid iid{"44F1FE1D-CCC4-4A5F-977A-233C25A45625"};
    virtual HRESULT AddMessage(int32_t level, int32_t code, BSTR text) = 0;  // code 0: there is only the text
};
struct ILogSupport : IUnknown {
    static constexpr Guid iid{"4F6EE3E2-25D7-4957-B008-3A5E9CE28180"};
    virtual HRESULT putref_Log(IUnknown* log) = 0;
};

// The texts of messages by their numbers. Class MessageManager.
struct IMessageManager : IUnknown {
    static constexpr Guid iid{"A440EC5F-34B5-45B3-BCD1-AE631CF84214"};
    virtual HRESULT GetMessage(int32_t id, BSTR* text) = 0;
};

namespace classes {
// Answers ITrackCancel.
inline constexpr Guid TrackCancel{"EB16E597-B4F7-11D0-865F-0000F8751720"};
// Answers IMessageManager.
inline constexpr Guid MessageManager{"E1A80771-862A-494B-8AED-6D9125F5AFAC"};
}  // namespace classes

}  // namespace vexa
