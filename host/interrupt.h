// Passes signals to the library as a cancel: Ctrl-C, a closed terminal, `timeout` and shutdown. After the first signal
// the operation ends in order and leaves no unfinished files. Signals that the caller has set to be ignored, as `nohup`
// does, stay ignored.
#pragma once

#include <vexa/host.h>
#include <vexa/track_cancel.h>

#include <csignal>
#include <iterator>

namespace host {

inline volatile std::sig_atomic_t isInterrupted = 0;

class Interrupt : public vexa::Callback<vexa::ITrackCancel> {
public:
    Interrupt() {
        for (size_t i = 0; i < std::size(ends_); ++i)
            if ((oldHandlers_[i] = std::signal(ends_[i], [](int) { isInterrupted = 1; })) == SIG_IGN)
                std::signal(ends_[i], SIG_IGN);
    }
    ~Interrupt() {
        for (size_t i = 0; i < std::size(ends_); ++i) std::signal(ends_[i], oldHandlers_[i]);
    }
    vexa::HRESULT Cancel() override { return isInterrupted = 1, vexa::S_OK; }
    vexa::HRESULT Reset() override { return isInterrupted = 0, vexa::S_OK; }
    vexa::HRESULT Continue(vexa::VARIANT_BOOL* goOn) override {
        *goOn = isInterrupted ? vexa::VARIANT_FALSE : vexa::VARIANT_TRUE;
        return isInterrupted ? vexa::S_FALSE : vexa::S_OK;
    }

private:
    static constexpr int ends_[] = {SIGINT, SIGTERM, SIGHUP};
    void (*oldHandlers_[std::size(ends_)])(int) = {};
};

}  // namespace host
