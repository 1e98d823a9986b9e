// The executor under the class id that programs create for workers of a site. All work is done by the ordinary one.
#include <vexa/distant_workers.h>

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/object.h"

namespace vexa {
namespace {

class DistributedCommandExecutor final : public Object<DistributedCommandExecutor, IDistributedCommandExecutor> {
public:
    static constexpr Guid clsid = classes::DistributedCommandExecutor;
    static constexpr auto className = "DistributedCommandExecutor";

    HRESULT Execute(IRasterCommands* commands, ITrackCancel* cancel, IRasterCommandResults** results) override {
        return executor_->Execute(commands, cancel, results);
    }
    HRESULT Wait(int32_t milliseconds) override { return executor_->Wait(milliseconds); }
    HRESULT TakeResults(IArray** results) override { return executor_->TakeResults(results); }
    HRESULT Cancel() override { return executor_->Cancel(); }

    HRESULT Recycle(HRESULT reason) override { return executor_->Recycle(reason); }
    HRESULT put_InstanceCount(int32_t count) override { return executor_->put_InstanceCount(count); }
    HRESULT put_Option(int32_t) override { return S_OK; }
    HRESULT put_MessageHandler(const Guid&) override { return S_OK; }
    HRESULT putref_Log(ILog*) override { return S_OK; }
    HRESULT putref_Options(IUnknown* options) override { return executor_->putref_Options(options); }

private:
    const Ref<ICommandExecutor> executor_ = create<ICommandExecutor>(classes::CommandExecutor);
};
REGISTER_CLASS(DistributedCommandExecutor);

}  // namespace
}  // namespace vexa
