/*
 * Runs commands by name for callers of the RasterCommander class. Execute() first takes over the
 * user and the data stores that come with the argument, then looks for a registered handler, and
 * turns to the host's mosaic class if no handler has the name. Commanders count themselves per
 * thread; the last one to go releases the GPUs and empties the cache of open datasets. Two small
 * commands registered at the end, NoOp and Test, do no work on rasters.
 */
#include "command/commander.h"

#include <vexa/memoizer.h>
#include <vexa/mosaic_commands.h>

#include "command/cancel_flag.h"
#include "command/command_list.h"
#include "command/data_stores.h"
#include "command/gpu_claims.h"
#include "command/store_place.h"
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/messages.h"
#include "platform/core/progress.h"
#include "platform/core/server_site.h"

#include <algorithm>
#include <thread>

namespace vexa {
namespace {

using namespace std::chrono_literals;

Ref<IMemoizer> openDatasets() { return create<IMemoizer>(classes::RasterDatasetMemoizer); }

// The thread's open datasets are closed with its last commander, and not with each one, because a command may run other
// commands.
thread_local int commanders = 0;

struct MosaicCommand {
    std::string_view name;
    HRESULT (IMosaicDatasetCommands::*run)(VARIANT argument, VARIANT* result);
};
// Names are compared exactly. A handler registered under one of these names goes first in
// Execute(), but CheckArguments() leaves the name to the host all the same.
constexpr MosaicCommand ofMosaics[] = {
    {"RefreshItemCache", &IMosaicDatasetCommands::RefreshItemCache},
    {"BuildItemCache", &IMosaicDatasetCommands::BuildItemCache},
    {"BuildItemURI", &IMosaicDatasetCommands::BuildItemURI},
    {"GenerateOverviewImage", &IMosaicDatasetCommands::GenerateOverviewImage},
    {"ReplacePaths", &IMosaicDatasetCommands::ReplacePaths},
    {"BuildFootprintsByRadiometry", &IMosaicDatasetCommands::BuildFootprintsByRadiometry},
    {"AnalyzeItems", &IMosaicDatasetCommands::AnalyzeItems},
    {"ConstructUnion", &IMosaicDatasetCommands::ConstructUnion},
    {"BuildSeamlinesInParallel", &IMosaicDatasetCommands::BuildSeamlinesInParallel},
    {"ExportItems", &IMosaicDatasetCommands::ExportItems},
    {"GetSubdatasetNames", &IMosaicDatasetCommands::GetSubdatasetNames},
    {"RemoveMD", &IMosaicDatasetCommands::RemoveMD}};

bool isOfMosaics(std::string_view name) {
    const auto* const found = std::ranges::find(ofMosaics, name, &MosaicCommand::name);
    return found != std::end(ofMosaics);
}

class RasterCommander final : public Object<RasterCommander, IRasterCommander, IRasterCommandList> {
public:
    static constexpr Guid clsid = classes::RasterCommander;
    static constexpr auto className = "RasterCommander";
    static constexpr bool raisesErrors = true;

    RasterCommander() {
        // The destructor takes this back from its own thread's count, so a commander has to be
        // released on the thread that made it.
        ++commanders;
        check(openDatasets()->put_Capacity(20));
    }
    ~RasterCommander() override {
        if (mosaics_) mosaics_->Close();
        if (--commanders > 0) return;
        releaseGpus();
        // A destructor must not let an exception out, which would end the process, so a failure to
        // clear is dropped.
        try {
            check(openDatasets()->Clear());
        } catch (...) {}
    }

    HRESULT Execute(BSTR name, VARIANT argument, VARIANT* result) override {
        if (!result) return E_POINTER;
        return guarded([&] {
            // This reads the argument as the caller passed it. The command itself sees what
            // withRealPaths() returns.
            takeOverSurroundings(Args(argument));
            const Args args(withRealPaths(argument));
            const std::string wanted = bstrToUtf8(name);
            const CommandHandler* const command = CommandHandler::find(wanted);
            const auto* const ofMosaic = std::ranges::find(ofMosaics, wanted, &MosaicCommand::name);
            if (!command && ofMosaic != std::end(ofMosaics)) {
                if (!mosaics_ && !knownClass(classes::MosaicDatasetCommands))
                    fail(E_NOTIMPL, "The command " + wanted + " belongs to hosts with mosaic datasets.");
                if (!mosaics_) mosaics_ = create<IMosaicDatasetCommands>(classes::MosaicDatasetCommands);
                // The mosaic class writes into the caller's result itself, so the handover below
                // isn't needed.
                return (mosaics_.get()->*ofMosaic->run)(args.wholeArgument(), result);
            }
            if (!command) fail(E_INVALID_COMMAND, messageText(message::invalidCommand));
            const Ref<ICancelListener> cancelFlag = cancelFlagOf(args);  // listens until the command has ended
            Variant value;
            const HRESULT status = command->work(args, value);
            if (!value.empty()) {  // a command without an answer leaves the caller's value as it is
                // The old content is freed before it is overwritten, so the caller has to pass an
                // initialized VARIANT. The value is handed over even when the status is a failure.
                VariantClear(result);
                *result = value.detach();
            }
            return status;
        });
    }

    HRESULT get_Commands(IStringArray** names) override {
        return guarded([&] { return give(names, newStringArray(commandNames())); });
    }
    HRESULT get_Arguments(BSTR command, BSTR* arguments) override {
        if (!arguments) return E_POINTER;
        return guarded([&] { return give(arguments, argumentsOf(bstrToUtf8(command))); });
    }
    HRESULT CheckArguments(BSTR command, IPropertySet* arguments) override {
        return guarded([&] {
            const std::string name = bstrToUtf8(command);
            if (isOfMosaics(name)) return;  // the host's own class checks these arguments
            checkArguments(name, arguments);
        });
    }

private:
    // Takes over the user and the stores of the process that made the command.
    static void takeOverSurroundings(const Args& args) {
        Ref<IPropertySet> site;
        if (args.set() && RunningInServerEnvironment(&site)) {
            // Read before the loop changes the site, or the comparison below would find no
            // difference.
            const Variant before = property(site.get(), "OrgAndUserId");
            for (const char* key : {"OrgAndUserId", "requestProperties"})
                if (const Variant value = args.value(key); value.type() == VT_BSTR) setProperty(site.get(), key, value);
            // The known stores depend on the user, so another user's are read anew.
            if (!(property(site.get(), "OrgAndUserId") == before)) refreshDataStores();
        }
        // Stores are taken over outside a server as well.
        takeOverDataStores(args.value(dataStoreInfos));
    }

    Ref<IMosaicDatasetCommands> mosaics_;  // created for the first command on mosaic datasets
};
REGISTER_CLASS(RasterCommander);

HRESULT doNothing(const Args&, Variant&) { return S_OK; }
// The handler's constructor demands at least one text, so a command without arguments gives an
// empty one.
CommandHandler noOp{"NoOp", &doNothing, ""};

// Returns a text after a given time, to try out workers.
HRESULT test(const Args& args, Variant& result) {
    std::string message = args.text("Message");
    // This covers an empty "Message" as well as a missing one.
    if (message.empty()) message = "Hello, World!";
    const auto end = std::chrono::steady_clock::now() +
                     std::chrono::milliseconds(static_cast<int64_t>(args.number("Duration", 10000.0)));
    RasterStatusHelper status;
    for (auto now = std::chrono::steady_clock::now(); now < end; now = std::chrono::steady_clock::now()) {
        if (status.IsCancelled()) return E_ABORT;
        // Short pauses let a cancel be noticed within about 50 ms. A Duration of 120 sleeps about
        // 50, 50 and 20 ms; a Duration of 0 never enters the loop.
        std::this_thread::sleep_for(std::min<std::chrono::steady_clock::duration>(end - now, 50ms));
    }
    result = Variant(message);
    return S_OK;
}
CommandHandler testing{"Test", &test, "[Message:text Duration:number]"};

}  // namespace
}  // namespace vexa
