// Converts texts between code pages.
#pragma once

#include "platform/com/error.h"
#include "platform/com/text.h"

#include <iconv.h>

#include <algorithm>
#include <cerrno>
#include <string>

namespace vexa {

class Recoder {
public:
    static constexpr const char* utf8 = "UTF-8";

    Recoder(const std::string& from, const std::string& to) : isPlain_(equalNoCase(from, to)) {
        if (isPlain_) return;
        handle_ = iconv_open(to.c_str(), from.c_str());
        if (handle_ == reinterpret_cast<iconv_t>(-1))
            fail(E_FAIL, "The code page " + (to == utf8 ? from : to) + " is unknown.");
    }
    ~Recoder() {
        if (!isPlain_) iconv_close(handle_);
    }
    Recoder(const Recoder&) = delete;
    Recoder& operator=(const Recoder&) = delete;

    // Converts a text. False, with the text unchanged, when the target code page lacks some of its characters. Results
    // of more than `maxSize` bytes are cut between characters; an incomplete character at the end of the input is dropped.
    bool convert(std::string& text, size_t maxSize = std::string::npos) const {
        if (isPlain_) {
            if (maxSize >= text.size()) return true;
            while (maxSize > 0 && (text[maxSize] & 0xC0) == 0x80) --maxSize;
            return text.resize(maxSize), true;
        }
        std::string out(std::min(text.size() * 4 + 4, maxSize), 0);
        char *in = text.data(), *to = out.data();
        size_t left = text.size(), room = out.size();
        const size_t result = iconv(handle_, &in, &left, &to, &room);
        const bool isCut =
            result == static_cast<size_t>(-1) && (errno == EINVAL || (errno == E2BIG && out.size() == maxSize));
        iconv(handle_, nullptr, nullptr, nullptr, nullptr);
        if (result != 0 && !isCut) return false;
        out.resize(out.size() - room);
        text = std::move(out);
        return true;
    }

private:
    bool isPlain_;
    iconv_t handle_{};
};

}  // namespace vexa
