// What a worker returns for a command, and its stored form, in which it comes from other machines.
#pragma once

#include <vexa/persist.h>

#include "platform/com/variant.h"

#include <chrono>
#include <string>

namespace vexa {

struct CommandAnswer {
    bool isQuick() const { return took < std::chrono::milliseconds(1); }

    Variant value;
    HRESULT status = S_OK;
    std::string error;
    std::chrono::steady_clock::duration took{};  // without the way from and to other machines
};

// The stored form has the status `unstorable` instead of a value that can't be stored.
inline constexpr auto unstorable = static_cast<HRESULT>(0x80048090);
Ref<IBlobStream> storedAnswer(const CommandAnswer& answer);
CommandAnswer answerIn(IBlobStream& stored);

}  // namespace vexa
