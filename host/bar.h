// A progress bar on the terminal. It listens to the library's status events like any other host. With an Interrupt it
// also cancels operations that don't accept a cancel object.
#pragma once

#include <vexa/events.h>

#include "host/command.h"
#include "host/interrupt.h"

#include <algorithm>
#include <cstdio>
#include <sys/ioctl.h>
#include <unistd.h>

namespace host {

class Bar : public vexa::Callback<vexa::IRasterStatusEvent, vexa::IRasterStatusEvent2> {
public:
    Bar() {
        const auto status = create<vexa::IConnectionPointContainer>(vexa::classes::RasterStatus);
        listen<vexa::IRasterStatusEvent>(status.get(), steps_);
        listen<vexa::IRasterStatusEvent2>(status.get(), questions_);
    }
    ~Bar() {
        for (const Listening& listening : {steps_, questions_})
            if (listening.point) listening.point->Unadvise(listening.cookie);
    }
    vexa::HRESULT Start(int32_t minimum, int32_t maximum) override {
        return minimum_ = minimum, maximum_ = maximum, vexa::S_OK;
    }
    vexa::HRESULT Step(int32_t position) override {
        if (isInterrupted) return vexa::S_FALSE;
        if (!shows_) return vexa::S_OK;
        const int filled =
            maximum_ > minimum_ ? static_cast<int>(double(width_) * (position - minimum_) / (maximum_ - minimum_)) : 0;
        std::fprintf(stderr, "\r[%-*s]", width_,
                     std::string(static_cast<size_t>(std::clamp(filled, 0, width_)), '#').c_str());
        return vexa::S_OK;
    }
    vexa::HRESULT Stop() override {
        if (shows_) std::fprintf(stderr, "\r%-*s\r", width_ + 2, "");
        return vexa::S_OK;
    }

    vexa::HRESULT Title(vexa::BSTR) override { return vexa::S_OK; }
    vexa::HRESULT Message(vexa::BSTR) override { return vexa::S_OK; }
    vexa::HRESULT Continue(vexa::VARIANT_BOOL* goOn) override {  // called also during long steps
        return *goOn = isInterrupted ? vexa::VARIANT_FALSE : vexa::VARIANT_TRUE, vexa::S_OK;
    }

private:
    struct Listening {
        vexa::Ref<vexa::IConnectionPoint> point;
        uint32_t cookie = 0;
    };
    template<class Event> void listen(vexa::IConnectionPointContainer* status, Listening& listening) {
        check(status->FindConnectionPoint(Event::iid, listening.point.out()), "finding the progress events");
        check(listening.point->Advise(static_cast<Event*>(this), &listening.cookie), "listening to the progress");
    }
    static int widthOfTerminal() {
        winsize size{};
        return ioctl(STDERR_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col > 0 ? size.ws_col : 80;
    }

    const bool shows_ = isatty(STDERR_FILENO);
    const int width_ = std::clamp(widthOfTerminal() - 3, 1, 40);  // a full line would make the terminal begin a new one
    Listening steps_, questions_;
    int32_t minimum_ = 0, maximum_ = 0;
};

// Also prints what the library has to say of the data.
class TellingBar final : public Bar {
    vexa::HRESULT Message(vexa::BSTR message) override {
        Stop();
        return std::fprintf(stderr, "%s\n", vexa::bstrToUtf8(message).c_str()), vexa::S_OK;
    }
};

}  // namespace host
