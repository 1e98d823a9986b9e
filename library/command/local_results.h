// Commands run one by one on the calling thread, each when its result is asked for: what an executor does, without
// workers.
#pragma once

#include <vexa/commands.h>

#include "platform/core/progress.h"

namespace vexa {

Ref<IRasterCommandResults3> runHere(IRasterCommands* commands, ITrackCancel* cancel = nullptr);

}  // namespace vexa
