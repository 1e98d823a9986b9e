// The part of an object that hears the status events of the thread that made it, for as long as it lives. The status
// object holds the helpers and not the listener: both can end.
#pragma once

#include <vexa/events.h>

#include "platform/com/activation.h"
#include "platform/com/object.h"

namespace vexa {

struct StatusListener : IRasterStatusEvent, IRasterStatusEvent2 {
    OBJECT_PART(IRasterStatusEvent, IRasterStatusEvent2);

protected:
    // By the constructor of the whole object, `self`, and by its lastRelease.
    void listen(IUnknown* self) {
        status_ = create<IRasterStatus>(classes::RasterStatus);
        first_ = create<IConnectionHelper>(classes::RasterStatusEventHelper);
        second_ = create<IConnectionHelper>(classes::RasterStatusEvent2Helper);
        check(first_->Connect(self, IRasterStatusEvent::iid, status_.get()));
        check(second_->Connect(self, IRasterStatusEvent2::iid, status_.get()));
    }
    void stopListening() {
        if (first_) first_->Disconnect(status_.get());
        if (second_) second_->Disconnect(status_.get());
    }

private:
    Ref<IRasterStatus> status_;
    Ref<IConnectionHelper> first_, second_;
};

}  // namespace vexa
