/*
 * Implements COM connection points: a container has one point for each event, a point holds the
 * connected listeners, and enumerators walk over both. While an enumerator of connections is in
 * use, removed entries are only marked, so that positions in the list don't shift. They are taken
 * out when the last such enumerator ends, or at once if there is none. The container owns its
 * points, whereas a point has just a plain pointer back, which the container's destructor clears.
 */
#include "common/connection_points.h"

#include "platform/com/give.h"

#include <algorithm>

namespace vexa {
namespace {

struct Connection {
    Ref<IUnknown> sink;
    uint32_t cookie;
    bool isRemoved = false;
};

}  // namespace

class ConnectionPoint final : public Object<ConnectionPoint, IConnectionPoint> {
public:
    ConnectionPoint(IConnectionPointContainer* container, const Guid& event) : container(container), event(event) {}

    HRESULT GetConnectionInterface(Guid* id) override { return give(id, event); }
    HRESULT GetConnectionPointContainer(IConnectionPointContainer** out) override {
        if (!out) return E_POINTER;
        *out = nullptr;
        return container ? give(out, Ref(container)) : E_UNEXPECTED;
    }
    HRESULT Advise(IUnknown* sink, uint32_t* cookie) override {
        if (!sink || !cookie) return E_POINTER;
        *cookie = 0;
        Ref<IUnknown> listener;
        // Asks for the event's own interface, so a listener that lacks it is refused here and not
        // when an event is sent. The query adds the reference that the connection then owns.
        if (failed(sink->QueryInterface(event, reinterpret_cast<void**>(listener.out()))))
            return CONNECT_E_CANNOTCONNECT;
        return guarded([&] {
            // The same listener may connect twice and gets two cookies, such as 100 and 101.
            // Growing the list doesn't disturb enumerators, since they keep an index and no
            // iterator. If push_back throws, the caller's cookie stays 0.
            connections.push_back({std::move(listener), nextCookie});
            *cookie = nextCookie++;
        });
    }
    HRESULT Unadvise(uint32_t cookie) override {
        // Numbers start at 100, and 0 is what Advise leaves behind on failure.
        if (cookie == 0) return E_INVALIDARG;
        const auto found = std::find_if(connections.begin(), connections.end(),
                                        [&](const Connection& c) { return c.cookie == cookie; });
        if (found == connections.end()) return CONNECT_E_NOCONNECTION;
        found->isRemoved = true;
        if (passes == 0) purge();
        return S_OK;
    }
    HRESULT EnumConnections(IEnumConnections** out) override;

    void purge() {
        // Releasing a listener may run any code, including calls to this object. So the connections are taken out of
        // the list first.
        std::vector<Connection> gone;
        // The partition is stable, so the remaining listeners keep their order. `gone` releases
        // its listeners on return, when the list is already in order again.
        const auto kept = std::stable_partition(connections.begin(), connections.end(),
                                                [](const Connection& c) { return !c.isRemoved; });
        std::move(kept, connections.end(), std::back_inserter(gone));
        connections.erase(kept, connections.end());
    }

    // Null after the container's end; clients may hold the connection point longer.
    IConnectionPointContainer* container;
    const Guid event;
    std::vector<Connection> connections;
    // Counts up without being reset, so the cookie of a removed connection doesn't match one made
    // later.
    uint32_t nextCookie = 100;
    int passes = 0;  // number of enumerators in use
};

namespace {

class Connections final : public Object<Connections, IEnumConnections> {
public:
    // Each enumerator, clones included, counts itself in `passes` here and is taken off in
    // lastRelease. An unbalanced count would either keep removed entries for good or shift the
    // list under an enumerator.
    explicit Connections(const Ref<ConnectionPoint>& point, size_t position = 0) : point_(point), nextIndex_(position) {
        ++point_->passes;
    }

    HRESULT Next(uint32_t count, CONNECTDATA* out, uint32_t* fetched) override {
        if (!out || (!fetched && count > 1)) return E_POINTER;
        uint32_t fetchedCount = 0;
        // This is the point's live list and not a copy, so listeners that connect during the
        // enumeration are found too.
        for (const auto& all = point_->connections; fetchedCount < count && nextIndex_ < all.size(); ++nextIndex_) {
            if (all[nextIndex_].isRemoved) continue;
            // The copied Ref is detached, so the caller receives a reference of its own and has to
            // release it.
            out[fetchedCount++] = {Ref(all[nextIndex_].sink).detach(), all[nextIndex_].cookie};
        }
        if (fetched) *fetched = fetchedCount;
        return fetchedCount == count ? S_OK : S_FALSE;
    }
    // Marked entries don't count: with A, a removed B and C, Skip(2) from the start ends behind C.
    HRESULT Skip(uint32_t count) override {
        for (const auto& all = point_->connections; count > 0; ++nextIndex_) {
            if (nextIndex_ >= all.size()) return S_FALSE;
            if (!all[nextIndex_].isRemoved) --count;
        }
        return S_OK;
    }
    HRESULT Reset() override {
        nextIndex_ = 0;
        return S_OK;
    }
    HRESULT Clone(IEnumConnections** copy) override {
        return guarded([&] { return give(copy, make<Connections>(point_, nextIndex_)); });
    }

protected:
    void lastRelease() override {
        // point_ is still held here, which keeps the point alive even if a listener released by
        // purge gives up the last other reference to it.
        if (--point_->passes == 0) point_->purge();
    }

private:
    Ref<ConnectionPoint> point_;
    size_t nextIndex_;
};

// Walks over its own copy of the list, so unlike the enumerator of connections it needs no
// counting, and points added later don't appear.
class ConnectionPoints final : public Object<ConnectionPoints, IEnumConnectionPoints> {
public:
    explicit ConnectionPoints(std::vector<Ref<IConnectionPoint>> points, size_t position = 0)
        : points_(std::move(points)), nextIndex_(position) {}

    HRESULT Next(uint32_t count, IConnectionPoint** out, uint32_t* fetched) override {
        if (!out || !fetched) return E_POINTER;
        std::fill_n(out, count, nullptr);
        if (nextIndex_ >= points_.size()) return S_FALSE;
        for (*fetched = 0; *fetched < count && nextIndex_ < points_.size(); ++nextIndex_)
            give(&out[(*fetched)++], points_[nextIndex_]);
        return S_OK;
    }
    HRESULT Skip(uint32_t count) override {
        nextIndex_ = std::min(points_.size(), nextIndex_ + count);
        return nextIndex_ >= points_.size() ? S_FALSE : S_OK;
    }
    HRESULT Reset() override {
        nextIndex_ = 0;
        return S_OK;
    }
    HRESULT Clone(IEnumConnectionPoints** copy) override {
        return guarded([&] { return give(copy, make<ConnectionPoints>(points_, nextIndex_)); });
    }

private:
    std::vector<Ref<IConnectionPoint>> points_;
    size_t nextIndex_;
};

}  // namespace

// Defined down here because make needs the complete Connections class.
HRESULT ConnectionPoint::EnumConnections(IEnumConnections** out) {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (connections.empty()) return OLE_E_NOCONNECTION;
    return guarded([&] { return give(out, make<Connections>(Ref<ConnectionPoint>(this))); });
}

// An event isn't checked for duplicates; FindConnectionPoint would give the point that was added
// first. The casts from IConnectionPoint in the functions below rely on the points being made
// here.
void ConnectionPointContainer::AddConnectionPoint(const Guid& event) {
    points_.push_back(make<ConnectionPoint>(this, event));
}
ConnectionPointContainer::~ConnectionPointContainer() {
    // From now on, a point that a client still holds answers E_UNEXPECTED when asked for its
    // container.
    for (const auto& point : points_) static_cast<ConnectionPoint&>(*point).container = nullptr;
}

HRESULT ConnectionPointContainer::EnumConnectionPoints(IEnumConnectionPoints** points) {
    if (!points) return E_POINTER;
    *points = nullptr;
    if (points_.empty()) return OLE_E_NOCONNECTION;
    return guarded([&] { return give(points, make<ConnectionPoints>(points_)); });
}

HRESULT ConnectionPointContainer::FindConnectionPoint(const Guid& id, IConnectionPoint** point) {
    if (!point) return E_POINTER;
    *point = nullptr;
    for (const auto& candidate : points_)
        if (static_cast<ConnectionPoint&>(*candidate).event == id) return give(point, candidate);
    return E_NOINTERFACE;
}

}  // namespace vexa
