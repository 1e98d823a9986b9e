#include "platform/core/progress.h"

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/counted_changes.h"

#include <algorithm>

namespace vexa {
namespace {

constexpr int32_t steps = 200;

// Position of this thread's progress run, or -1 without a run. A nested operation leaves the progress to the outer one,
// and only repeats its position when it asks whether to go on.
thread_local int32_t runPosition = -1;

class TrackCancel final : public Object<TrackCancel, ITrackCancel> {
public:
    static constexpr Guid clsid = classes::TrackCancel;
    static constexpr auto className = "TrackCancel";
    HRESULT Cancel() override {
        isCancelled_ = true;
        return S_OK;
    }
    HRESULT Reset() override {
        isCancelled_ = false;
        return S_OK;
    }
    HRESULT Continue(VARIANT_BOOL* goOn) override { return give(goOn, !isCancelled_.load()); }
    HRESULT get_Progressor(IProgressor** progressor) override { return give(progressor, progressor_); }
    HRESULT putref_Progressor(IProgressor* progressor) override {
        progressor_ = Ref(progressor);
        return S_OK;
    }

private:
    Ref<IProgressor> progressor_;
    std::atomic<bool> isCancelled_ = false;
};
REGISTER_CLASS(TrackCancel);

}  // namespace

Ref<IStepProgressor> progressorOf(ITrackCancel* cancel) {
    Ref<IProgressor> progressor;
    if (!cancel || failed(cancel->get_Progressor(progressor.out()))) return nullptr;
    return progressor ? progressor.query<IStepProgressor>() : queryAs<IStepProgressor>(cancel);
}

RasterStatusHelper::RasterStatusHelper(ITrackCancel* cancel) : cancel_(cancel), bar_(progressorOf(cancel)) {
    // The status class belongs to the raster library. Without that library nobody listens.
    if (const Ref<IClassFactory> factory = loadedClass(classes::RasterStatus))
        factory->CreateInstance(nullptr, IRasterStatus::iid, reinterpret_cast<void**>(status_.out()));
}

void RasterStatusHelper::FireStart(int64_t total, std::string_view message) {
    Reset();
    total_ = total;
    if (!message.empty()) FireMessage(message);
    leads_ = status_ && status_->FireStart(0, steps) == S_OK;
    if (!leads_) return;
    runPosition = 0;
    if (!bar_) return;
    check(bar_->put_MinRange(0));
    check(bar_->put_MaxRange(steps));
    check(bar_->put_Position(0));
}

void RasterStatusHelper::FireMessage(std::string_view message) {
    if (const auto texts = status_.query<IRasterStatus2>()) texts->FireMessage(Bstr(message));
    if (bar_) check(bar_->put_Message(Bstr(message)));
}

void RasterStatusHelper::Reset() {
    doneCount_ = 0;
    isCancelled_ = false;
    reportedPosition_ = -1;
    if (!std::exchange(leads_, false)) return;
    runPosition = -1;
    status_->FireStop();
}

int32_t RasterStatusHelper::position() const {
    return total_ > 0 ? static_cast<int32_t>(std::clamp<int64_t>(doneCount_ * steps / total_, 0, steps)) : 0;
}

void RasterStatusHelper::checkpoint() {
    if (std::this_thread::get_id() == owner_ &&
        (position() != reportedPosition_ || Clock::now() - reportTime_ >= pause))
        ask();
    if (isCancelled_) fail(E_CANCELLED, "The operation was cancelled.");
}

bool RasterStatusHelper::IsCancelled() {
    if (std::this_thread::get_id() == owner_) ask();
    return isCancelled_;
}

void RasterStatusHelper::ask() {
    const CountedChanges all(CountedChanges::all);  // hosts may draw during these calls
    reportTime_ = Clock::time_point::max();         // what they draw doesn't ask them again
    reportedPosition_ = position();
    if (leads_ && runPosition != reportedPosition_) {
        runPosition = reportedPosition_;
        if (bar_) check(bar_->put_Position(reportedPosition_));
    }
    VARIANT_BOOL goOn = VARIANT_TRUE, silent = VARIANT_FALSE;
    if (cancel_ && (cancel_->Continue(&goOn) == S_FALSE || !goOn)) isCancelled_ = true;
    if (const auto status = status_.query<IRasterStatus3>()) status->get_Suppressed(&silent);
    if (status_ && !silent && !isCancelled_) {  // a silenced status object would answer like a cancelled one
        if (runPosition >= 0 && status_->FireStep(runPosition) != S_OK) isCancelled_ = true;
        if (const auto asking = status_.query<IRasterStatus2>(); asking && asking->FireContinue(&goOn) == S_OK && !goOn)
            isCancelled_ = true;
    }
    reportTime_ = Clock::now();  // the pause begins when the host has answered, which may take longer
}

}  // namespace vexa
