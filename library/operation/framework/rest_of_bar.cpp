/*
 * Lets a run report its progress in a range of its own while the caller's bar moves only through
 * the part that was left. One object serves as both cancel object and progressor: cancelling,
 * messages and visibility pass through to the caller, while range, step and position are kept here
 * and only positions are converted. withRestOfBar() reads the caller's position once, so it must
 * be called after the preceding step has moved the bar.
 */
#include "operation/framework/rest_of_bar.h"

#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/progress.h"

#include <algorithm>

namespace vexa {
namespace {

class RestOfBar final : public Object<RestOfBar, ITrackCancel, IStepProgressor> {
public:
    RestOfBar(ITrackCancel* cancel, Ref<IStepProgressor> bar, int32_t first, int32_t last)
        : cancel_(cancel), bar_(std::move(bar)), firstPosition_(first), lastPosition_(last) {}

    HRESULT Cancel() override { return cancel_->Cancel(); }
    HRESULT Reset() override { return cancel_->Reset(); }
    HRESULT Continue(VARIANT_BOOL* goOn) override { return cancel_->Continue(goOn); }
    // Returns this object rather than the caller's bar; otherwise the run would change the range
    // and position of the whole bar.
    HRESULT get_Progressor(IProgressor** progressor) override { return give(progressor, Ref<IProgressor>(this)); }

    HRESULT put_Message(BSTR text) override { return bar_->put_Message(text); }
    HRESULT get_Message(BSTR* text) override { return bar_->get_Message(text); }
    // Goes through put_Position, so that steps are converted as well.
    HRESULT Step() override { return put_Position(position_ + step_); }
    HRESULT Show() override { return bar_->Show(); }
    HRESULT Hide() override { return bar_->Hide(); }
    PROPERTY(int32_t, MinRange, minimum_);
    PROPERTY(int32_t, MaxRange, maximum_);
    PROPERTY(int32_t, StepValue, step_);
    HRESULT put_Position(int32_t value) override {
        position_ = value;
        // At least 1, so that an empty or reversed range doesn't divide by zero. With 40 to 100
        // left on the bar and an own range of 0 to 200, position 50 becomes 40 + 50 * 60 / 200 =
        // 55. Positions outside the range stop at its ends.
        const int64_t whole = std::max(int64_t{maximum_} - minimum_, int64_t{1}),
                      done = std::clamp(int64_t{value} - minimum_, int64_t{0}, whole);
        return bar_->put_Position(firstPosition_ +
                                  static_cast<int32_t>(done * (int64_t{lastPosition_} - firstPosition_) / whole));
    }
    HRESULT get_Position(int32_t* value) override { return give(value, position_); }

private:
    const Ref<ITrackCancel> cancel_;
    const Ref<IStepProgressor> bar_;
    const int32_t firstPosition_, lastPosition_;  // range on the caller's progress bar
    int32_t minimum_ = 0, maximum_ = 100, step_ = 1, position_ = 0;
};

}  // namespace

Ref<ITrackCancel> withRestOfBar(ITrackCancel* cancel) {
    Ref<IStepProgressor> bar = progressorOf(cancel);
    int32_t least = 0, greatest = 0, position = 0;
    // A bar at its minimum counts as not begun, and one at its maximum has nothing left to share.
    const bool hasBegun = bar && bar->get_MinRange(&least) == S_OK && bar->get_MaxRange(&greatest) == S_OK &&
                          bar->get_Position(&position) == S_OK && position > least && position < greatest;
    if (!hasBegun) return Ref(cancel);
    const Ref<RestOfBar> rest = make<RestOfBar>(cancel, std::move(bar), position, greatest);
    return Ref<ITrackCancel>(static_cast<ITrackCancel*>(rest.get()));
}

}  // namespace vexa
