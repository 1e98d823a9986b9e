// Shares a progress bar that the caller has already moved, for a run that is one of several steps. The run uses the
// remaining part of the bar.
#pragma once

#include <vexa/ref.h>
#include <vexa/track_cancel.h>

namespace vexa {

// Returns a cancel object for the run, which maps its progress to the rest of the bar. If the bar hasn't been started
// yet, returns the given object.
Ref<ITrackCancel> withRestOfBar(ITrackCancel* cancel);

}  // namespace vexa
