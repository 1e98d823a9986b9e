// The hash FNV-1a. std::hash may give other values in another version of the standard library, so it can't be stored.
#pragma once

#include <cstdint>
#include <string_view>

namespace vexa {

inline constexpr uint64_t stableHashStart = 0xcbf29ce484222325, stableHashPrime = 0x100000001b3;

// Continues a hash: stableHash("b", stableHash("a")) is the hash of "ab".
inline uint64_t stableHash(std::string_view bytes, uint64_t hash = stableHashStart) {
    for (const char byte : bytes) hash = (hash ^ static_cast<uint8_t>(byte)) * stableHashPrime;
    return hash;
}

}  // namespace vexa
