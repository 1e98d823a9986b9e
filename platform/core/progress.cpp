#include "platform/core/progress.h"

#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"

namespace vexa {
namespace {

constexpr int64_t steps = 200;

class TrackCancel final : public Object<TrackCancel, ITrackCancel> {
public:
    static constexpr Guid clsid = classes::TrackCancel;
    static constexpr auto className = "TrackCancel";
    HRESULT Cancel() override {
        cancelled_ = true;
        return S_OK;
    }
    HRESULT Reset() override {
        cancelled_ = false;
        return S_OK;
    }
    HRESULT Continue(VARIANT_BOOL* goOn) override { return give(goOn, !cancelled_.load()); }

private:
    std::atomic<bool> cancelled_ = false;
};
REGISTER_CLASS(TrackCancel);

}  // namespace

RasterStatusHelper::RasterStatusHelper(ITrackCancel* cancel) : cancel_(cancel) {
    // The status object belongs to the raster library; without it there is nobody to tell.
    if (const Ref<IClassFactory> factory = loadedClass(classes::RasterStatus))
        factory->CreateInstance(nullptr, IRasterStatus::iid, reinterpret_cast<void**>(status_.out()));
}

RasterStatusHelper::~RasterStatusHelper() {
    if (started_) status_->FireStop();
}

void RasterStatusHelper::FireStart(int64_t total, std::string_view message) {
    total_ = total;
    done_ = 0;
    told_ = -1;
    if (!message.empty()) FireMessage(message);
    // An operation inside another leaves the progress to that.
    started_ = status_ && status_->FireStart(0, steps) == S_OK;
}

void RasterStatusHelper::FireMessage(std::string_view message) {
    if (const auto texts = status_.query<IRasterStatus2>()) texts->FireMessage(Bstr(message));
}

void RasterStatusHelper::FirePosition(int64_t done) {
    if (std::this_thread::get_id() == owner_) ask(done);
    if (cancelled_) fail(E_CANCELLED, "The operation was cancelled.");
}

bool RasterStatusHelper::cancelled() {
    if (std::this_thread::get_id() == owner_) ask(done_);
    return cancelled_;
}

void RasterStatusHelper::ask(int64_t done) {
    const int64_t position = total_ > 0 ? std::min(steps, done * steps / total_) : 0;
    if (position == told_ && total_ > 0) return;
    told_ = position;
    VARIANT_BOOL goOn = VARIANT_TRUE;
    if (cancel_) cancel_->Continue(&goOn);
    if (!goOn || (status_ && status_->FireStep(static_cast<int32_t>(position)) != S_OK)) cancelled_ = true;
    if (const auto asking = status_.query<IRasterStatus2>(); asking && !cancelled_) {
        asking->FireContinue(&goOn);
        if (!goOn) cancelled_ = true;
    }
}

}  // namespace vexa
