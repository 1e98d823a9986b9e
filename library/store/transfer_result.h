// The result of the command "TransferFiles", packed as compressed bytes.
#pragma once

#include "platform/com/variant.h"

#include <string>
#include <vector>

namespace vexa {

struct TransferResult {
    struct Error {
        HRESULT code;
        std::string text;
    };
    int32_t processedCount = 0;  // all items, including those that failed
    std::vector<Error> errors;

    void add(HRESULT code, std::string text) { errors.push_back({code, std::move(text)}); }
    Variant pack() const;
    static TransferResult unpack(const Variant& packed);
};

}  // namespace vexa
