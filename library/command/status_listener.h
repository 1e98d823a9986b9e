// Base of objects that receive the status events of the thread that made them, for as long as they live. The status
// object refers to a helper and not to the listener, so that there is no cycle of references.
#pragma once

#include <vexa/events.h>

#include "platform/com/activation.h"
#include "platform/com/object.h"

namespace vexa {

struct StatusListener : IRasterStatusEvent, IRasterStatusEvent2 {
    OBJECT_PART(IRasterStatusEvent, IRasterStatusEvent2);

protected:
    // Call this in the constructor of the complete object, `self`, and stopListening in its lastRelease.
    void listen(IUnknown* self) {
        status_ = create<IRasterStatus>(classes::RasterStatus);
        firstConnection_ = create<IConnectionHelper>(classes::RasterStatusEventHelper);
        secondConnection_ = create<IConnectionHelper>(classes::RasterStatusEvent2Helper);
        check(firstConnection_->Connect(self, IRasterStatusEvent::iid, status_.get()));
        check(secondConnection_->Connect(self, IRasterStatusEvent2::iid, status_.get()));
    }
    void stopListening() {
        if (firstConnection_) firstConnection_->Disconnect(status_.get());
        if (secondConnection_) secondConnection_->Disconnect(status_.get());
    }

private:
    Ref<IRasterStatus> status_;
    Ref<IConnectionHelper> firstConnection_, secondConnection_;
};

}  // namespace vexa
