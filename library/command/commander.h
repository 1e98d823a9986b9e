// The list of commands by name. A command is a function that reads its arguments, does the work and writes its answer
// into `result`. Its file registers it with the names of its arguments: the required ones, then the optional ones in
// brackets. Plain values have their type behind them (number, numbers, flag, text) or the possible values ("JPEG|LZW",
// "0=nearest|1=bilinear"):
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

    // The arguments may be given in several texts, since commands share some of them.
    template<class... Parts>
    CommandHandler(const char* name, Work work, Parts... arguments)
        : name(name), work(work), arguments{arguments...}, nextCommand_(firstCommand_) {
        static_assert(sizeof...(Parts) > 0, "a command tells what it takes");
        firstCommand_ = this;
    }
    CommandHandler(const CommandHandler&) = delete;

    static const CommandHandler* find(std::string_view name) {  // case-sensitive
        const CommandHandler* at = firstCommand_;
        while (at && name != at->name) at = at->nextCommand_;
        return at;
    }
    template<class Visit> static void forEach(Visit&& visit) {
        for (const CommandHandler* at = firstCommand_; at; at = at->nextCommand_) visit(*at);
    }

    const char* const name;
    const Work work;
    const std::array<const char*, 4> arguments;

private:
    const CommandHandler* const nextCommand_;
    static inline constinit const CommandHandler* firstCommand_ = nullptr;
};

}  // namespace vexa
