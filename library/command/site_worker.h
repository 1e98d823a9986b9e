// The worker's end of a server site: runs one stored command a request. The site tells of itself through the thread's
// server environment: "DCSessionDir", the folder for what the command writes, and "DCServerLog", which hears of requests that
// fail; the command finds both in its argument. A handler says how its commands run.
#pragma once

#include <vexa/command_messages.h>
#include <vexa/commands.h>

#include "platform/com/object.h"
#include "platform/com/variant.h"

#include <string>

namespace vexa {

class SiteWorker : public IDCMessageHandler {
public:
    OBJECT_PART(IDCMessageHandler);
    HRESULT Handle(IDCRequest* request, IDCResponse* response, ITrackCancel* cancel) override;

protected:
    virtual Variant run(IRasterCommand& command, ITrackCancel* cancel) = 0;
    virtual std::string name() const = 0;  // by which the log calls it

private:
    Variant answer(IDCRequest& request, ITrackCancel* cancel);
    void tell(int32_t level, int32_t code, const std::string& text) const;

    std::string session_;  // kept for requests whose site doesn't tell
    Ref<ILog> log_;        // of the site
};

}  // namespace vexa
