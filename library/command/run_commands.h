// Runs the commands of a generator and hands on what they answer, in the order of the commands however many workers there
// are, all on the calling thread:
//
//     runCommands(commands, {.workers = threads, .cancel = cancel}, [&](CommandResult& result) {
//         save(result.args().number("OID", 0), result.value);
//     });
//
// Of a batch (MultithreadedCommand) each command has a result of its own, unless it left them in a file. The first failed
// command ends the run with its reason, as does whatever `take` raises; a cancel is heard within a second and raises
// E_ABORT. Either way no worker is at these commands any more.
//
// A generator that learns from results says E_COMMANDS_IN_FLIGHT until it knows enough: how many are there when it is
// asked depends on the workers.
#pragma once

#include "command/args.h"

#include <functional>

namespace vexa {

struct CommandResult {
    Ref<IRasterCommand> command;  // the very one that the generator gave
    HRESULT status = S_OK;
    Variant value;

    Args args() const;
    void checkStatus() const;  // raises the failure as it was raised in the command
};

struct CommandOptions {
    int32_t workers = 1;              // below 2: the commands run on the calling thread
    Ref<ICommandExecution> executor;  // somebody's own workers instead
    ITrackCancel* cancel = nullptr;
    int64_t expected = 0;  // results, to tell progress by; 0: the caller tells it
    std::string message;
    bool failuresToo = false;  // failed commands are results like others
    int32_t renewAfter = 0;    // so many results a worker new ones take over; 0: never
    Ref<IPropertySet> finish;  // "Finish" runs with this at the end, on every worker, whatever happened
};

void runCommands(IRasterCommands* commands, const CommandOptions& options,
                 const std::function<void(CommandResult&)>& take);

// The results of a batch's commands; of any other command its own.
std::vector<CommandResult> GetSubcommandResults(IRasterCommandResult* result);

}  // namespace vexa
