// Encrypts secrets that are stored: AES-256 in Galois/counter mode, with a random key for each user. The key is made at
// first use and lies in the settings folder, readable by the user alone. A text of which a byte was changed can't be
// decrypted.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vexa {

std::vector<uint8_t> encryptText(std::string_view text);
std::string decryptText(const std::vector<uint8_t>& sealedText);  // raises E_FAIL

}  // namespace vexa
