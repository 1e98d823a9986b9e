/*
 * Converts between UTF-8 and UTF-16 so that any bytes survive the way there and back, compares
 * names, and allocates BSTRs. toUtf16 takes one sequence at a time from decode and turns each
 * invalid byte into a lone surrogate, which toUtf8 recognizes and writes as that byte again.
 * Comparisons ignore case for ASCII letters only. A BSTR has its length in front of the
 * characters, so the functions for it must be used together.
 */
#include "platform/com/text.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace vexa {
namespace {

// Decodes the UTF-8 sequence at the start of `text` and gives its length; 0 for an invalid one.
size_t decode(std::string_view text, char32_t& code) {
    const auto byte = [&](size_t i) { return static_cast<uint8_t>(text[i]); };
    // Checks the end as well, so a sequence that is cut off counts as invalid and nothing is read
    // past the text.
    const auto follows = [&](size_t i) { return i < text.size() && (byte(i) & 0xC0) == 0x80; };
    // Needs at least one byte, which the loop in toUtf16 ensures.
    const uint8_t leadByte = byte(0);
    if (leadByte < 0x80) return code = leadByte, 1;
    // Lead bytes C0 and C1 are left out, as they could only spell ASCII in two bytes. C3 A9 gives
    // 3 << 6 | 0x29 = 0xE9.
    if (leadByte >= 0xC2 && leadByte < 0xE0 && follows(1)) return code = (leadByte & 0x1Fu) << 6 | (byte(1) & 0x3Fu), 2;
    if (leadByte >= 0xE0 && leadByte < 0xF0 && follows(1) && follows(2)) {
        code = (leadByte & 0x0Fu) << 12 | (byte(1) & 0x3Fu) << 6 | (byte(2) & 0x3Fu);
        // Refuses codes that fit in fewer bytes, and surrogates: ED A0 80 would be 0xD800.
        return code >= 0x800 && (code < 0xD800 || code > 0xDFFF) ? 3 : 0;
    }
    if (leadByte >= 0xF0 && leadByte < 0xF5 && follows(1) && follows(2) && follows(3)) {
        code = (leadByte & 0x07u) << 18 | (byte(1) & 0x3Fu) << 12 | (byte(2) & 0x3Fu) << 6 | (byte(3) & 0x3Fu);
        return code >= 0x10000 && code <= 0x10FFFF ? 4 : 0;
    }
    return 0;
}

void encode(char32_t code, std::string& out) {
    // Writes one following byte with the six bits of the code that start at `shift`.
    const auto tail = [&](int shift) { out += static_cast<char>(0x80 | ((code >> shift) & 0x3F)); };
    if (code < 0x80) {
        out += static_cast<char>(code);
    } else if (code < 0x800) {
        out += static_cast<char>(0xC0 | code >> 6);
        tail(0);
    } else if (code < 0x10000) {
        out += static_cast<char>(0xE0 | code >> 12);
        tail(6);
        tail(0);
    } else {
        out += static_cast<char>(0xF0 | code >> 18);
        tail(12);
        tail(6);
        tail(0);
    }
}

// Bytes from 0x80 up stay as they are, so UTF-8 sequences aren't damaged.
char lowerLetter(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

}  // namespace

std::u16string toUtf16(std::string_view text) {
    std::u16string out;
    // Enough for any input: a sequence never gives more units than it has bytes.
    out.reserve(text.size());
    while (!text.empty()) {
        char32_t code = 0;
        size_t byteCount = decode(text, code);
        if (byteCount == 0) {
            // Only bytes from 0x80 up can be invalid, so the result lies between 0xDC80 and
            // 0xDCFF; FF becomes 0xDCFF.
            code = 0xDC00u + static_cast<uint8_t>(text[0]);
            byteCount = 1;
        }
        if (code >= 0x10000) {
            // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000 in the same step. U+1F30D
            // gives 0xD83C and 0xDF0D.
            out += static_cast<char16_t>(0xD7C0 + (code >> 10));
            out += static_cast<char16_t>(0xDC00 + (code & 0x3FF));
        } else {
            out += static_cast<char16_t>(code);
        }
        text.remove_prefix(byteCount);
    }
    return out;
}

std::string toUtf8(std::u16string_view text) {
    std::string out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        const char16_t unit = text[i];
        const bool pair = (unit & 0xFC00) == 0xD800 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
        // A pair uses up two units, hence the ++i. A lone unit from 0xDC80 to 0xDCFF is a byte
        // kept by toUtf16; other lone surrogates have no UTF-8 form and become U+FFFD, so they
        // don't come back.
        if (pair) encode(0x10000u + ((unit & 0x3FFu) << 10) + (text[++i] & 0x3FFu), out);
        else if (unit >= 0xDC80 && unit <= 0xDCFF) out += static_cast<char>(unit & 0xFF);
        else if ((unit & 0xF800) == 0xD800) encode(0xFFFD, out);
        else encode(unit, out);
    }
    return out;
}

bool equalNoCase(std::string_view a, std::string_view b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char x, char y) { return lowerLetter(x) == lowerLetter(y); });
}

std::string lowerCase(std::string_view text) {
    std::string out(text);
    std::transform(out.begin(), out.end(), out.begin(), lowerLetter);
    return out;
}

// Orders numbers inside names by value, so "a2" comes before "a10".
std::strong_ordering naturalOrder(std::string_view a, std::string_view b) {
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    // Keeps the last digit even if it is zero: "000" gives "0".
    const auto takeNumber = [&](std::string_view text, size_t& at) {  // the digits without leading zeros
        while (at + 1 < text.size() && text[at] == '0' && isDigit(text[at + 1])) ++at;
        const size_t start = at;
        while (at < text.size() && isDigit(text[at])) ++at;
        return text.substr(start, at - start);
    };
    size_t i = 0, j = 0;
    while (i < a.size() && j < b.size()) {
        if (isDigit(a[i]) && isDigit(b[j])) {
            const std::string_view x = takeNumber(a, i), y = takeNumber(b, j);
            // Without leading zeros the longer number is the greater one, and equal lengths
            // compare digit by digit. Nothing is converted, so numbers of any length work.
            if (x.size() != y.size()) return x.size() <=> y.size();
            if (const auto order = x <=> y; order != 0) return order;
        } else {
            const auto x = static_cast<unsigned char>(lowerLetter(a[i++])),
                       y = static_cast<unsigned char>(lowerLetter(b[j++]));
            if (x != y) return x <=> y;
        }
    }
    if (i < a.size() || j < b.size()) return a.size() - i <=> b.size() - j;
    // Names that differ only in case or leading zeros still get a fixed order: "a01" comes before
    // "a1". Only identical texts are equal.
    return a <=> b;
}

// A BSTR points to its characters, behind their length; a zero character follows them.
BSTR SysAllocStringLen(const char16_t* text, uint32_t count) {
    // Keeps the size of the whole block, with length and final zero, within 32 bits.
    if (count > (UINT32_MAX - 16) / 2) return nullptr;
    auto* block = static_cast<uint64_t*>(std::malloc(8 + size_t{count} * 2 + 2));
    if (!block) return nullptr;
    *block = count;
    auto* out = reinterpret_cast<char16_t*>(block + 1);
    // Without a text the characters stay uninitialized for the caller to fill.
    if (text) std::memcpy(out, text, size_t{count} * 2);
    out[count] = 0;
    return out;
}
BSTR SysAllocString(const char16_t* text) {
    if (!text) return nullptr;
    return SysAllocStringLen(text, static_cast<uint32_t>(std::char_traits<char16_t>::length(text)));
}
void SysFreeString(BSTR text) {
    // Steps back over the length to the address malloc gave, so only pointers from
    // SysAllocStringLen or SysAllocString fit here.
    if (text) std::free(reinterpret_cast<uint64_t*>(text) - 1);
}
// The stored length counts characters, not bytes, and includes zeros inside the text.
uint32_t SysStringLen(BSTR text) { return text ? static_cast<uint32_t>(reinterpret_cast<uint64_t*>(text)[-1]) : 0; }

}  // namespace vexa
