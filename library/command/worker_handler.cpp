#include "command/site_worker.h"

#include <vexa/job_listeners.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/containers.h"
#include "platform/core/pack.h"
#include "platform/core/server_site.h"
#include "platform/core/stream.h"
#include "platform/core/trace.h"

#include <nlohmann/json.hpp>

namespace vexa {
namespace {

constexpr HRESULT noSite = static_cast<HRESULT>(0x80048072), noSession = static_cast<HRESULT>(0x80048073);

}  // namespace

HRESULT SiteWorker::Handle(IDCRequest* request, IDCResponse* response, ITrackCancel* cancel) {
    if (!request || !response) return E_POINTER;
    std::string text, id;
    HRESULT code = S_OK;
    try {
        Bstr name;
        check(request->get_ID(name.out()));
        id = name.str();
        const Ref<IBlobStream> body = newMemoryStream();
        StreamWriter(body.get()).variant(answer(*request, cancel));
        check(response->putref_Body(body.get()));
        return response->put_Succeeded(1);  // last: until here anything may fail
    } catch (const Failure& failure) {
        code = failure.code(), text = failure.text();
    } catch (const std::exception& other) {
        code = E_FAIL, text = other.what();
    }
    return guarded([&] {
        const std::string record = nlohmann::ordered_json{{"success", false},
                                                          {"sessionDir", session_},
                                                          {"requestId", id},
                                                          {"hr", code},
                                                          {"error", base64(packError(code, text).list<uint8_t>())}}
                                       .dump(-1, ' ', false, nlohmann::json::error_handler_t::replace);
        const Ref<IBlobStream> body = newMemoryStream();
        check(body->SetBuffer(reinterpret_cast<const uint8_t*>(record.data()), static_cast<uint32_t>(record.size())));
        check(response->put_Succeeded(0));
        check(response->putref_Body(body.get()));
        fail(code, text);
    });
}

Variant SiteWorker::answer(IDCRequest& request, ITrackCancel* cancel) {
    Ref<IStream> body;
    check(request.get_Body(body.out()));
    if (!body) fail(E_INVALIDARG, "The request is empty.");
    check(body->Seek(0, IStream::FromStart, nullptr));
    const auto command = LoadObject<IRasterCommand>(body.get());
    if (!command) fail(E_INVALIDARG, "The request holds no command.");

    Ref<IPropertySet> site;
    if (!RunningInServerEnvironment(&site)) fail(noSite, "The worker has no server environment.");
    if (const Variant folder = property(site.get(), "DCSessionDir"); !folder.empty()) session_ = folder.text();
    if (session_.empty()) fail(noSession, "The worker has no session folder.");
    const Variant log = property(site.get(), "DCServerLog");
    const HostLog forThis(log.object<ILog>().get());

    if (Variant argument; check(command->get_Argument(argument.out())) == S_OK)
        if (const auto own = argument.object<IPropertySet>()) {
            setProperty(own.get(), "DCSessionDir", session_);
            setProperty(own.get(), "DCServerLog", log);
        }
    return run(*command, cancel);
}

namespace {

class RasterCommanderHandler final : public Object<RasterCommanderHandler, SiteWorker> {
public:
    static constexpr Guid clsid = classes::RasterCommanderHandler;
    static constexpr auto className = "RasterCommanderHandler";

private:
    Variant run(IRasterCommand& command, ITrackCancel* cancel) override {
        Bstr name;
        Variant argument, result;
        check(command.get_Name(name.out()));
        check(command.get_Argument(argument.out()));
        Ref<ICancelListener> listener;  // the command asks the thread's status object
        if (cancel) {
            listener = create<ICancelListener>(classes::CancelListener);
            check(listener->putref_TrackCancel(cancel));
        }
        check(create<IRasterCommander>(classes::RasterCommander)->Execute(name, argument, result.out()));
        return result;
    }
};
REGISTER_CLASS(RasterCommanderHandler);

}  // namespace
}  // namespace vexa
