// The bar of a caller who has moved it already: a run that is one part of his work goes on from where it stands.
#pragma once

#include <vexa/ref.h>
#include <vexa/track_cancel.h>

namespace vexa {

// What to run with instead: an object that shares out the rest of the bar, or the given one where a bar is still to begin.
Ref<ITrackCancel> withRestOfBar(ITrackCancel* cancel);

}  // namespace vexa
