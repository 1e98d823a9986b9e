// The workers of a Dask scheduler, for commands with the option --dask:
//
//     const DaskWorkers distant(arguments);
//     check(registration->putref_ServerObject(distant.workers()), "choosing workers");
//
// Dask finds a worker for each command, and does lost ones again. This class only talks to a Python program that is
// Dask's client (dask/dask_bridge.py), so neither the library nor this program links anything of it.
#pragma once

#include "host/command.h"

#include <vexa/dataset.h>
#include <vexa/distant_workers.h>

#include <memory>

namespace host {

inline constexpr Option daskOption{"--dask", "ADDRESS",
                                   "the scheduler of a Dask cluster, such as tcp://pc1:8786, whose machines help. All "
                                   "need this version of vexa, and have "
                                   "to find the files under the same path. Whoever reaches a scheduler can run "
                                   "programs on its machines, so it belongs "
                                   "into a network that you trust, or needs Dask's settings for TLS"};

class DaskWorkers {
public:
    // Connects to the scheduler, if the option is there. Raises if none answers.
    explicit DaskWorkers(const Arguments& arguments);
    ~DaskWorkers();  // ends what still runs for this program, on all machines

    // The object for operations and executors, some of which want a name; null without the option.
    vexa::IName* workers() const;

private:
    class Bridge;
    std::unique_ptr<Bridge> bridge_;
};

}  // namespace host
