// RasterCommand and RasterCommandResult: the standard command and its result, which can be sent to other processes.
#include "command/command_object.h"
#include "platform/core/containers.h"
#include "platform/core/server_site.h"

namespace vexa {
namespace {

class RasterCommand final : public CommandObject<RasterCommand, IRasterCommand> {
public:
    static constexpr Guid clsid = classes::RasterCommand;
    static constexpr auto className = "RasterCommand";
    static constexpr bool raisesErrors = true;
    static constexpr Versions versions = Versions::from(12);
    using State = CommandState;
    State state;

    // The base call comes first, because the lines after it read `state.argument`. If it fails,
    // `check` leaves the lambda before a property is touched.
    HRESULT Init(BSTR name, int32_t id, VARIANT argument) override {
        return guarded([&] {
            check(CommandObject::Init(name, id, argument));
            // In a site, the identity of the user is sent with the command, if its argument is a property set.
            Ref<IPropertySet> site;
            const auto properties = state.argument.object<IPropertySet>();
            // Outside a server, or with an argument that is no property set, the command stays as
            // the base initialised it. This is a normal case and raises no error.
            if (!RunningInServerEnvironment(&site) || !properties) return;
            // A key is copied if the site has a string for it, and then it replaces an entry of
            // the same name in the argument. A missing value or one of another type leaves the
            // argument's entry as it was.
            for (const char* key : {"OrgAndUserId", "requestProperties"})
                if (const Variant value = property(site.get(), key); value.type() == VT_BSTR)
                    setProperty(properties.get(), key, value);
        });
    }
};
REGISTER_CLASS(RasterCommand);

class RasterCommandResult final : public Object<RasterCommandResult, IRasterCommandResult> {
public:
    static constexpr Guid clsid = classes::RasterCommandResult;
    static constexpr auto className = "RasterCommandResult";
    static constexpr bool raisesErrors = true;

    HRESULT get_Command(IRasterCommand** command) override { return give(command, command_); }
    HRESULT get_Result(VARIANT* result) override { return give(result, result_); }
    HRESULT get_Status(int32_t* status) override { return give(status, status_); }
    // With a failed status, `result` is what `CommandResult::checkStatus` later passes to
    // `LoadErrorInfoFromBlob`.
    HRESULT Init(IRasterCommand* command, VARIANT result, int32_t status) override {
        return guarded([&] {
            command_ = Ref(command);
            status_ = status;
            result_ = Variant(result);
        });
    }

private:
    Ref<IRasterCommand> command_;
    Variant result_;
    // A failure code, so a result that was not initialised can't pass for a successful one.
    int32_t status_ = E_PENDING;
};
REGISTER_CLASS(RasterCommandResult);

}  // namespace
}  // namespace vexa
