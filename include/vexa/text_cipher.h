// Enciphers texts for the user who runs the process: they can be read again by the same user on the same machine only.
// Class TextCipherer.
#pragma once

#include <vexa/automation.h>

namespace vexa {

struct ITextCipherer : IUnknown {
    static constexpr Guid iid{"208EB49B-0B5C-4A9E-B577-FF90407127E6"};
    virtual HRESULT EncryptString(BSTR text, VARIANT* enciphered) = 0;
    virtual HRESULT DecryptString(VARIANT enciphered,
                                  BSTR* text) = 0;            // E_FAIL for what was changed or comes from elsewhere
    virtual HRESULT ToString(VARIANT value, BSTR* text) = 0;  // enciphered bytes as hexadecimal text, and back
    virtual HRESULT FromString(BSTR text, VARIANT* value) = 0;
};

namespace classes {
// Answers ITextCipherer.
inline constexpr Guid TextCipherer{"01722EFE-B100-453C-89CF-83008390135F"};
}  // namespace classes

}  // namespace vexa
