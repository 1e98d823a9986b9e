// The workers of a Dask scheduler, for commands with the option --dask:
//
//     DaskWorkers distant(arguments, {"City.qmd"});  // before the files are opened
//     check(registration->putref_ServerObject(distant.workers()), "choosing workers");
//
// Dask finds a worker for each command, and does lost ones again. This class only talks to a Python program that is
// Dask's client (dask/dask_bridge.py), so neither the library nor this program links anything of it.
#pragma once

#include "host/command.h"
#include "host/interrupt.h"

#include <vexa/dataset.h>
#include <vexa/distant_workers.h>

#include <memory>
#include <optional>

namespace host {

inline constexpr Option daskOption{"--dask", "ADDRESS",
                                   "the scheduler of a Dask cluster, such as tcp://pc1:8786, whose machines help. All "
                                   "need this version of vexa, and have to find the files under the same path. Whoever "
                                   "reaches a scheduler can run programs on its machines, so it belongs into a network "
                                   "that you trust, or needs Dask's settings for TLS"};

class DaskWorkers {
public:
    // `files` are read and written by the commands. Machines that don't have them aren't used; nor, if several commands
    // write into one file, are those that don't see its locks.
    DaskWorkers(const Arguments& arguments, const std::vector<std::string>& files, bool writeTogether = false);
    ~DaskWorkers();  // ends what still runs for this program, on all machines

    // Connects to the scheduler, or raises if none answers. Gives the object for operations and executors, some of which
    // want a name; null without the option.
    vexa::IName* workers();

private:
    class Bridge;
    std::optional<Interrupt> interrupt_;  // a signal mustn't leave files and machines behind
    const std::string address_;
    const std::vector<std::string> files_;
    vexa::Ref<vexa::ISharedFolders> folders_;  // has to outlive the work
    std::vector<std::string> needs_;           // what `vexa serve` checks
    std::unique_ptr<Bridge> bridge_;
};

// What `vexa serve` checks before it takes commands: the mark of a folder (ISharedFolders), or a file behind this word.
inline constexpr std::string_view neededFile = "file:";

}  // namespace host
