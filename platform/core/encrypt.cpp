/*
 * Seals a text under the user's key and opens it again, with OpenSSL's AES-256-GCM. Both
 * directions get their context from `start`, which loads the key, or makes it if there is none
 * yet. The nonce and tag travel in front of the enciphered text, so that reading needs only the
 * key file besides. A failing OpenSSL call ends in `require`, which raises E_FAIL.
 */
#include "platform/core/encrypt.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/settings.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <algorithm>
#include <array>
#include <memory>

namespace vexa {
namespace {

constexpr size_t keySize = 32, nonceSize = 12, tagSize = 16;
constexpr uint8_t version = 1;

using Bytes = std::vector<uint8_t>;
using Context = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

// OpenSSL reports success as 1 and failure as 0 or a negative number, so a test for zero wouldn't
// be enough.
void require(int done) {
    if (done != 1) fail(E_FAIL, "The text can't be enciphered or deciphered.");
}

Bytes random(size_t count) {
    Bytes bytes(count);
    require(RAND_bytes(bytes.data(), static_cast<int>(count)));
    return bytes;
}

std::string userKey() {
    const std::string folder = settingsFolder(), path = folder + "/text.key";
    std::string key;
    if (!readFileIfThere(path, key)) {
        makeFolders(folder, 0700);
        const FileLock turn(folder + "/text.key.lock");  // two processes must not make two keys
        // Another process may have written its key while this one waited for the lock. Replacing
        // that key would make texts already enciphered with it unreadable.
        if (!readFileIfThere(path, key)) {
            const Bytes fresh = random(keySize);
            key.assign(fresh.begin(), fresh.end());
            replaceFile(path, key, 0600);
        }
    }
    // OpenSSL takes 32 bytes from the pointer without knowing the string's length, so a shorter
    // key would be read past its end.
    if (key.size() != keySize) fail(E_FAIL, "The key in " + path + " is damaged.");
    return key;
}

Context start(bool sealing, const uint8_t* nonce) {
    Context context(EVP_CIPHER_CTX_new(), &EVP_CIPHER_CTX_free);
    if (!context) fail(E_OUTOFMEMORY);
    const std::string key = userKey();
    require(EVP_CipherInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, reinterpret_cast<const uint8_t*>(key.data()),
                              nonce, sealing));
    return context;
}

}  // namespace

// Layout of the result: version, nonce, tag, text.
std::vector<uint8_t> encryptText(std::string_view text) {
    // GCM must never use a nonce twice with the same key, so each text gets a new one.
    const Bytes nonce = random(nonceSize);
    const Context context = start(true, nonce.data());
    Bytes sealedText(1 + nonceSize + tagSize + text.size());
    sealedText[0] = version;
    std::copy(nonce.begin(), nonce.end(), sealedText.begin() + 1);
    // The tag starts at byte 13 and the enciphered text at byte 29; a text of 5 bytes gives 34 in
    // all.
    uint8_t* tag = sealedText.data() + 1 + nonceSize;
    int length = 0;
    require(EVP_CipherUpdate(context.get(), tag + tagSize, &length, reinterpret_cast<const uint8_t*>(text.data()),
                             static_cast<int>(text.size())));
    // Completes the tag, which can't be fetched before this call.
    require(EVP_CipherFinal_ex(context.get(), tag + tagSize + length, &length));
    require(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_GET_TAG, tagSize, tag));
    return sealedText;
}

std::string decryptText(const std::vector<uint8_t>& sealedText) {
    constexpr size_t head = 1 + nonceSize + tagSize;
    // Exactly 29 bytes are valid: they hold an empty text.
    if (sealedText.size() < head || sealedText[0] != version) fail(E_FAIL, "This is no text that was enciphered here.");
    const Context context = start(false, sealedText.data() + 1);
    std::string text(sealedText.size() - head, 0);
    auto* out = reinterpret_cast<uint8_t*>(text.data());
    std::array<uint8_t, tagSize> tag;
    std::copy_n(sealedText.begin() + 1 + nonceSize, tagSize, tag.begin());
    int length = 0;
    require(EVP_CipherUpdate(context.get(), out, &length, sealedText.data() + head, static_cast<int>(text.size())));
    require(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_TAG, tagSize, tag.data()));
    // Compares the tag, so it must be set before. Until this succeeds, `text` is unverified and
    // mustn't be returned.
    require(EVP_CipherFinal_ex(context.get(), out + length, &length));
    return text;
}

}  // namespace vexa
