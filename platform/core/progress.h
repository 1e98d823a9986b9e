// Progress reports, messages and cancellation for long operations:
//
//     RasterStatusHelper status(trackCancel);
//     status.FireStart(tiles, "Computing statistics...");
//     for (...) { ...; status.FireSteps(); }        // raises E_CANCELLED when somebody wants to stop
//
// The helper reports to the calling thread's status object, on which hosts listen, and to the progress bar that the
// host's cancel object may bring; it asks both whether to go on. Worker threads call FireSteps, too, which only counts
// there and raises when the operation is cancelled. Reports are made by the thread that created the helper, as the
// status object belongs to that thread; while it waits for workers it calls `await`.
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

// The bar that shows the progress; null when the host has none.
Ref<IStepProgressor> progressorOf(ITrackCancel* cancel);

class RasterStatusHelper {
public:
    explicit RasterStatusHelper(ITrackCancel* cancel = nullptr);
    ~RasterStatusHelper() { Reset(); }
    RasterStatusHelper(const RasterStatusHelper&) = delete;
    RasterStatusHelper& operator=(const RasterStatusHelper&) = delete;

    void FireStart(int64_t total, std::string_view message = {});
    void FireMessage(std::string_view message);
    void FirePosition(int64_t done) { doneCount_ = done, checkpoint(); }
    void FireSteps(int64_t count = 1) { doneCount_ += count, checkpoint(); }
    void Reset();        // ends the run; the helper can start another
    bool IsCancelled();  // doesn't raise when cancelled

    // Waits for work on other threads, and reports progress meanwhile. Exceptions of the work are raised by
    // `work.get()`.
    template<class Result> void await(const std::future<Result>& work) {
        while (work.wait_for(pause) != std::future_status::ready) ask();
    }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::milliseconds pause{50};  // between two questions, unless there is progress to report

    void checkpoint();
    void ask();
    int32_t position() const;

    const std::thread::id owner_ = std::this_thread::get_id();
    Ref<ITrackCancel> cancel_;
    Ref<IStepProgressor> bar_;
    Ref<IRasterStatus> status_;
    bool leads_ = false;  // we started the thread's run, not an operation that called us
    int64_t total_ = 0;
    int32_t reportedPosition_ = -1;
    Clock::time_point reportTime_{};
    std::atomic<int64_t> doneCount_ = 0;
    std::atomic<bool> isCancelled_ = false;
};

}  // namespace vexa
