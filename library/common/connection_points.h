// The part that makes a class fire events:
//
//     class Status final : public Object<Status, IStatus, ConnectionPointContainer> {
//         Status() { AddConnectionPoint(IStatusEvent::iid); }
//         ... fire<IStatusEvent>([&](IStatusEvent& sink) { sink.Step(n); });
//
// While a pass over the listeners runs, one that leaves is only marked: the pass skips it, and it goes when the last
// pass ends. Nothing is locked, as the objects belong to one thread.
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

    // Those who listen now.
    template<class Event> std::vector<Ref<Event>> listeners() {
        std::vector<Ref<Event>> all;
        fire<Event>([&](Event& sink) { all.emplace_back(&sink); });
        return all;
    }

    // Calls every listener to an event; what one throws is its own trouble and keeps no other from hearing.
    template<class Event, class Call> void fire(Call&& call) {
        Ref<IConnectionPoint> point;
        Ref<IEnumConnections> listeners;
        if (failed(FindConnectionPoint(Event::iid, point.out())) || failed(point->EnumConnections(listeners.out())))
            return;
        CONNECTDATA next;
        while (listeners->Next(1, &next, nullptr) == S_OK) {
            const auto sink =
                Ref<Event>::attach(static_cast<Event*>(next.sink));  // it was asked for this very interface
            try {
                call(*sink);
            } catch (...) {}
        }
    }

private:
    std::vector<Ref<IConnectionPoint>> points_;
};

}  // namespace vexa
