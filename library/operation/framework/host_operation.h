// Runs operations that hosts wrote. All that is known of one is its IBellmanOperation: the work on a block is a task, asked for
// in a property set and answered in another, whose words operation.h explains to hosts.
#pragma once

#include <vexa/operation.h>
#include <vexa/ref.h>

#include "operation/framework/block_grid.h"

namespace vexa {

struct HostOptions {
    int32_t workers = 0;              // below 1: the calling thread does all
    Ref<ICommandExecution> executor;  // somebody's own workers instead
    Ref<ILog> log;                    // may be null, as the next one
    ITrackCancel* cancel = nullptr;
};

// How the operation's raster is cut, or the part of it that an extent touches.
BlockGrid gridOf(IBellmanOperation& operation, const Box2* extent);
void runHostOperation(IBellmanOperation& operation, const Box2* extent, const HostOptions& options);

}  // namespace vexa
