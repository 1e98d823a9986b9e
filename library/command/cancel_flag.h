// Cancels commands in other processes by a file. The argument "CancelFlag" is its path; the process that made the
// command creates the file when the result is no longer needed.
#pragma once

#include <vexa/job_listeners.h>

#include "command/args.h"
#include "platform/com/activation.h"

namespace vexa {

// Reports the cancel to the calling thread's status object, as long as the listener lives. Null without a "CancelFlag".
inline Ref<ICancelListener> cancelFlagOf(const Args& args) {
    const std::string path = args.text("CancelFlag");
    if (path.empty()) return nullptr;
    const auto file = create<IFileTrackCancel>(classes::FileTrackCancel);
    const auto listener = create<ICancelListener>(classes::CancelListener);
    check(file->put_Path(Bstr(path)));
    check(listener->putref_TrackCancel(file.query<ITrackCancel>().get()));
    return listener;
}

}  // namespace vexa
