// Reads numbers from the members of a solution, which an engine may have left out or written otherwise.
#pragma once

#include "platform/core/json.h"

#include <nlohmann/json.hpp>

#include <cmath>
#include <cstdint>
#include <optional>

namespace vexa {

inline std::optional<double> numberIn(const Json& object, const char* member) {
    const auto found = object.find(member);
    if (found == object.end() || !found->is_number()) return std::nullopt;
    return found->get<double>();
}
inline std::optional<int32_t> integerIn(const Json& object, const char* member) {
    const auto number = numberIn(object, member);
    return number && std::fabs(*number) <= INT32_MAX ? std::optional(static_cast<int32_t>(*number)) : std::nullopt;
}
// Elements that aren't numbers become 0. Empty when there is no such array.
inline std::vector<double> numbersIn(const Json& object, const char* member) {
    std::vector<double> numbers;
    for (const Json& one : listIn(object, member)) numbers.push_back(one.is_number() ? one.get<double>() : 0);
    return numbers;
}

}  // namespace vexa
