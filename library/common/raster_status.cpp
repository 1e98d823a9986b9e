// RasterStatus: the thread's status object, to which long operations report their progress; and helpers that connect
// listeners to it.
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "common/connection_points.h"

namespace vexa {
namespace {

// Tracks whether an operation runs on this thread and passes its reports to two groups of
// listeners: start, step and stop go to IRasterStatusEvent, texts and the question whether to
// continue go to IRasterStatusEvent2.
class RasterStatus final : public Object<RasterStatus, IRasterStatus, IRasterStatus2, IRasterStatus3, IRasterStatusImpl,
                                         ConnectionPointContainer> {
public:
    static constexpr Guid clsid = classes::RasterStatus;
    static constexpr auto className = "RasterStatus";
    static constexpr bool perThread = true;

    RasterStatus() {
        AddConnectionPoint(IRasterStatusEvent::iid);
        AddConnectionPoint(IRasterStatusEvent2::iid);
    }

    HRESULT FireStart(int32_t minimum, int32_t maximum) override {
        if (active_ || isSuppressed_) return S_FALSE;
        // Set before the listeners are called, so that one that tries to start an operation of its
        // own meanwhile gets S_FALSE.
        active_ = true;
        fire<IRasterStatusEvent>([&](IRasterStatusEvent& sink) { sink.Start(minimum, maximum); });
        return S_OK;
    }
    // One listener that returns a cancel suffices, whatever the later ones return. Other failures of listeners are
    // ignored.
    HRESULT FireStep(int32_t position) override {
        if (isSuppressed_) return S_FALSE;
        HRESULT result = S_OK;
        // The list is taken before the first call and holds references, so listeners may connect
        // or disconnect during Step; that affects only later steps.
        for (const auto& sink : listeners<IRasterStatusEvent>()) {
            try {
                const HRESULT answer = sink->Step(position);
                const bool isCancel = answer == E_ABORT || answer == E_CANCELLED;
                // S_FALSE replaces only S_OK, while a cancel replaces anything. S_FALSE,
                // E_CANCELLED, S_OK thus give E_CANCELLED. The loop goes on after a cancel, so
                // that the later listeners hear of the step too.
                if (isCancel || (answer == S_FALSE && result == S_OK)) result = answer;
            } catch (...) {}
        }
        return result;
    }
    HRESULT FireStop() override {
        // Cleared even during a suppression; an operation that began before it would otherwise
        // block later starts.
        active_ = false;
        if (isSuppressed_ != VARIANT_TRUE) fire<IRasterStatusEvent>([](IRasterStatusEvent& sink) { sink.Stop(); });
        return S_OK;
    }

    HRESULT FireTitle(BSTR text) override {
        if (isSuppressed_ != VARIANT_TRUE)
            fire<IRasterStatusEvent2>([&](IRasterStatusEvent2& sink) { sink.Title(text); });
        return S_OK;
    }
    HRESULT FireMessage(BSTR text) override {
        if (isSuppressed_ != VARIANT_TRUE)
            fire<IRasterStatusEvent2>([&](IRasterStatusEvent2& sink) { sink.Message(text); });
        return S_OK;
    }
    HRESULT FireContinue(VARIANT_BOOL* goOn) override {
        if (!goOn) return E_POINTER;
        *goOn = VARIANT_TRUE;
        if (isSuppressed_ == VARIANT_TRUE) return S_OK;
        fire<IRasterStatusEvent2>([&](IRasterStatusEvent2& sink) {
            // A fresh yes for each listener, so one that fails without writing an answer counts as
            // a yes. Since *goOn is only ever lowered here, a later yes can't undo an earlier no.
            VARIANT_BOOL answer = VARIANT_TRUE;
            sink.Continue(&answer);
            if (!answer) *goOn = VARIANT_FALSE;
        });
        return S_OK;
    }

    HRESULT put_Suppressed(VARIANT_BOOL suppressed) override {
        isSuppressed_ = suppressed;
        return S_OK;
    }
    HRESULT get_Suppressed(VARIANT_BOOL* suppressed) override { return give(suppressed, isSuppressed_); }
    // False during a suppression even if no operation runs, because FireStart would be refused
    // then too.
    HRESULT get_Idle(VARIANT_BOOL* idle) override { return give(idle, !isSuppressed_ && !active_); }
    HRESULT put_Flag(VARIANT_BOOL flag) override {
        flag_ = flag;
        return S_OK;
    }
    HRESULT get_Flag(VARIANT_BOOL* flag) override { return give(flag, flag_); }

private:
    VARIANT_BOOL isSuppressed_ = 0, flag_ = 0;
    bool active_ = false;
};
REGISTER_CLASS(RasterStatus);

// Connects to an event source on behalf of an owner and forwards every event. The owner isn't reference-counted, so
// there is no cycle.
template<class Self, class Event> class ConnectionHelper : public Object<Self, IConnectionHelper, Event> {
public:
    HRESULT Connect(IUnknown* target, const Guid& eventId, IUnknown* source) override {
        if (!target || !source) return E_POINTER;
        if (target_) return E_UNEXPECTED;
        const auto container = queryAs<IConnectionPointContainer>(source);
        if (!container) return E_UNEXPECTED;
        Ref<IConnectionPoint> point;
        if (const HRESULT found = container->FindConnectionPoint(eventId, point.out()); failed(found)) return found;
        if constexpr (!requires { Self::eventsOfOthers; })
            // Another interface's calls would be taken for those of Event.
            if (eventId != Event::iid) return E_NOINTERFACE;
        void* owner = nullptr;
        if (failed(target->QueryInterface(eventId, &owner))) return E_NOINTERFACE;
        target_ = static_cast<Event*>(owner);
        // Gives back the reference from QueryInterface at once. target_ is then a bare pointer, so
        // the owner has to call Disconnect or ClearTarget before it goes away.
        target_->Release();
        // Must precede Advise: the point asks this helper for the event interface, and answer
        // grants it only for this id.
        eventId_ = eventId;
        const HRESULT connected = point->Advise(static_cast<IConnectionHelper*>(this), &cookie_);
        // After a failure target_ is reset, or the next Connect would be refused. On success the
        // source's IUnknown is noted, the pointer that identifies an object whichever interface it
        // was reached through.
        if (failed(connected)) target_ = nullptr;
        else source_ = queryAs<IUnknown>(source).get();
        return connected;
    }
    HRESULT Disconnect(IUnknown* source) override {
        if (!source) return E_POINTER;
        if (!target_ || cookie_ == 0 || !source_) return E_UNEXPECTED;
        // Both sides are IUnknown pointers, so the caller may pass any interface of the source it
        // connected to.
        if (queryAs<IUnknown>(source).get() != source_) return E_POINTER;
        const auto container = queryAs<IConnectionPointContainer>(source);
        Ref<IConnectionPoint> point;
        if (const HRESULT found = container ? container->FindConnectionPoint(eventId_, point.out()) : E_UNEXPECTED;
            failed(found))
            return found;
        // Nothing is changed until the point has been found, so a failure above leaves the
        // connection as it was.
        target_ = nullptr;
        source_ = nullptr;
        point->Unadvise(std::exchange(cookie_, 0));  // last, because it may release this helper
        return S_OK;
    }
    HRESULT get_Target(IUnknown** target) override {
        if (!target) return E_POINTER;
        return give(target, queryAs<IUnknown>(target_));
    }
    // Cuts off only the owner: the source still calls the helper, and forward then returns
    // E_UNEXPECTED. Disconnect refuses without a target, so it has to come first if the connection
    // itself is to end.
    HRESULT ClearTarget() override {
        target_ = nullptr;
        return S_OK;
    }

protected:
    // The event interface is available only after Connect, which tells its id.
    void* answer(const Guid& id) override {
        if (id == IConnectionHelper::iid) return static_cast<IConnectionHelper*>(this);
        return eventId_ != Guid{} && id == eventId_ ? static_cast<Event*>(this) : nullptr;
    }
    // Returns the owner's answer unchanged, so an owner can cancel through Step as if it were
    // connected itself. Parameters and Args are deduced separately, because a value may differ in
    // type from the parameter it converts to.
    template<class... Parameters, class... Args>
    HRESULT forward(HRESULT (Event::*operation)(Parameters...), Args... args) {
        return target_ ? (target_->*operation)(args...) : E_UNEXPECTED;
    }
    bool hasTarget() const { return target_ != nullptr; }

private:
    Event* target_ = nullptr;       // not counted, because the owner holds the helper
    const void* source_ = nullptr;  // only compared, as the source may be gone
    // 0 while there is no connection.
    uint32_t cookie_ = 0;
    Guid eventId_;
};

class RasterStatusEventHelper final : public ConnectionHelper<RasterStatusEventHelper, IRasterStatusEvent> {
public:
    static constexpr Guid clsid = classes::RasterStatusEventHelper;
    static constexpr auto className = "RasterStatusEventHelper";
    HRESULT Start(int32_t minimum, int32_t maximum) override {
        return forward(&IRasterStatusEvent::Start, minimum, maximum);
    }
    HRESULT Step(int32_t position) override { return forward(&IRasterStatusEvent::Step, position); }
    HRESULT Stop() override { return forward(&IRasterStatusEvent::Stop); }
};
REGISTER_CLASS(RasterStatusEventHelper);

class RasterStatusEvent2Helper final : public ConnectionHelper<RasterStatusEvent2Helper, IRasterStatusEvent2> {
public:
    static constexpr Guid clsid = classes::RasterStatusEvent2Helper;
    static constexpr auto className = "RasterStatusEvent2Helper";
    HRESULT Title(BSTR text) override { return forward(&IRasterStatusEvent2::Title, text); }
    HRESULT Message(BSTR text) override { return forward(&IRasterStatusEvent2::Message, text); }
    // Without a target goOn stays unwritten, which RasterStatus::FireContinue counts as a yes.
    HRESULT Continue(VARIANT_BOOL* goOn) override { return forward(&IRasterStatusEvent2::Continue, goOn); }
};
REGISTER_CLASS(RasterStatusEvent2Helper);

// Relays by position instead of by name: the source's call of the second method arrives in Second
// and goes to the second method of the owner's interface. It suits event interfaces with up to
// four methods, whose arguments are up to four integers or pointers.
class ERasterStatusHelper final : public ConnectionHelper<ERasterStatusHelper, IERasterStatus> {
public:
    static constexpr Guid clsid = classes::ERasterStatusHelper;
    static constexpr auto className = "ERasterStatusHelper";
    static constexpr bool eventsOfOthers = true;  // Connect accepts any event interface; the caller knows its id
    HRESULT First(intptr_t a, intptr_t b, intptr_t c, intptr_t d) override {
        return forward(&IERasterStatus::First, a, b, c, d);
    }
    HRESULT Second(intptr_t a, intptr_t b, intptr_t c, intptr_t d) override {
        return forward(&IERasterStatus::Second, a, b, c, d);
    }
    HRESULT Third(intptr_t a, intptr_t b, intptr_t c, intptr_t d) override {
        return forward(&IERasterStatus::Third, a, b, c, d);
    }
    HRESULT Fourth(intptr_t a, intptr_t b, intptr_t c, intptr_t d) override {
        return forward(&IERasterStatus::Fourth, a, b, c, d);
    }
};
REGISTER_CLASS(ERasterStatusHelper);

class RasterDataManagementEventsHelper final
    : public ConnectionHelper<RasterDataManagementEventsHelper, IRasterDataManagementEvents> {
public:
    static constexpr Guid clsid = classes::RasterDataManagementEventsHelper;
    static constexpr auto className = "RasterDataManagementEventsHelper";
    HRESULT OnEvent(BSTR name, VARIANT value) override {
        // Answers E_POINTER without a target, where forward alone would answer E_UNEXPECTED.
        return hasTarget() ? forward(&IRasterDataManagementEvents::OnEvent, name, value) : E_POINTER;
    }
};
REGISTER_CLASS(RasterDataManagementEventsHelper);

}  // namespace
}  // namespace vexa
