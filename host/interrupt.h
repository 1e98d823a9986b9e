// Ctrl-C as the library hears of it: the first one ends what runs in order.
#pragma once

#include <vexa/track_cancel.h>

#include <csignal>

namespace host {

inline volatile std::sig_atomic_t interrupted = 0;

class Interrupt final : public vexa::ITrackCancel {
public:
    Interrupt() {
        std::signal(SIGINT, [](int) { interrupted = 1; });
    }
    ~Interrupt() { std::signal(SIGINT, SIG_DFL); }
    vexa::HRESULT QueryInterface(const vexa::Guid& id, void** out) override {
        *out = id == vexa::IUnknown::iid || id == vexa::ITrackCancel::iid ? this : nullptr;
        return *out ? vexa::S_OK : vexa::E_NOINTERFACE;
    }
    vexa::ULONG AddRef() override { return 2; }  // it lives as long as its block
    vexa::ULONG Release() override { return 1; }
    vexa::HRESULT Cancel() override { return interrupted = 1, vexa::S_OK; }
    vexa::HRESULT Reset() override { return interrupted = 0, vexa::S_OK; }
    vexa::HRESULT Continue(vexa::VARIANT_BOOL* goOn) override {
        *goOn = interrupted ? vexa::VARIANT_FALSE : vexa::VARIANT_TRUE;
        return interrupted ? vexa::S_FALSE : vexa::S_OK;
    }
};

}  // namespace host
