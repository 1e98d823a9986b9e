// The command that runs a task of an operation, and the handler for such commands on the workers of a site.
#include <vexa/operation.h>

#include "command/command_object.h"
#include "command/data_stores.h"
#include "command/new_command.h"
#include "command/site_worker.h"
#include "operation/framework/host_operation.h"
#include "platform/core/containers.h"
#include "platform/core/pack.h"

namespace vexa {
namespace {

// Shared by the command and the handler. The operation may be in the task as an object or
// serialised; a missing task or operation raises E_INVALIDARG.
Ref<IBellmanOperation> operationOf(const Variant& argument) {
    const auto task = argument.object<IPropertySet>();
    if (!task) fail(E_INVALIDARG, "The command has no task.");
    const auto operation = UnpackObject(property(task.get(), "Operation")).query<IBellmanOperation>();
    if (!operation) fail(E_INVALIDARG, "The task has no \"Operation\".");
    return operation;
}

class BellmanCommand final : public MachineCommand<BellmanCommand> {
public:
    static constexpr Guid clsid = classes::BellmanCommand;
    static constexpr auto className = "BellmanCommand";
    static constexpr bool raisesErrors = true;
    static constexpr Versions versions = Versions::from(9);

    // The result is serialised if the task was.
    HRESULT Execute(VARIANT* result) override {
        if (!result) return E_POINTER;
        return guarded([&] {
            const Ref<IBellmanOperation> operation = operationOf(state.argument);
            const Ref<IPropertySet> task =
                copyOfValues(state.argument.object<IPropertySet>().get());  // the original belongs to the caller
            // The tracker goes into the copy, where `runTask` looks it up under this name.
            if (cancel_) setProperty(task.get(), "TrackCancel", Variant(cancel_));
            // Has to precede Operate, so that the stores are in place when the operation opens its
            // data.
            takeOverDataStores(property(task.get(), dataStoreInfos));
            Variant answer;
            const HRESULT code = check(operation->Operate(task.get(), state.id, answer.out()));
            // The operation in the task shows which form the caller uses: a serialised one isn't
            // an object, and then the answer is packed too.
            if (!property(task.get(), "Operation").object()) answer = PackObject(answer.object().get());
            check(give(result, answer));
            // Passes on success codes other than S_OK as well.
            return code;
        });
    }
};
REGISTER_CLASS(BellmanCommand);

class BellmanHandler final : public Object<BellmanHandler, SiteWorker> {
public:
    static constexpr Guid clsid = classes::BellmanHandler;
    static constexpr auto className = "BellmanHandler";

private:
    std::string name() const override { return className; }
    // Sets the tracker first, as Execute copies it into the task, then refreshes the stores for
    // the job, and only then runs the command. The job's ID comes from the operation's arguments,
    // not from the task.
    Variant run(IRasterCommand& command, ITrackCancel* cancel) override {
        const auto runnableCommand = queryAs<IRasterCommand3>(&command);
        if (!runnableCommand) fail(E_FAIL, "The request's command can't run itself.");
        check(runnableCommand->putref_TrackCancel(cancel));
        Variant argument, result;
        check(command.get_Argument(argument.out()));
        refreshStoresFor(property(argumentsOf(*operationOf(argument)).get(), "PX.JobID"));
        check(runnableCommand->Execute(result.out()));
        return result;
    }
};
REGISTER_CLASS(BellmanHandler);

}  // namespace
}  // namespace vexa
