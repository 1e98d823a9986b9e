// A worker of a server site, which runs one stored command for each request. The site sets two properties in the
// thread's server environment, and the command gets both in its argument: "DCSessionDir", the folder for the command's
// output, and "DCServerLog", the log for failed requests. A derived class defines how commands run.
#pragma once

#include <vexa/command_messages.h>
#include <vexa/commands.h>

#include "platform/com/object.h"
#include "platform/com/variant.h"

#include <set>
#include <string>

namespace vexa {

class SiteWorker : public IDCMessageHandler {
public:
    OBJECT_PART(IDCMessageHandler);
    HRESULT Handle(IDCRequest* request, IDCResponse* response, ITrackCancel* cancel) override;

protected:
    virtual Variant run(IRasterCommand& command, ITrackCancel* cancel) = 0;
    virtual std::string name() const = 0;  // the worker's name in the log
    // Before a job's first command: looks again for data stores that were registered after this worker started.
    void refreshStoresFor(const Variant& job);

private:
    Variant answer(IDCRequest& request, ITrackCancel* cancel);
    void writeLog(int32_t level, int32_t code, const std::string& text) const;

    std::string session_;  // used for requests without a session folder
    Ref<ILog> log_;        // the site's log
    std::set<std::string> jobs_;
};

}  // namespace vexa
