// What every command object carries that knows its machine and can be cancelled: a name, a number and an argument, which
// travel with it. A class on it writes how it executes.
#pragma once

#include <vexa/commands.h>

#include "platform/core/persisted.h"

namespace vexa {

template<class Self, class... More>
class MachineCommand : public Object<Self, IRasterCommand3, StreamForm<Self>, VersionForm<Self>, More...> {
public:
    struct State {
        std::string name;
        int32_t id = -1;
        Variant argument;
        std::string machine;
        void fields(auto& a) {
            a("Name", name);
            a("ID", id);
            a("Argument", argument);
            a("MachineName", machine);
        }
    };
    State state;

    HRESULT get_Name(BSTR* name) override { return give(name, state.name); }
    HRESULT get_ID(int32_t* id) override { return give(id, state.id); }
    HRESULT get_Argument(VARIANT* argument) override {
        return argument ? VariantCopy(argument, &state.argument.get()) : E_POINTER;
    }
    HRESULT Init(BSTR name, int32_t id, VARIANT argument) override {
        return this->guarded([&] { state = {bstrToUtf8(name), id, Variant(argument), state.machine}; });
    }
    HRESULT get_MachineName(BSTR* name) override { return give(name, state.machine); }
    HRESULT put_MachineName(BSTR name) override {
        return this->guarded([&] { state.machine = bstrToUtf8(name); });
    }
    HRESULT get_TrackCancel(ITrackCancel** cancel) override { return give(cancel, cancel_); }
    HRESULT putref_TrackCancel(ITrackCancel* cancel) override { return cancel_ = Ref(cancel), S_OK; }
    HRESULT get_CanExecute(VARIANT_BOOL* can) override { return give(can, true); }

protected:
    Ref<ITrackCancel> cancel_;
};

}  // namespace vexa
