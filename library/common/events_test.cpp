/*
 * Tests the path of events from a source through its connection points to the listeners, and the
 * progress reports built on it. One recording Listener serves both event interfaces; a test sets
 * its answer or a callback to provoke cancelling, exceptions, reentrant calls or slow hosts, and
 * then looks at its story. The status object belongs to the thread, so a listener or a suppression
 * left behind by one test would reach the next.
 */
#include "platform/com/activation.h"
#include "platform/com/text.h"
#include "platform/core/progress.h"
#include "common/connection_points.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <random>
#include <thread>

namespace vexa {
namespace {

class Listener final : public Object<Listener, IRasterStatusEvent, IRasterStatusEvent2> {
public:
    HRESULT Start(int32_t, int32_t) override { return heard("start"); }
    HRESULT Step(int32_t position) override { return heard("step " + std::to_string(position)); }
    HRESULT Stop() override { return heard("stop"); }
    HRESULT Title(BSTR) override { return heard("title"); }
    HRESULT Message(BSTR text) override { return heard("message " + bstrToUtf8(text)); }
    HRESULT Continue(VARIANT_BOOL* goOn) override {
        *goOn = continues ? VARIANT_TRUE : VARIANT_FALSE;
        return heard("continue");
    }
    // Records the call before the callback runs, so that it counts even if whenCalled throws, and
    // a callback that reads story already finds its own call there.
    HRESULT heard(std::string what) {
        story.push_back(std::move(what));
        if (whenCalled) whenCalled();
        return answer;
    }
    std::vector<std::string> story;
    std::function<void()> whenCalled;
    HRESULT answer = S_OK;
    bool continues = true;
};

template<class Event> Ref<IConnectionPoint> pointOf(const Ref<IRasterStatus>& status) {
    Ref<IConnectionPoint> point;
    status.query<IConnectionPointContainer>()->FindConnectionPoint(Event::iid, point.out());
    return point;
}

// The listener is handed over as IRasterStatusEvent even if the point serves the other interface,
// because the point asks it for the interface of its own event.
uint32_t listen(const Ref<IConnectionPoint>& point, const Ref<Listener>& listener) {
    uint32_t cookie = 0;
    EXPECT_EQ(point->Advise(Ref<IRasterStatusEvent>(listener).get(), &cookie), S_OK);
    return cookie;
}

// Compares the connection point with a map from cookie to listener; the fixed seed makes a failure
// repeatable. Since cookies must rise, the order of the map is also the order of connection, which
// predicts who is still called after a disconnect.
TEST(ConnectionPoints, BehaveLikeAPlainList) {
    const auto status = create<IRasterStatus>(classes::RasterStatus);
    const auto point = pointOf<IRasterStatusEvent>(status);
    std::minstd_rand random(7);
    std::map<uint32_t, Ref<Listener>> model;
    uint32_t last = 99;
    for (int round = 0; round < 2000; ++round) {
        // Takes a remainder by the model's size, so it may run only if the model isn't empty; the
        // first branch below sees to that.
        const auto any = [&] { return std::next(model.begin(), static_cast<long>(random() % model.size())); };
        if (model.empty() || random() % 3 == 0) {
            const Ref<Listener> listener = make<Listener>();
            const uint32_t cookie = listen(point, listener);
            EXPECT_GT(cookie, last);
            last = cookie;
            model[cookie] = listener;
        } else if (random() % 2) {
            const auto gone = any();
            EXPECT_EQ(point->Unadvise(gone->first), S_OK);
            EXPECT_EQ(point->Unadvise(gone->first), CONNECT_E_NOCONNECTION);
            model.erase(gone);
        } else {
            // A listener disconnects another one while it is called. If that one comes later in the order, it isn't
            // called any more.
            const auto caller = any(), gone = any();
            const uint32_t callerCookie = caller->first, goneCookie = gone->first;
            // Keeps the listener alive after the model drops it, so that its count can be read. A
            // count of 1 then means that the connection point has let go as well.
            const Ref<Listener> sentAway = gone->second;
            caller->second->whenCalled = [&] { EXPECT_EQ(point->Unadvise(goneCookie), S_OK); };
            status->FireStart(0, 1);
            for (const auto& [cookie, listener] : model) {
                // If 105 sends away 107, 107 has heard nothing. If 105 sends away 103, 103 was
                // called before and has one entry. A listener that sends itself away also has one,
                // because it is disconnected during its own call.
                EXPECT_EQ(listener->story.size(), cookie == goneCookie && cookie > callerCookie ? 0u : 1u);
                listener->story.clear();
                listener->whenCalled = nullptr;
            }
            model.erase(goneCookie);
            EXPECT_EQ(sentAway->references(), 1u) << "let go when the pass ended";
            // Without it the operation would stay active, and FireStart would be refused in the
            // next round.
            status->FireStop();
            for (const auto& [cookie, listener] : model) listener->story.clear();
        }
    }
    for (const auto& [cookie, listener] : model) point->Unadvise(cookie);
    Ref<IEnumConnections> none;
    EXPECT_EQ(point->EnumConnections(none.out()), OLE_E_NOCONNECTION);
}

TEST(ConnectionPoints, OutliveTheirOwnerAndListenersThatThrow) {
    struct Source final : Object<Source, ConnectionPointContainer> {
        Source() { AddConnectionPoint(IRasterStatusEvent::iid); }
        using ConnectionPointContainer::fire;
    };
    Ref<Source> source = make<Source>();
    Ref<IConnectionPoint> point;
    ASSERT_EQ(source->FindConnectionPoint(IRasterStatusEvent::iid, point.out()), S_OK);
    const Ref<Listener> first = make<Listener>(), second = make<Listener>();
    // The listener that throws is connected first, so the second one hears the stop only if the
    // exception is caught inside the loop.
    first->whenCalled = [] { throw std::runtime_error("a host's own trouble"); };
    listen(point, first);
    listen(point, second);
    source->fire<IRasterStatusEvent>([](IRasterStatusEvent& sink) { sink.Stop(); });
    EXPECT_EQ(second->story, std::vector<std::string>{"stop"});

    Ref<IConnectionPointContainer> owner;
    EXPECT_EQ(point->GetConnectionPointContainer(owner.out()), S_OK);
    EXPECT_TRUE(sameObject(owner.get(), source.get()));
    // Both references have to go, since GetConnectionPointContainer handed out a counted one. The
    // point doesn't keep its container alive and reports E_UNEXPECTED once it is gone.
    owner = nullptr;
    source = nullptr;
    EXPECT_EQ(point->GetConnectionPointContainer(owner.out()), E_UNEXPECTED);
    point = nullptr;
    EXPECT_EQ(second->references(), 1u);
}

TEST(RasterStatus, StopsWhenAnybodySaysSo) {
    const auto status = create<IRasterStatus>(classes::RasterStatus);
    const auto steps = pointOf<IRasterStatusEvent>(status), texts = pointOf<IRasterStatusEvent2>(status);
    const Ref<Listener> one = make<Listener>(), two = make<Listener>();
    std::vector<uint32_t> cookies{listen(steps, one), listen(steps, two)};
    // The listeners answer in the order in which they connected. A cancel wins on either side of
    // S_FALSE, S_FALSE wins over S_OK, and E_FAIL counts as no answer, so E_FAIL with S_OK gives
    // S_OK.
    struct {
        HRESULT first, second, result;
    } answers[] = {{S_OK, S_OK, S_OK},
                   {S_FALSE, S_OK, S_FALSE},
                   {E_ABORT, S_FALSE, E_ABORT},
                   {S_FALSE, E_ABORT, E_ABORT},
                   {E_FAIL, S_OK, S_OK},
                   {E_ABORT, E_FAIL, E_ABORT},
                   {E_CANCELLED, S_FALSE, E_CANCELLED}};
    for (const auto& [first, second, result] : answers) {
        one->answer = first;
        two->answer = second;
        EXPECT_EQ(status->FireStep(1), result);
    }
    uint32_t cookie1 = listen(texts, one), cookie2 = listen(texts, two);
    one->continues = false;
    VARIANT_BOOL goOn = VARIANT_TRUE;
    EXPECT_EQ(status.query<IRasterStatus2>()->FireContinue(&goOn), S_OK);
    EXPECT_EQ(goOn, VARIANT_FALSE);
    for (uint32_t cookie : cookies) steps->Unadvise(cookie);
    texts->Unadvise(cookie1);
    texts->Unadvise(cookie2);
}

TEST(RasterStatus, RunsOnceAtATimeAndCanBeSilenced) {
    const auto status = create<IRasterStatus>(classes::RasterStatus);
    const auto state = status.query<IRasterStatusImpl>();
    const auto point = pointOf<IRasterStatusEvent>(status);
    const Ref<Listener> listener = make<Listener>();
    const uint32_t cookie = listen(point, listener);
    VARIANT_BOOL idle = 0;
    state->get_Idle(&idle);
    EXPECT_TRUE(idle);
    EXPECT_EQ(status->FireStart(0, 10), S_OK);
    EXPECT_EQ(status->FireStart(0, 10), S_FALSE);
    state->get_Idle(&idle);
    EXPECT_FALSE(idle);
    status.query<IRasterStatus3>()->put_Suppressed(VARIANT_TRUE);
    EXPECT_EQ(status->FireStep(1), S_FALSE);
    // The stop isn't passed on during the silence but still ends the operation, so the status is
    // idle again once the suppression is lifted.
    EXPECT_EQ(status->FireStop(), S_OK);
    status.query<IRasterStatus3>()->put_Suppressed(VARIANT_FALSE);
    state->get_Idle(&idle);
    EXPECT_TRUE(idle);
    EXPECT_EQ(listener->story, std::vector<std::string>{"start"});
    point->Unadvise(cookie);
}

TEST(ConnectionHelper, HearsForItsOwnerWithoutHoldingIt) {
    const auto status = create<IRasterStatus>(classes::RasterStatus);
    const auto helper = create<IConnectionHelper>(classes::RasterStatusEventHelper);
    const Ref<Listener> owner = make<Listener>();
    IUnknown* target = static_cast<IRasterStatusEvent*>(owner.get());
    EXPECT_EQ(helper->Connect(target, IRasterStatusEvent::iid, target), E_UNEXPECTED);
    EXPECT_EQ(helper->Connect(target, IRasterStatusEvent2::iid, status.get()), E_NOINTERFACE)
        << "another helper hears those";
    ASSERT_EQ(helper->Connect(target, IRasterStatusEvent::iid, status.get()), S_OK);
    EXPECT_EQ(helper->Connect(target, IRasterStatusEvent::iid, status.get()), E_UNEXPECTED);
    // Connect has given back the reference that it got for the owner, so only the test's own is
    // left.
    EXPECT_EQ(owner->references(), 1u);
    status->FireStep(3);
    EXPECT_EQ(owner->story, std::vector<std::string>{"step 3"});
    EXPECT_EQ(helper->Disconnect(target), E_POINTER);
    EXPECT_EQ(helper->Disconnect(status.get()), S_OK);
    status->FireStep(4);
    EXPECT_EQ(owner->story.size(), 1u);
    EXPECT_EQ(helper.query<IRasterStatusEvent>()->Stop(), E_UNEXPECTED);
}

TEST(Progress, BelongsToTheOuterOperation) {
    const auto status = create<IRasterStatus>(classes::RasterStatus);
    const auto point = pointOf<IRasterStatusEvent>(status);
    const Ref<Listener> listener = make<Listener>();
    const uint32_t cookie = listen(point, listener);
    {
        RasterStatusHelper outer;
        outer.FireStart(4);
        outer.FireSteps(2);
        {
            RasterStatusHelper inner;
            inner.FireStart(1000);
            inner.FireSteps(900);
            listener->answer = S_FALSE;
            EXPECT_TRUE(inner.IsCancelled()) << "it is asked all the same";
            listener->answer = S_OK;
        }
        // While suppressed, FireStep returns S_FALSE, the same value as from a listener that asks
        // to stop. The helper has to tell the two apart.
        status.query<IRasterStatus3>()->put_Suppressed(VARIANT_TRUE);
        EXPECT_NO_THROW(outer.FireSteps()) << "silence is no wish to stop";
        status.query<IRasterStatus3>()->put_Suppressed(VARIANT_FALSE);
        outer.FireSteps();
    }
    // Progress is reported on a scale of 200, so 2 of 4 steps give 100. The inner operation is at
    // 900 of 1000 but repeats the outer 100 and adds neither a start nor a stop of its own. The
    // third outer step falls into the silence, and the fourth gives 200.
    EXPECT_EQ(listener->story,
              (std::vector<std::string>{"start", "step 100", "step 100", "step 100", "step 200", "stop"}));
    point->Unadvise(cookie);
}

// A host that draws its map for each question takes longer than the pause between two of them.
TEST(Progress, DoesntAskSlowHostsAtEachStep) {
    const auto status = create<IRasterStatus>(classes::RasterStatus);
    const auto point = pointOf<IRasterStatusEvent>(status);
    const Ref<Listener> listener = make<Listener>();
    listener->whenCalled = [] { std::this_thread::sleep_for(std::chrono::milliseconds(60)); };
    const uint32_t cookie = listen(point, listener);
    {
        RasterStatusHelper work;
        work.FireStart(1000);
        // Zero steps leave the position alone and only give the helper an occasion to ask. If it
        // asked each time, the story would hold at least 20 entries, so fewer than 15 means that
        // questions were left out.
        for (int i = 0; i < 20; ++i) work.FireSteps(0);
    }
    EXPECT_LT(listener->story.size(), 15u);
    point->Unadvise(cookie);
}

// Reading the pixels of a map asks whether the operation that reads them goes on.
TEST(Progress, DoesntAskHostsThatDrawMeanwhile) {
    const auto status = create<IRasterStatus>(classes::RasterStatus);
    const auto point = pointOf<IRasterStatusEvent>(status);
    const Ref<Listener> listener = make<Listener>();
    const uint32_t cookie = listen(point, listener);
    {
        RasterStatusHelper work;
        work.FireStart(1000);
        std::this_thread::sleep_for(std::chrono::milliseconds(60));
        listener->whenCalled = [&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(60));
            // Reports progress from inside the question itself. If each report asked again, the
            // limit of 20 would end the recursion, and the test would fail on its count instead of
            // overflowing the stack.
            if (listener->story.size() < 20) work.FireSteps(0);
        };
        work.FireSteps(0);
        // Removed before work is destroyed, because the stop that it reports then would run the
        // callback, which uses work.
        listener->whenCalled = nullptr;
    }
    EXPECT_LT(listener->story.size(), 10u);
    point->Unadvise(cookie);
}

class Bar final : public Object<Bar, IStepProgressor> {
public:
    HRESULT put_Message(BSTR text) override { return story.push_back(bstrToUtf8(text)), S_OK; }
    HRESULT get_Message(BSTR*) override { return E_NOTIMPL; }
    HRESULT Step() override { return E_NOTIMPL; }
    HRESULT Show() override { return E_NOTIMPL; }
    HRESULT Hide() override { return E_NOTIMPL; }
    HRESULT put_MinRange(int32_t) override { return S_OK; }
    HRESULT get_MinRange(int32_t*) override { return E_NOTIMPL; }
    HRESULT put_MaxRange(int32_t value) override { return story.push_back("of " + std::to_string(value)), S_OK; }
    HRESULT get_MaxRange(int32_t*) override { return E_NOTIMPL; }
    HRESULT put_StepValue(int32_t) override { return E_NOTIMPL; }
    HRESULT get_StepValue(int32_t*) override { return E_NOTIMPL; }
    HRESULT put_Position(int32_t value) override { return story.push_back(std::to_string(value)), S_OK; }
    HRESULT get_Position(int32_t*) override { return E_NOTIMPL; }
    std::vector<std::string> story;
};

TEST(Progress, MovesTheHostsBar) {
    const auto cancel = create<ITrackCancel>(classes::TrackCancel);
    const Ref<Bar> bar = make<Bar>();
    ASSERT_EQ(cancel->putref_Progressor(bar.get()), S_OK);
    RasterStatusHelper status(cancel.get());
    status.FireStart(4, "Counting...");
    status.FireSteps(2);
    status.FireSteps(0);
    EXPECT_EQ(bar->story, (std::vector<std::string>{"Counting...", "of 200", "0", "100"}));
}

TEST(Progress, StopsWorkersWhileTheirCallerWaits) {
    const auto cancel = create<ITrackCancel>(classes::TrackCancel);
    RasterStatusHelper status(cancel.get());
    status.FireStart(1000000);
    std::vector<std::future<void>> workers;
    for (int i = 0; i < 3; ++i)
        workers.push_back(std::async(std::launch::async, [&] {
            // Ends only when FireSteps throws after the cancel; if a worker never learned of it,
            // the test would hang.
            for (;;) status.FireSteps(0);
        }));
    EXPECT_FALSE(status.IsCancelled());
    cancel->Cancel();
    for (auto& worker : workers) {
        status.await(worker);
        // The exception that ended the worker is stored in its future, and get throws it again in
        // this thread.
        EXPECT_THROW(worker.get(), Failure);
    }
    EXPECT_THROW(status.FireSteps(), Failure);
}

}  // namespace
}  // namespace vexa
