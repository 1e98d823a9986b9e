/*
 * Returns text unchanged unless its UTF-16 form contains a low surrogate without a high one before
 * it; then every byte is taken as one character and encoded as UTF-8.
 */
#include "spectral/readable_text.h"

#include <vexa/text.h>

namespace vexa {

std::string readableText(const std::string& text) {
    const std::u16string wide = toUtf16(text);
    char16_t previousUnit = 0;
    for (char16_t unit : wide) {
        const bool isLowHalf = unit >= 0xDC00 && unit < 0xE000,
                   followsHigh = previousUnit >= 0xD800 && previousUnit < 0xDC00;
        if (isLowHalf && !followsHigh) {  // invalid UTF-8, so it must be Latin-1
            std::u16string latin;
            // The cast prevents sign extension: byte 0xE9 has to become U+00E9, not U+FFE9.
            for (char c : text) latin += static_cast<uint8_t>(c);
            return toUtf8(latin);
        }
        previousUnit = unit;
    }
    return text;
}

}  // namespace vexa
