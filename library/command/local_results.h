// Runs commands without workers: each one on the calling thread, when its result is requested.
#pragma once

#include <vexa/commands.h>

#include "platform/core/progress.h"

namespace vexa {

Ref<IRasterCommandResults3> runHere(IRasterCommands* commands, ITrackCancel* cancel = nullptr);

}  // namespace vexa
