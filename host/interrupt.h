// Ctrl-C as the library hears of it: the first one ends what runs in order.
#pragma once

#include <vexa/host.h>
#include <vexa/track_cancel.h>

#include <csignal>

namespace host {

inline volatile std::sig_atomic_t interrupted = 0;

class Interrupt : public vexa::Callback<vexa::ITrackCancel> {
public:
    Interrupt() {
        std::signal(SIGINT, [](int) { interrupted = 1; });
    }
    ~Interrupt() { std::signal(SIGINT, SIG_DFL); }
    vexa::HRESULT Cancel() override { return interrupted = 1, vexa::S_OK; }
    vexa::HRESULT Reset() override { return interrupted = 0, vexa::S_OK; }
    vexa::HRESULT Continue(vexa::VARIANT_BOOL* goOn) override {
        *goOn = interrupted ? vexa::VARIANT_FALSE : vexa::VARIANT_TRUE;
        return interrupted ? vexa::S_FALSE : vexa::S_OK;
    }
};

}  // namespace host
