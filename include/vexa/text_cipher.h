// Encrypts texts for the user who runs the process: only the same user on the same machine can
// decrypt them. Class TextCipherer.
#pragma once

#include <vexa/automation.h>

namespace vexa {

struct ITextCipherer : IUnknown {
    static constexpr Guid iid{"208EB49B-0B5C-4A9E-B577-FF90407127E6"};
    virtual HRESULT EncryptString(BSTR text, VARIANT* enciphered) = 0;
    // E_FAIL when the bytes were changed, or encrypted by another user or on another machine.
    virtual HRESULT DecryptString(VARIANT enciphered, BSTR* text) = 0;
    virtual HRESULT ToString(VARIANT value, BSTR* text) = 0;  // between encrypted bytes and hexadecimal text
    virtual HRESULT FromString(BSTR text, VARIANT* value) = 0;
};

namespace classes {
// Answers ITextCipherer.
inline constexpr Guid TextCipherer{"01722EFE-B100-453C-89CF-83008390135F"};
}  // namespace classes

}  // namespace vexa
