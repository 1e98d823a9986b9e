// Objects that fire events are connection point containers. Listeners attach with Advise, and detach with the cookie
// that they got. A listener may detach itself or another one while it is being called.
#pragma once

#include <vexa/automation.h>

namespace vexa {

struct CONNECTDATA {
    IUnknown* sink;
    uint32_t cookie;
};

struct IConnectionPointContainer;
struct IEnumConnections : IUnknown {
    static constexpr Guid iid{"B196B287-BAB4-101A-B69C-00AA00341D07"};
    virtual HRESULT Next(uint32_t count, CONNECTDATA* connections, uint32_t* fetched) = 0;
    virtual HRESULT Skip(uint32_t count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IEnumConnections** copy) = 0;
};
struct IConnectionPoint : IUnknown {
    static constexpr Guid iid{"B196B286-BAB4-101A-B69C-00AA00341D07"};
    virtual HRESULT GetConnectionInterface(Guid* id) = 0;
    virtual HRESULT GetConnectionPointContainer(IConnectionPointContainer** container) = 0;
    virtual HRESULT Advise(IUnknown* sink, uint32_t* cookie) = 0;
    virtual HRESULT Unadvise(uint32_t cookie) = 0;
    virtual HRESULT EnumConnections(IEnumConnections** connections) = 0;
};
struct IEnumConnectionPoints : IUnknown {
    static constexpr Guid iid{"B196B285-BAB4-101A-B69C-00AA00341D07"};
    virtual HRESULT Next(uint32_t count, IConnectionPoint** points, uint32_t* fetched) = 0;
    virtual HRESULT Skip(uint32_t count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IEnumConnectionPoints** copy) = 0;
};
struct IConnectionPointContainer : IUnknown {
    static constexpr Guid iid{"B196B284-BAB4-101A-B69C-00AA00341D07"};
    virtual HRESULT EnumConnectionPoints(IEnumConnectionPoints** points) = 0;
    virtual HRESULT FindConnectionPoint(const Guid& id, IConnectionPoint** point) = 0;
};

// Progress of long operations. Each thread has one status object (class RasterStatus), on which all operations of the
// thread fire their events. A listener stops them by S_FALSE, E_ABORT or E_CANCELLED from Step, or by FALSE from Continue.
struct IRasterStatusEvent : IUnknown {
    static constexpr Guid iid{"3424B100-5836-11D4-8D9B-00C04F5B87B2"};
    virtual HRESULT Start(int32_t minimum, int32_t maximum) = 0;
    virtual HRESULT Step(int32_t position) = 0;
    virtual HRESULT Stop() = 0;
};
struct IRasterStatusEvent2 : IUnknown {
    static constexpr Guid iid{"3872F080-B932-4A24-941D-21EC0D43F0B7"};
    virtual HRESULT Title(BSTR text) = 0;
    virtual HRESULT Message(BSTR text) = 0;
    virtual HRESULT Continue(VARIANT_BOOL* goOn) = 0;
};

struct IRasterStatus : IUnknown {
    static constexpr Guid iid{"6C58CB80-5834-11D4-8D9B-00C04F5B87B2"};
    virtual HRESULT FireStart(int32_t minimum, int32_t maximum) = 0;  // S_FALSE while another run is under way
    virtual HRESULT FireStep(int32_t position) = 0;
    virtual HRESULT FireStop() = 0;
};
struct IRasterStatus2 : IUnknown {
    static constexpr Guid iid{"B3B4BCDD-B999-4DBE-8FEC-7BCEDCE6DAF3"};
    virtual HRESULT FireTitle(BSTR text) = 0;
    virtual HRESULT FireMessage(BSTR text) = 0;
    virtual HRESULT FireContinue(VARIANT_BOOL* goOn) = 0;
};
struct IRasterStatus3 : IUnknown {
    static constexpr Guid iid{"01C2B5DD-7586-42A6-984A-342A7A78FE8C"};
    virtual HRESULT put_Suppressed(VARIANT_BOOL suppressed) = 0;
    virtual HRESULT get_Suppressed(VARIANT_BOOL* suppressed) = 0;
};
struct IRasterStatusImpl : IUnknown {
    static constexpr Guid iid{"51C81935-7511-4038-8B20-0C6651F58482"};
    virtual HRESULT get_Idle(VARIANT_BOOL* idle) = 0;
    virtual HRESULT put_Flag(VARIANT_BOOL flag) = 0;
    virtual HRESULT get_Flag(VARIANT_BOOL* flag) = 0;
};

// Fired by raster datasets and workspaces: "CLOSE", "REOPEN", "DELETE", "RENAME_BEGIN" and so on, with the dataset or
// its path.
struct IRasterDataManagementEvents : IUnknown {
    static constexpr Guid iid{"5901C657-D66F-4C40-8976-05B663CB38E2"};
    virtual HRESULT OnEvent(BSTR name, VARIANT value) = 0;
};

// Events of sources outside this library. Their meaning is known only to the source and its listeners: four operations
// with four plain arguments each.
struct IERasterStatus : IUnknown {
    static constexpr Guid iid{"8C1D5A70-95C4-4E3D-9E0B-2C1B64A1D8F3"};
    virtual HRESULT First(intptr_t a, intptr_t b, intptr_t c, intptr_t d) = 0;
    virtual HRESULT Second(intptr_t a, intptr_t b, intptr_t c, intptr_t d) = 0;
    virtual HRESULT Third(intptr_t a, intptr_t b, intptr_t c, intptr_t d) = 0;
    virtual HRESULT Fourth(intptr_t a, intptr_t b, intptr_t c, intptr_t d) = 0;
};

// Passes events on to a target object without holding a reference to it. A direct connection
// would keep both alive for ever.
struct IConnectionHelper : IUnknown {
    static constexpr Guid iid{"DD94E2FF-873B-11D3-9F69-00C04F6BC61A"};
    virtual HRESULT Connect(IUnknown* target, const Guid& eventId, IUnknown* source) = 0;
    virtual HRESULT Disconnect(IUnknown* source) = 0;
    virtual HRESULT get_Target(IUnknown** target) = 0;
    virtual HRESULT ClearTarget() = 0;
};

namespace classes {
// Answers IConnectionPointContainer, IRasterStatus, IRasterStatus2, IRasterStatus3, IRasterStatusImpl.
inline constexpr Guid RasterStatus{"83220700-5844-11D4-8D9B-00C04F5B87B2"};
// Answers IConnectionHelper.
inline constexpr Guid RasterStatusEventHelper{"7131DAC0-5836-11D4-8D9B-00C04F5B87B2"};
// Answers IConnectionHelper.
inline constexpr Guid RasterStatusEvent2Helper{"16C4B0D7-997D-48E1-AB0A-EB5866C4FA37"};
// Answers IConnectionHelper.
inline constexpr Guid ERasterStatusHelper{"B6C1BBA8-3055-4A8C-B1FB-38ADFFB5D56D"};
// Answers IConnectionHelper.
inline constexpr Guid RasterDataManagementEventsHelper{"0F57D4C3-BD86-4F4D-AC8D-0A0754D87C19"};
}  // namespace classes

}  // namespace vexa
