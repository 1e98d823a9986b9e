/*
 * Takes commands from a list one at a time and runs each within the call that asks for its result.
 * Each request first looks for a cancel, then fetches a command, runs it and wraps its value and
 * status in a result object. A command that fails is still delivered as a result, with the error
 * as its value if it left none; only a cancel by the caller makes the request itself fail.
 * Commands that can execute themselves do so, and the others go by name to a commander that is
 * made at first need and then kept.
 */
#include "command/local_results.h"

#include "command/status_listener.h"
#include "platform/com/activation.h"
#include "platform/com/object.h"
#include "platform/core/pack.h"

namespace vexa {
namespace {

// Connects the caller's cancel object with the thread's status object, which commands ask whether to go on.
class CallersCancel final : public Object<CallersCancel, StatusListener> {
public:
    explicit CallersCancel(Ref<ITrackCancel> cancel) : cancel_(std::move(cancel)) {
        listen(static_cast<IRasterStatusEvent*>(this));
    }
    void lastRelease() override { stopListening(); }

    HRESULT Start(int32_t, int32_t) override { return S_OK; }
    HRESULT Step(int32_t) override { return S_OK; }
    HRESULT Stop() override { return S_OK; }
    HRESULT Title(BSTR) override { return S_OK; }
    HRESULT Message(BSTR) override { return S_OK; }
    // Needs no test for null, because run makes this object only when there is a cancel object.
    HRESULT Continue(VARIANT_BOOL* goOn) override { return cancel_->Continue(goOn); }

private:
    const Ref<ITrackCancel> cancel_;
};

class LocalResults final : public Object<LocalResults, IRasterCommandResults3> {
public:
    LocalResults(IRasterCommands* commands, ITrackCancel* cancel)
        : commands_(commands), cancel_(cancel), status_(cancel) {}

    HRESULT Next(IUnknown** result) override {
        return guarded(result, [&] {
            Ref<IRasterCommandResult> found;
            const HRESULT answer = next(found);
            *result = Ref<IUnknown>(found).detach();
            return answer;
        });
    }
    HRESULT Reserved() override { return E_NOTIMPL; }
    // The number is ignored: the command runs inside this call, which returns when it is done.
    HRESULT NextResult(int32_t, IRasterCommandResult** result) override {
        return guarded(result, [&] {
            Ref<IRasterCommandResult> found;
            const HRESULT answer = next(found);
            *result = found.detach();
            return answer;
        });
    }

private:
    [[noreturn]] static void failAsCancelled() { fail(E_ABORT, "The operation was cancelled."); }
    HRESULT next(Ref<IRasterCommandResult>& result) {
        // Asked before a command is fetched, so a cancel does not use up the next one.
        if (status_.IsCancelled()) failAsCancelled();
        if (!commands_) return S_FALSE;
        Ref<IRasterCommand> command;
        const HRESULT answer = commands_->Next(command.out());
        // The end and a failure both let go of the list. A failure is thus reported once, and
        // later requests get S_FALSE.
        if (answer != S_OK || !command) {
            commands_ = nullptr;
            return answer == S_OK ? S_FALSE : answer;
        }
        Variant value;
        const HRESULT status = run(*command, value);
        // Both must hold: a command that aborts by itself, without a cancel by the caller, is
        // delivered as a failed result like any other.
        if ((status == E_ABORT || status == E_CANCELLED) && status_.IsCancelled()) failAsCancelled();
        std::string reason;
        try {
            check(status);
        } catch (const Failure& failure) {
            reason = failure.text();
            if (value.empty()) value = packError(status, reason);
        }
        result = create<IRasterCommandResult>(classes::RasterCommandResult);
        check(result->Init(command.get(), value, status));
        // Set last, since the calls that build the result could replace the thread's error text.
        setErrorText(status, reason);  // for the caller, who checks the status next
        return S_OK;
    }
    HRESULT run(IRasterCommand& command, Variant& value) {
        // Listens until run returns, so the caller's object is heard during this command only.
        const Ref<CallersCancel> heard = cancel_ ? make<CallersCancel>(cancel_) : nullptr;
        VARIANT_BOOL runsItself = VARIANT_FALSE;
        const auto able = queryAs<IRasterCommand2>(&command);
        if (able) check(able->get_CanExecute(&runsItself));
        if (runsItself) {
            if (const auto asking = able.query<IRasterCommand3>(); asking && cancel_)
                check(asking->putref_TrackCancel(cancel_.get()));
            return able->Execute(value.out());
        }
        Bstr name;
        Variant argument;
        check(command.get_Name(name.out()));
        check(command.get_Argument(argument.out()));
        if (!commander_) commander_ = create<IRasterCommander>(classes::RasterCommander);
        return commander_->Execute(name, argument, value.out());
    }

    Ref<IRasterCommands> commands_;
    const Ref<ITrackCancel> cancel_;
    RasterStatusHelper status_;
    Ref<IRasterCommander> commander_;
};

}  // namespace

Ref<IRasterCommandResults3> runHere(IRasterCommands* commands, ITrackCancel* cancel) {
    return make<LocalResults>(commands, cancel);
}

}  // namespace vexa
