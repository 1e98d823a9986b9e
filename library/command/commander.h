// Commands by name. Each is a function that reads its arguments, does the work and puts what it answers into `result`. It
// stands in a file of its own and enters itself into the list:
//
//     HRESULT buildPyramids(const Args& args, Variant& result) { ... return S_OK; }
//     CommandHandler entry{"BuildPyramids", &buildPyramids};
#pragma once

#include "command/args.h"

namespace vexa {

class CommandHandler {
public:
    using Work = HRESULT (*)(const Args& args, Variant& result);

    CommandHandler(const char* name, Work work) : name_(name), work_(work), next_(first_) { first_ = this; }
    CommandHandler(const CommandHandler&) = delete;

    static Work find(std::string_view name) {  // letter case matters
        const CommandHandler* at = first_;
        while (at && name != at->name_) at = at->next_;
        return at ? at->work_ : nullptr;
    }

private:
    const char* const name_;
    const Work work_;
    const CommandHandler* const next_;
    static inline constinit const CommandHandler* first_ = nullptr;
};

}  // namespace vexa
