/*
 * Runs commands from a generator, through an executor or in this process, and hands their results
 * to a callback in the order of the commands, whatever order they finish in. `OrderedCommands`
 * stands between the two sides: the executor pulls commands from it, and `Run::run` puts the
 * results in and takes out those whose turn has come. It also keeps what is needed to repeat
 * unanswered commands with new workers. Failures of the generator, of commands and of the run
 * leave as exceptions.
 */
#include "command/run_commands.h"

#include "command/local_results.h"
#include "command/new_command.h"
#include "platform/com/give.h"
#include "platform/com/numbers.h"
#include "platform/com/object.h"
#include "platform/core/messages.h"
#include "platform/core/usable_cores.h"

#include <algorithm>
#include <cstdio>
#include <deque>
#include <exception>

namespace vexa {
namespace {

// Remembers the order of the commands. It hands out no more while too many results wait for an earlier one.
class OrderedCommands final : public Object<OrderedCommands, IRasterCommands> {
public:
    OrderedCommands(IRasterCommands* commands, std::function<size_t()> countWorkers)
        : commands_(commands), countWorkers_(std::move(countWorkers)) {}

    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        // Repeated commands come before the limit below. The result that the others wait for may
        // be among them, and holding it back would stop the run. They still have their places in
        // `order_`, so they aren't added again.
        if (!again_.empty()) {
            const Ref<IRasterCommand> next = std::move(again_.front());
            again_.pop_front();
            return give(command, next);
        }
        // The limit is twice the number of workers, counted afresh when it is exceeded. With 4
        // workers, a ninth waiting result makes this return E_COMMANDS_IN_FLIGHT.
        if (early_ > maxWaiting_ && early_ > (maxWaiting_ = 2 * countWorkers_())) return E_COMMANDS_IN_FLIGHT;
        if (failure_) return S_FALSE;
        return guarded([&] {
            Ref<IRasterCommand> nextCommand;
            const HRESULT answer = commands_->Next(nextCommand.out());
            // The three excepted codes are passed on to the caller. Another failure is kept for
            // `checkEnd` and looks like the end of the commands here, so that the run can still
            // deliver what came before.
            if (failed(answer) && answer != E_COMMANDS_IN_FLIGHT && answer != E_ABORT && answer != E_CANCELLED) {
                try {
                    check(answer);
                } catch (const Failure&) {
                    failure_ = std::current_exception();
                }
                return S_FALSE;
            }
            // S_OK without a command counts as the end too.
            if (answer != S_OK || !nextCommand) return answer == S_OK ? S_FALSE : answer;
            order_.push_back({nextCommand, nullptr});
            return give(command, nextCommand);
        });
    }

    // Finds the command by object identity, among the places without a result. A second result for
    // a command that was handed out once is thus an error.
    void put(Ref<IRasterCommandResult> result) {
        Ref<IRasterCommand> command;
        check(result->get_Command(command.out()));
        const auto place = std::ranges::find_if(
            order_, [&](const Place& at) { return !at.result && sameObject(at.command.get(), command.get()); });
        if (place == order_.end()) fail(E_UNEXPECTED, "A result belongs to no command of this run.");
        place->result = std::move(result);
        ++early_;
    }
    // For commands A, B and C, a result of C alone gives null. After A arrives, A is taken; after
    // B arrives, B and C follow in one go.
    Ref<IRasterCommandResult> take() {  // null while the next result in order is missing
        if (order_.empty() || !order_.front().result) return nullptr;
        Ref<IRasterCommandResult> result = std::move(order_.front().result);
        order_.pop_front();
        --early_;
        return result;
    }

    void giveAgain() {  // hands out all commands again that have no result yet
        // Commands left from an earlier repeat still have no result and are found again in
        // `order_`. Without clearing, they would run twice.
        again_.clear();
        for (const Place& place : order_)
            if (!place.result) again_.push_back(place.command);
    }
    bool isDone() const { return order_.empty(); }
    void checkEnd() const {
        if (failure_) std::rethrow_exception(failure_);
    }

private:
    struct Place {
        Ref<IRasterCommand> command;
        Ref<IRasterCommandResult> result;
    };
    const Ref<IRasterCommands> commands_;
    const std::function<size_t()> countWorkers_;  // machines may join later
    size_t maxWaiting_ = 0;
    std::deque<Place> order_;
    std::deque<Ref<IRasterCommand>> again_;
    std::exception_ptr failure_;  // the generator's failure; results of earlier commands are still handed on
    size_t early_ = 0;
};

// Gives its command once. The exchange leaves null behind, so the next call reports the end.
class OneCommand final : public Object<OneCommand, IRasterCommands> {
public:
    explicit OneCommand(Ref<IRasterCommand> command) : command_(std::move(command)) {}
    HRESULT Next(IRasterCommand** command) override {
        return command_ ? give(command, std::exchange(command_, nullptr)) : S_FALSE;
    }

private:
    Ref<IRasterCommand> command_;
};

// Holds the executor for one run. The options are kept by reference and must outlive this object,
// since the destructor reads them as well.
class Run {
public:
    explicit Run(const CommandOptions& options) : options_(options), executor_(options.executor) {
        // Own workers are made if the caller brought no executor and asks for more than one worker
        // or a server. Otherwise `executor_` stays null and `start` uses `runHere`.
        if (!executor_ && (options.workers > 1 || options.server)) executor_ = ownWorkers();
    }
    ~Run() {
        if (!options_.finish) return;
        try {
            // Runs after a failed or cancelled run too, and therefore passes no cancel tracker,
            // which could stop this command as well.
            const auto last = start(make<OneCommand>(newCommand("Finish", 0, Variant(options_.finish))).get(), nullptr);
            for (Ref<IUnknown> result; check(last->Next(result.out())) == S_OK;) {}
        } catch (const std::exception&) {}  // the workers close everything when they end
    }

    void run(IRasterCommands* commands, const std::function<void(CommandResult&)>& take) {
        RasterStatusHelper status(options_.cancel);
        if (options_.expectedCount > 0) status.FireStart(options_.expectedCount, options_.message);
        const auto orderedCommands = make<OrderedCommands>(commands, [this] { return static_cast<size_t>(workers()); });
        // `renewAfter` counts per worker: 100 with 4 workers means 400 results. Zero or less turns
        // renewal off.
        const int64_t lifetime = int64_t{std::max(0, options_.renewAfter)} * std::max(options_.workers, 1);
        int64_t finishedCount = 0;
        try {
            auto results = start(orderedCommands.get(), options_.cancel);
            for (Ref<IUnknown> nextResult;;) {
                const HRESULT answer = results->Next(nextResult.out());
                // Tested before `check`, which would throw because this is a failure code. The
                // unanswered commands are queued before `start`, as the new executor may ask for
                // commands at once.
                if (answer == needsNewWorkers) {
                    executor_ = ownWorkers();
                    orderedCommands->giveAgain();
                    results = start(orderedCommands.get(), options_.cancel);
                    continue;
                }
                if (check(answer) != S_OK) break;
                orderedCommands->put(nextResult.query<IRasterCommandResult>());
                // Asked for anew with each result, because `executor_` may have been replaced
                // since the last one.
                if (const auto runner = executor_.query<ICommandRunner>();
                    runner && lifetime > 0 && ++finishedCount % lifetime == 0)
                    check(runner->Recycle(needsNewWorkers));
                // One arriving result can release several that were waiting behind it.
                while (const auto result = orderedCommands->take()) {
                    for (CommandResult& one : GetSubcommandResults(result.get())) {
                        // Unless the caller wants failures too, the first failed part throws here
                        // and ends the run.
                        if (!options_.failuresToo) one.checkStatus();
                        take(one);
                    }
                    status.FireSteps();
                }
            }
            // Results can end while commands are unanswered. Without this test, such a run would
            // look complete.
            if (!orderedCommands->isDone()) fail(E_UNEXPECTED, "Some commands have no result.");
            orderedCommands->checkEnd();
        } catch (...) {
            if (executor_) executor_->Cancel();  // waits for workers that are still busy with these commands
            throw;
        }
    }

private:
    // A host's executor returns this code when it can't go on. With this library's executor, the code means that the
    // workers have reached `renewAfter`.
    static constexpr auto needsNewWorkers = static_cast<HRESULT>(0x8004805A);

    Ref<ICommandExecution> ownWorkers() const {
        const auto own = create<ICommandExecutor>(classes::CommandExecutor);
        check(own->put_InstanceCount(std::max(options_.workers, 1)));
        check(own->putref_Options(options_.server.get()));
        return own;
    }
    Ref<IRasterCommandResults> start(IRasterCommands* commands, ITrackCancel* cancel) {
        if (!executor_) return runHere(commands, cancel);
        Ref<IRasterCommandResults> results;
        check(executor_->Execute(commands, cancel, results.out()));
        return results;
    }
    // Falls back to the usable cores if the executor can't tell its workers. At least 1 is
    // returned, so the limit in `OrderedCommands` is 2 or more.
    int32_t workers() const {
        auto count = static_cast<int32_t>(usableCores());
        if (const auto told = executor_.query<ICommandExecutor>()) check(told->get_WorkerCount(&count));
        return std::max(count, 1);
    }

    const CommandOptions& options_;
    Ref<ICommandExecution> executor_;
};

}  // namespace

Args CommandResult::args() const {
    Variant argument;
    check(command->get_Argument(argument.out()));
    return Args(argument);
}

void CommandResult::checkStatus() const {
    if (!failed(status)) return;
    Bstr name;
    int32_t id = 0;
    check(command->get_Name(name.out()));
    check(command->get_ID(&id));
    std::string reason;
    try {
        // Restores the error information that came with the result, so that `check` throws a
        // failure with the original text.
        LoadErrorInfoFromBlob(value);
        check(status);
    } catch (const Failure& failure) {
        reason = failure.text();
    }
    char code[16];
    std::snprintf(code, sizeof code, "0x%08X", static_cast<unsigned>(status));
    // The reason is the first text that isn't empty: the restored one, the message for the code,
    // or the code in hexadecimal.
    if (reason.empty()) reason = errorMessage(status);
    if (reason.empty()) reason = code;
    fail(status, "Failed to execute raster command: " + name.str() + " (ID = " + numberText(id) + "). " + reason);
}

std::vector<CommandResult> GetSubcommandResults(IRasterCommandResult* result) {
    CommandResult whole;
    check(result->get_Command(whole.command.out()));
    check(result->get_Status(&whole.status));
    check(result->get_Result(whole.value.out()));
    const auto records = whole.value.object<IVariantArray>();
    // Both signs are needed, since an ordinary command may have an array as its value. Without
    // them, the result is returned whole, as a list of one.
    if (!records || !whole.command.query<IMultithreadedCommand>()) return {std::move(whole)};
    std::vector<CommandResult> results;
    for (const Variant& element : elementsOf(records.get())) {
        const auto record = element.object<IPropertySet>();
        // A record without a status counts as successful.
        results.push_back({property(record.get(), "Command").object<IRasterCommand>(),
                           property(record.get(), "Status", S_OK), property(record.get(), "Value")});
    }
    return results;
}

void runCommands(IRasterCommands* commands, const CommandOptions& options,
                 const std::function<void(CommandResult&)>& take) {
    if (!commands) fail(E_INVALIDARG, "There are no commands to run.");
    try {
        // `Run` is a temporary, so its destructor has sent the finishing command before the
        // handler below starts.
        Run(options).run(commands, take);
    } catch (const Failure& failure) {
        // Both codes for cancelling become E_ABORT, so callers have one to test for. Other
        // failures pass unchanged.
        if (failure.code() != E_CANCELLED && failure.code() != E_ABORT) throw;
        fail(E_ABORT, failure.text().empty() ? "The operation was cancelled." : failure.text());
    }
}

}  // namespace vexa
