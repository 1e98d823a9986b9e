// The common part of command objects: name, number and argument, and their stored form. A derived class adds how the
// command executes.
#pragma once

#include <vexa/commands.h>

#include "platform/core/persisted.h"

namespace vexa {

struct CommandState {
    std::string name;
    int32_t id = -1;
    Variant argument;
    void fields(auto& a) {
        a("Name", name);
        a("ID", id);
        a("Argument", argument);
    }
};

template<class Self, class Interface, class... More>
class CommandObject : public Object<Self, Interface, StreamForm<Self>, VersionForm<Self>, More...> {
public:
    HRESULT get_Name(BSTR* name) override { return give(name, ownState().name); }
    HRESULT get_ID(int32_t* id) override { return give(id, ownState().id); }
    HRESULT get_Argument(VARIANT* argument) override { return give(argument, ownState().argument); }
    HRESULT Init(BSTR name, int32_t id, VARIANT argument) override {
        return this->guarded([&] { ownState() = {bstrToUtf8(name), id, Variant(argument)}; });
    }

private:
    CommandState& ownState() { return static_cast<Self&>(*this).state; }
};

// A command that knows on which machine it runs, and can be cancelled.
template<class Self, class... More> class MachineCommand : public CommandObject<Self, IRasterCommand3, More...> {
public:
    struct State : CommandState {
        std::string machine;
        void fields(auto& a) {
            CommandState::fields(a);
            a("MachineName", machine);
        }
    };
    State state;

    PROPERTY(BSTR, MachineName, state.machine);
    PROPERTY_OBJECT(ITrackCancel, TrackCancel, cancel_);
    HRESULT get_CanExecute(VARIANT_BOOL* can) override { return give(can, true); }

protected:
    Ref<ITrackCancel> cancel_;
};

}  // namespace vexa
