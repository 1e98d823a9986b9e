// Progress, messages and cancelling of a long operation:
//
//     RasterStatusHelper status(trackCancel);
//     status.FireStart(tiles, "Computing statistics...");
//     for (...) { ...; status.advance(); }          // raises E_CANCELLED when somebody wants to stop
//
// It tells the calling thread's status object, on which hosts listen, and asks that and the host's own cancel object whether to
// go on. Worker threads call `advance` too: they only count, and notice that others were told to stop; the thread that made the
// helper does the talking, at most some hundred times a run.
#pragma once

#include <vexa/events.h>
#include <vexa/track_cancel.h>
#include <vexa/ref.h>

#include <atomic>
#include <string_view>
#include <thread>

namespace vexa {

class RasterStatusHelper {
public:
    explicit RasterStatusHelper(ITrackCancel* cancel = nullptr);
    ~RasterStatusHelper();  // ends the run
    RasterStatusHelper(const RasterStatusHelper&) = delete;
    RasterStatusHelper& operator=(const RasterStatusHelper&) = delete;

    void FireStart(int64_t total, std::string_view message = {});
    void FireMessage(std::string_view message);
    void advance(int64_t by = 1) { FirePosition(done_ += by); }
    void FirePosition(int64_t done);
    bool cancelled();  // asks without raising anything

private:
    void ask(int64_t done);

    const std::thread::id owner_ = std::this_thread::get_id();
    Ref<ITrackCancel> cancel_;
    Ref<IRasterStatus> status_;
    int64_t total_ = 0;
    int64_t told_ = -1;  // the last position told, in 200 steps
    bool started_ = false;
    std::atomic<int64_t> done_ = 0;
    std::atomic<bool> cancelled_ = false;
};

}  // namespace vexa
