// Converts text between UTF-8, which programs use, and UTF-16, which interfaces use. Bytes that aren't valid UTF-8
// (file names may contain any) become lone surrogates U+DC80..U+DCFF and come back as the same bytes.
#pragma once

#include <vexa/automation.h>

#include <string>
#include <string_view>
#include <utility>

namespace vexa {

std::u16string toUtf16(std::string_view text);
std::string toUtf8(std::u16string_view text);
inline std::string toUtf8(const char16_t* text) { return text ? toUtf8(std::u16string_view(text)) : std::string(); }
// The BSTR's own length counts, so that the text may contain zeros.
inline std::string bstrToUtf8(BSTR text) {
    return text ? toUtf8(std::u16string_view(text, SysStringLen(text))) : std::string();
}

// Owns a BSTR; `out()` for out-arguments.
class Bstr {
public:
    Bstr() = default;
    Bstr(std::string_view text) {
        const std::u16string wide = toUtf16(text);
        text_ = SysAllocStringLen(wide.data(), static_cast<uint32_t>(wide.size()));
    }
    Bstr(const char* text) : Bstr(std::string_view(text)) {}
    Bstr(const std::string& text) : Bstr(std::string_view(text)) {}
    Bstr(Bstr&& other) noexcept : text_(other.detach()) {}
    Bstr& operator=(Bstr&& other) noexcept {
        std::swap(text_, other.text_);
        return *this;
    }
    ~Bstr() { SysFreeString(text_); }

    operator BSTR() const { return text_; }
    std::string str() const { return bstrToUtf8(text_); }
    BSTR detach() { return std::exchange(text_, nullptr); }
    BSTR* out() {
        SysFreeString(detach());
        return &text_;
    }

private:
    BSTR text_ = nullptr;
};

}  // namespace vexa
