// Commands that run elsewhere are stopped by a file: whoever made the command tells its path as "CancelFlag", and makes it when
// nobody wants the result any more.
#pragma once

#include <vexa/job_listeners.h>

#include "command/args.h"
#include "platform/com/activation.h"

namespace vexa {

// As long as it lives the calling thread hears of it, as of any other wish to stop. Null when there is no such path.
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
