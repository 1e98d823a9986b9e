// Makes a class fire events:
//
//     class Status final : public Object<Status, IStatus, ConnectionPointContainer> {
//         Status() { AddConnectionPoint(IStatusEvent::iid); }
//         ... fire<IStatusEvent>([&](IStatusEvent& sink) { sink.Step(n); });
//
// A listener that disconnects during an event is only marked: it is skipped, and removed after the last running event.
// There are no locks, since each object belongs to one thread.
#pragma once

#include <vexa/events.h>

#include "platform/com/object.h"

#include <vector>

namespace vexa {

struct ConnectionPointContainer : IConnectionPointContainer {
    OBJECT_PART(IConnectionPointContainer);

    ~ConnectionPointContainer();

    HRESULT EnumConnectionPoints(IEnumConnectionPoints** points) override;
    HRESULT FindConnectionPoint(const Guid& id, IConnectionPoint** point) override;

protected:
    void AddConnectionPoint(const Guid& event);

    // The listeners that are connected now.
    template<class Event> std::vector<Ref<Event>> listeners() {
        std::vector<Ref<Event>> all;
        fire<Event>([&](Event& sink) { all.emplace_back(&sink); });
        return all;
    }

    // Calls every listener of an event. An exception of one listener is ignored, so that the others are still called.
    template<class Event, class Call> void fire(Call&& call) {
        Ref<IConnectionPoint> point;
        Ref<IEnumConnections> listeners;
        if (failed(FindConnectionPoint(Event::iid, point.out())) || failed(point->EnumConnections(listeners.out())))
            return;
        CONNECTDATA next;
        while (listeners->Next(1, &next, nullptr) == S_OK) {
            const auto sink =
                // Advise asked the listener for exactly this interface.
                Ref<Event>::attach(static_cast<Event*>(next.sink));
            try {
                call(*sink);
            } catch (...) {}
        }
    }

private:
    std::vector<Ref<IConnectionPoint>> points_;
};

}  // namespace vexa
