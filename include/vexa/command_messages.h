// Commands as messages between processes: a host that runs workers passes each request to a handler in the worker.
#pragma once

#include <vexa/persist.h>
#include <vexa/site.h>
#include <vexa/track_cancel.h>

namespace vexa {

struct IDCRequest : IUnknown {
    static constexpr Guid iid{"6C0E1B5A-7F0D-4B53-9B0C-2D4E8A91F370"};
    virtual HRESULT get_ID(BSTR* id) = 0;
    virtual HRESULT put_ID(BSTR id) = 0;
    virtual HRESULT get_Body(IStream** body) = 0;  // one stored command
};
struct IDCResponse : IUnknown {
    static constexpr Guid iid{"A1D2F9C4-30B6-4E0F-8D1B-95E7C2B4603D"};
    virtual HRESULT get_Body(IStream** body) = 0;
    virtual HRESULT putref_Body(IStream* body) = 0;
    virtual HRESULT get_Succeeded(int32_t* succeeded) = 0;
    virtual HRESULT put_Succeeded(int32_t succeeded) = 0;
};
// Runs the command in a request. On success the response's body is the command's result as a stored value, with
// all of its objects. After a failure it is a JSON record: "success", "sessionDir", "requestId", "hr", "error".
// Class RasterCommanderHandler.
struct IDCMessageHandler : IUnknown {
    static constexpr Guid iid{"AD6A790A-3EFF-4CE5-A72F-61107BF93925"};
    virtual HRESULT Handle(IDCRequest* request, IDCResponse* response, ITrackCancel* cancel) = 0;
};

// A host's class for the models that functions use for inference, needed by workers of a site. The "InferenceFn" of a
// request describes the model; asking for its parts prepares it. Class InferenceFunction.
struct InferenceDescription : Unused<1> {
    virtual HRESULT put_Description(BSTR text) = 0;
};
struct InferenceModel : Unused<2, InferenceDescription> {
    virtual HRESULT get_Model(IUnknown** model) = 0;
};
struct IInferenceFunction : Unused<3, InferenceModel> {
    static constexpr Guid iid{"5BB82463-495D-4430-9D00-8CDAE42F0DE0"};
    virtual HRESULT get_Function(IUnknown** function) = 0;
};

namespace classes {
inline constexpr Guid InferenceFunction{"870ADD49-13D7-4FD9-8DEE-1D144A20161E"};
// Answers IDCMessageHandler.
inline constexpr Guid RasterCommanderHandler{"0F197690-DA69-4F22-B9D6-87499BE44070"};
}  // namespace classes

}  // namespace vexa
