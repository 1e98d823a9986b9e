// Progress, messages and cancelling of a long operation:
//
//     RasterStatusHelper status(trackCancel);
//     status.FireStart(tiles, "Computing statistics...");
//     for (...) { ...; status.FireSteps(); }        // raises E_CANCELLED when somebody wants to stop
//
// It tells the calling thread's status object, on which hosts listen, and the bar that the host's cancel object may
// bring; and it asks both whether to go on. Worker threads call FireSteps too: they only count, and notice when the operation
// is to stop. The thread that made the helper does the talking, as the status object is its own; while it waits for the
// others it calls `await`.
#pragma once

#include <vexa/events.h>
#include <vexa/track_cancel.h>
#include <vexa/ref.h>

#include <atomic>
#include <chrono>
#include <future>
#include <string_view>
#include <thread>

namespace vexa {

// The bar that shows how far things are; null when nobody wants to see.
Ref<IStepProgressor> progressorOf(ITrackCancel* cancel);

class RasterStatusHelper {
public:
    explicit RasterStatusHelper(ITrackCancel* cancel = nullptr);
    ~RasterStatusHelper() { Reset(); }
    RasterStatusHelper(const RasterStatusHelper&) = delete;
    RasterStatusHelper& operator=(const RasterStatusHelper&) = delete;

    void FireStart(int64_t total, std::string_view message = {});
    void FireMessage(std::string_view message);
    void FirePosition(int64_t done) { done_ = done, checkpoint(); }
    void FireSteps(int64_t count = 1) { done_ += count, checkpoint(); }
    void Reset();        // ends the run; another may follow
    bool IsCancelled();  // asks without raising anything

    // Waits for work that others do, and keeps talking meanwhile. What the work raises comes from its `get`.
    template<class Result> void await(const std::future<Result>& work) {
        while (work.wait_for(pause) != std::future_status::ready) ask();
    }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::milliseconds pause{50};  // between two questions, unless there is progress to tell

    void checkpoint();
    void ask();
    int32_t position() const;

    const std::thread::id owner_ = std::this_thread::get_id();
    Ref<ITrackCancel> cancel_;
    Ref<IStepProgressor> bar_;
    Ref<IRasterStatus> status_;
    bool leads_ = false;  // the thread's run is ours, and not that of an operation that called us
    int64_t total_ = 0;
    int32_t told_ = -1;
    Clock::time_point asked_{};
    std::atomic<int64_t> done_ = 0;
    std::atomic<bool> cancelled_ = false;
};

}  // namespace vexa
