// Commands by name. Each is a function that reads its arguments, does the work and puts what it answers into `result`. It
// stands in a file of its own and enters itself into the list, with the names of its arguments: first those that it needs,
// then in brackets those that may be missing, plain values with their kind (number, numbers, flag, text, or what is possible:
// "JPEG|LZW", "0=nearest|1=bilinear"):
//
//     HRESULT buildPyramids(const Args& args, Variant& result) { ... return S_OK; }
//     CommandHandler entry{"BuildPyramids", &buildPyramids, "Raster [Levels:number Compression SkipExisting:flag]"};
#pragma once

#include "command/args.h"

#include <array>

namespace vexa {

class CommandHandler {
public:
    using Work = HRESULT (*)(const Args& args, Variant& result);

    // The list may have several parts: some are shared by several commands.
    template<class... Parts>
    CommandHandler(const char* name, Work work, Parts... arguments)
        : name(name), work(work), arguments{arguments...}, next_(first_) {
        static_assert(sizeof...(Parts) > 0, "a command tells what it takes");
        first_ = this;
    }
    CommandHandler(const CommandHandler&) = delete;

    static const CommandHandler* find(std::string_view name) {  // letter case matters
        const CommandHandler* at = first_;
        while (at && name != at->name) at = at->next_;
        return at;
    }
    template<class Visit> static void forEach(Visit&& visit) {
        for (const CommandHandler* at = first_; at; at = at->next_) visit(*at);
    }

    const char* const name;
    const Work work;
    const std::array<const char*, 4> arguments;

private:
    const CommandHandler* const next_;
    static inline constinit const CommandHandler* first_ = nullptr;
};

}  // namespace vexa
