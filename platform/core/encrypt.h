// Secrets at rest: AES-256 in Galois/counter mode with a random key of the user's own, made at first use and kept in
// the settings folder where only the user can read it. Whoever changes a byte makes the text unreadable, not another
// one.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

std::vector<uint8_t> encryptText(std::string_view text);
std::string decryptText(const std::vector<uint8_t>& sealed);  // raises E_FAIL

}  // namespace vexa
