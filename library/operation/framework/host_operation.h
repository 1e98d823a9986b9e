// Runs operations that hosts implement through IBellmanOperation. The work on a block is a task, described by a
// property set and answered with another one; <vexa/operation.h> documents their properties.
#pragma once

#include <vexa/operation.h>
#include <vexa/ref.h>

#include "operation/framework/block_grid.h"

namespace vexa {

struct HostOptions {
    int32_t workers = 0;              // below 1: the calling thread does all work
    Ref<ICommandExecution> executor;  // replaces own workers
    Ref<ILog> log;                    // may be null, like `cancel`
    ITrackCancel* cancel = nullptr;
};

// The operation's arguments; null if the host doesn't implement get_Arguments.
Ref<IPropertySet> argumentsOf(IBellmanOperation& operation);
// The division into blocks of the operation's raster, or of the part that the extent touches.
BlockGrid gridOf(IBellmanOperation& operation, const Box2* extent);
void runHostOperation(IBellmanOperation& operation, const Box2* extent, const HostOptions& options);

}  // namespace vexa
