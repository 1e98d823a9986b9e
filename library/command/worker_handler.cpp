/*
 * Runs raster commands that arrive as requests of a server site. Handle has answer load the
 * command from the request's body and put the session folder and the log into its argument; answer
 * then calls run, which the concrete handler supplies. That handler refreshes the data stores,
 * prepares inference and lets the raster commander execute the command. The result returns to
 * Handle, which writes it into the response, or a JSON record if anything failed. log_ and
 * session_ are set in answer and outlast the request, so Handle's closing messages can use them.
 */
#include "command/site_worker.h"

#include <vexa/job_listeners.h>
#include <vexa/stores.h>

#include "command/data_stores.h"
#include "command/gpu_claims.h"
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/core/containers.h"
#include "platform/core/pack.h"
#include "platform/core/server_site.h"
#include "platform/core/stream.h"
#include "platform/core/trace.h"

#include <nlohmann/json.hpp>

#include <optional>

namespace vexa {
namespace {

constexpr HRESULT noSite = static_cast<HRESULT>(0x80048072), noSession = static_cast<HRESULT>(0x80048073);

}  // namespace

HRESULT SiteWorker::Handle(IDCRequest* request, IDCResponse* response, ITrackCancel* cancel) {
    if (!request || !response) return E_POINTER;
    // These are declared outside the try block because the failure record needs them. The id stays
    // empty if reading it is what failed.
    std::string text, id;
    HRESULT code = S_OK;
    try {
        Bstr given;
        check(request->get_ID(given.out()));
        id = given.str();
        const Ref<IBlobStream> body = newMemoryStream();
        StreamWriter(body.get()).variant(answer(*request, cancel));
        check(response->putref_Body(body.get()));
        uint64_t size = 0;
        check(body->GetSize(&size));
        writeLog(100, 300003,
                 "Exiting " + name() + "::Handle with response sized (KB): " + std::to_string(size / 1024));
        return response->put_Succeeded(1);  // last, since everything before may fail
    } catch (const Failure& failure) {
        code = failure.code();
        text = failure.text();
    } catch (const std::exception& other) {
        code = E_FAIL;
        text = other.what();
    }
    // The number of the error is logged only when there is no text.
    writeLog(1, 300001, "Exiting " + name() + "::Handle with error." + (text.empty() ? std::to_string(code) : text));
    return guarded([&] {
        // The code is written as a signed number, so E_FAIL appears as -2147467259. The packed
        // error is binary, hence base64. With `replace`, bytes in the folder or id that aren't
        // UTF-8 are substituted; otherwise dump would throw and the caller would get no record.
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
        // Raised only after the response holds the record, so that the caller gets both the record
        // and the failure code of the call.
        fail(code, text);
    });
}

// insert reports whether the id is new, so the stores are refreshed once for each job: the ids
// "a", "a", "b" cause two refreshes. A missing or empty id causes none.
void SiteWorker::refreshStoresFor(const Variant& job) {
    if (job.type() == VT_BSTR && !job.text().empty() && jobs_.insert(job.text()).second) refreshDataStores();
}

// Levels up to 1 go to the log in any case, higher ones only if they are traced. Until answer has
// found a log, messages are dropped.
void SiteWorker::writeLog(int32_t level, int32_t code, const std::string& text) const {
    if (log_ && (level <= 1 || traces(level))) log_->AddMessage(level, code, Bstr(text));
}

Variant SiteWorker::answer(IDCRequest& request, ITrackCancel* cancel) {
    Ref<IStream> body;
    check(request.get_Body(body.out()));
    if (!body) fail(E_INVALIDARG, "The request is empty.");
    // The stream may stand at its end after it was filled, and loading starts at the current
    // position.
    check(body->Seek(0, IStream::FromStart, nullptr));
    const auto command = LoadObject<IRasterCommand>(body.get());
    if (!command) fail(E_INVALIDARG, "The request holds no command.");

    Ref<IPropertySet> site;
    if (!RunningInServerEnvironment(&site)) fail(noSite, "The worker has no server environment.");
    const Variant log = property(site.get(), "DCServerLog");
    log_ = log.object<ILog>();
    // If the site names no folder, the one from an earlier request remains in use.
    if (const Variant folder = property(site.get(), "DCSessionDir"); !folder.empty()) session_ = folder.text();
    if (session_.empty()) fail(noSession, "The worker has no session folder.");
    // Must be a named variable: it lasts until answer returns and so covers the whole run of the
    // command.
    const HostLog forThis(log_.get());
    writeLog(100, 300002, name() + "::Handle session dir:" + session_);

    // Other success codes pass `check` as well, but only S_OK is taken to mean that there is an
    // argument. An argument that isn't a property set goes on without folder and log.
    if (Variant argument; check(command->get_Argument(argument.out())) == S_OK)
        if (const auto own = argument.object<IPropertySet>()) {
            setProperty(own.get(), "DCSessionDir", session_);
            setProperty(own.get(), "DCServerLog", log);
        }
    return run(*command, cancel);
}

namespace {

// Prepares commands for inference. Each model is loaded once, and only one service of the site may use graphics
// processors.
class Inference {
public:
    void prepare(IPropertySet* arguments) {
        const std::optional<Variant> description = findProperty(arguments, "InferenceFn");
        if (!description) return;
        const std::string text = description->type() == VT_BSTR ? description->text() : "";
        // A description that isn't text skips the loading, but the check for graphics processors
        // below still applies to it.
        if (!text.empty() && !preparedCommands_.contains(text)) {
            const auto function = create<IInferenceFunction>(classes::InferenceFunction);
            Ref<IUnknown> model, whole;
            check(function->put_Description(Bstr(text)));
            // The two results aren't used further; they are requested so that the model is loaded
            // now.
            check(function->get_Model(model.out()));
            check(function->get_Function(whole.out()));
            // Noted only after everything succeeded, so a model that failed to load is tried again
            // with the next command.
            preparedCommands_.insert(text);
        }
        // Asked at the first inference command and then kept, because the answer takes several
        // calls to the site.
        if (!hasGpus_) hasGpus_ = isGpuService();
        const Variant value = property(arguments, "Raster");
        if (*hasGpus_ || value.empty() || value.type() == VT_BSTR) return;
        const auto raster = UnpackObject(value).query<IName>();
        // The raster goes back in the form in which it came: an object as an object, anything else
        // packed again.
        if (raster && withoutGpus(raster.get()))
            setProperty(arguments, "Raster", value.type() == VT_UNKNOWN ? Variant(raster) : PackObject(raster.get()));
    }

private:
    // Compares the id of this service with that of the site's service for graphics processors,
    // without regard to case. If an id, the connection or the service can't be had, the answer is
    // false, and the command then runs without graphics processors.
    static bool isGpuService() {
        Ref<IPropertySet> site, properties;
        RunningInServerEnvironment(&site);
        const Variant ownServiceId = property(site.get(), "ServiceID");
        Ref<IUnknown> connection;
        Ref<ISiteService> service;
        const auto stores = create<IRasterStoreHelper>(classes::RasterStoreHelper);
        if (ownServiceId.type() != VT_BSTR || failed(stores->GetServerConnection(connection.out()))) return false;
        const auto administration = connection.query<ISiteAdministration>();
        if (!administration ||
            failed(administration->GetService(Bstr("System/RasterProcessingGPU"), Bstr("DPServer"), service.out())))
            return false;
        if (!service || failed(service->get_Properties(properties.out()))) return false;
        const Variant known = property(properties.get(), "serviceId");
        return known.type() == VT_BSTR && equalNoCase(known.text(), ownServiceId.text());
    }

    std::set<std::string> preparedCommands_;
    std::optional<bool> hasGpus_;
};

class RasterCommanderHandler final : public Object<RasterCommanderHandler, SiteWorker> {
public:
    static constexpr Guid clsid = classes::RasterCommanderHandler;
    static constexpr auto className = "RasterCommanderHandler";

private:
    std::string name() const override { return className; }
    Variant run(IRasterCommand& command, ITrackCancel* cancel) override {
        Bstr name;
        Variant argument, result;
        check(command.get_Name(name.out()));
        check(command.get_Argument(argument.out()));
        if (const auto own = argument.object<IPropertySet>()) {
            // This comes first, since preparing the inference already unpacks the raster, which
            // may lie in one of the job's stores.
            refreshStoresFor(property(own.get(), "JobID"));
            inference_.prepare(own.get());
        }
        // Connects the cancel flag with the thread's status object, which the command asks.
        Ref<ICancelListener> listener;
        // The listener is declared outside this block because it has to live until Execute has
        // returned. Without a cancel object it stays null.
        if (cancel) {
            listener = create<ICancelListener>(classes::CancelListener);
            check(listener->putref_TrackCancel(cancel));
        }
        check(create<IRasterCommander>(classes::RasterCommander)->Execute(name, argument, result.out()));
        return result;
    }

    // Lives as long as the handler, so later requests reuse what earlier ones prepared.
    Inference inference_;
};
REGISTER_CLASS(RasterCommanderHandler);

}  // namespace
}  // namespace vexa
