// Runs the commands of a generator and hands their results to a function on the calling thread. The order is that of
// the commands, however many workers there are:
//
//     runCommands(commands, {.workers = threads, .cancel = cancel}, [&](CommandResult& result) {
//         save(result.args().number("OID", 0), result.value);
//     });
//
// A batch (MultithreadedCommand) gives a result for each of its commands, unless it wrote them to a file. The first
// failed command, or an exception of the function, ends the run. A cancel is noticed within a second and raises
// E_ABORT. In each case, all workers have stopped when this returns.
//
// A generator that needs results to go on returns E_COMMANDS_IN_FLIGHT until it has enough of them. It mustn't rely on
// how many results there are at a certain call, because that depends on the workers.
#pragma once

#include "command/args.h"

#include <functional>

namespace vexa {

struct CommandResult {
    Ref<IRasterCommand> command;  // the same object that the generator returned
    HRESULT status = S_OK;
    Variant value;

    Args args() const;
    void checkStatus() const;  // raises the command's failure again, with its text
};

struct CommandOptions {
    int32_t workers = 1;              // below 2 the commands run on the calling thread
    Ref<ICommandExecution> executor;  // the caller's own workers, used instead
    Ref<IUnknown> server;             // the host's server object, if any, which may bring further workers
    ITrackCancel* cancel = nullptr;
    int64_t expectedCount = 0;  // the number of results, for progress; 0: the caller reports progress
    std::string message;
    bool failuresToo = false;  // hand failed commands on as results instead of ending the run
    int32_t renewAfter = 0;    // workers are replaced after this many results each; 0: never
    Ref<IPropertySet> finish;  // the argument of "Finish", which runs on every worker at the end, also after failures
};

void runCommands(IRasterCommands* commands, const CommandOptions& options,
                 const std::function<void(CommandResult&)>& take);

// The results of a batch's commands, or the result itself for any other command.
std::vector<CommandResult> GetSubcommandResults(IRasterCommandResult* result);

}  // namespace vexa
