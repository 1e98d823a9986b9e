/*
 * Enciphers texts into byte arrays and deciphers them, and turns such arrays into hexadecimal
 * digits and back. A text goes through EncryptString and, where it must be kept as text, ToString;
 * the way back is FromString and then DecryptString. The methods share no state, and each checks
 * its out pointer before guarded turns exceptions into a result code.
 */
#include <vexa/text_cipher.h>

#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/variant.h"
#include "platform/core/encrypt.h"

namespace vexa {
namespace {

class TextCipherer final : public Object<TextCipherer, ITextCipherer> {
public:
    static constexpr Guid clsid = classes::TextCipherer;
    static constexpr auto className = "TextCipherer";

    HRESULT EncryptString(BSTR text, VARIANT* enciphered) override {
        if (!enciphered) return E_POINTER;
        return guarded([&] { *enciphered = Variant(encryptText(bstrToUtf8(text))).detach(); });
    }
    HRESULT DecryptString(VARIANT enciphered, BSTR* text) override {
        if (!text) return E_POINTER;
        return guarded([&] { return give(text, decryptText(Variant(enciphered).list<uint8_t>())); });
    }
    HRESULT ToString(VARIANT value, BSTR* text) override {
        if (!text) return E_POINTER;
        return guarded([&] {
            std::string digits;
            for (const uint8_t byte : Variant(value).list<uint8_t>()) {
                // The high half comes first: 0xC3 becomes c3.
                digits += "0123456789abcdef"[byte >> 4];
                digits += "0123456789abcdef"[byte & 15];
            }
            return give(text, digits);
        });
    }
    HRESULT FromString(BSTR text, VARIANT* value) override {
        if (!value) return E_POINTER;
        return guarded([&] {
            const std::string digits = lowerCase(bstrToUtf8(text));
            // Must come before digit, which checks nothing itself. An empty text passes and gives
            // an empty array.
            if (digits.size() % 2 || digits.find_first_not_of("0123456789abcdef") != std::string::npos)
                fail(E_INVALIDARG, "This is no text of an enciphered value.");
            // For c this is 99 - 97 + 10 = 12. Capitals would give wrong numbers, hence lowerCase
            // above.
            const auto digit = [&](size_t i) { return digits[i] <= '9' ? digits[i] - '0' : digits[i] - 'a' + 10; };
            std::vector<uint8_t> bytes;
            for (size_t i = 0; i < digits.size(); i += 2)
                bytes.push_back(static_cast<uint8_t>(digit(i) << 4 | digit(i + 1)));
            *value = Variant(bytes).detach();
        });
    }
};
REGISTER_CLASS(TextCipherer);

}  // namespace
}  // namespace vexa
