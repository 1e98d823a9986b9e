/*
 * Finds the encoding of a table's texts from three sources in turn: the .cpg file beside it, the
 * mark in its header, and at last the bytes of the column names and records. A source without a
 * usable answer hands over to the next. Only an answer from the last one is flagged as a guess.
 */
#include "platform/tables/code_page.h"

#include "platform/core/file.h"
#include "platform/tables/recoder.h"

#include <cstring>
#include <filesystem>
#include <string_view>

namespace vexa {
namespace {

// No mark stands under two pages, so the order of the entries doesn't matter.
constexpr struct {
    const char* page;
    std::string_view marks;
} markedPages[] = {{"CP437", "\x01\x09\x0B\x0D\x0F\x11\x15\x18\x19\x1B"},
                   {"CP737", "\x6A\x86"},
                   {"CP850", "\x02\x0A\x0E\x10\x12\x14\x16\x1A\x1D\x25\x37"},
                   {"CP852", "\x1F\x22\x23\x40\x64\x87"},
                   {"CP857", "\x6B\x88"},
                   {"CP860", "\x24"},
                   {"CP861", "\x67"},
                   {"CP863", "\x1C\x6C"},
                   {"CP865", "\x08\x17\x66"},
                   {"CP866", "\x26\x65"},
                   {"CP874", "\x50\x7C"},
                   {"CP932", "\x13\x7B"},
                   {"CP936", "\x4D\x7A"},
                   {"CP949", "\x4E\x79"},
                   {"CP950", "\x4F\x78"},
                   {"CP1250", "\xC8"},
                   {"CP1251", "\xC9"},
                   {"CP1252", "\x03\x57\x58\x59"},
                   {"CP1253", "\xCB"},
                   {"CP1254", "\xCA"},
                   {"CP1255", "\x7D"},
                   {"CP1256", "\x7E"},
                   {"CP1257", "\xCC"},
                   {"MACINTOSH", "\x04"},
                   {"MAC-CYRILLIC", "\x96"},
                   {"MAC-CENTRALEUROPE", "\x97"}};

bool isKnown(const std::string& page) {
    const iconv_t converter = iconv_open(Recoder::utf8, page.c_str());
    return converter != reinterpret_cast<iconv_t>(-1) && iconv_close(converter) == 0;
}

// Reads a code page in any common spelling: "1252", "ANSI 1252", "88591", "8859-1", "UTF8". Empty when it is unknown.
std::string codePageNamed(const std::string& name) {
    std::string digits;
    for (const char c : name)
        if (c >= '0' && c <= '9') digits += c;
    if (equalNoCase(name, "UTF8") || equalNoCase(name, Recoder::utf8) || digits == "65001") return Recoder::utf8;
    // The name is tried as written, then as built from its digits: "ANSI 1252" leads to "CP1252",
    // and "8859-1" has the digits 88591 and leads to "ISO-8859-1".
    for (const std::string& page : {name, digits.starts_with("8859") ? "ISO-8859-" + digits.substr(4) : "CP" + digits})
        if (!name.empty() && isKnown(page)) return page;
    return "";
}

bool isAscii(std::string_view text) {
    // Without the cast, bytes from 0x80 would be negative where char is signed, and pass as ASCII.
    return std::ranges::all_of(text, [](char c) { return static_cast<uint8_t>(c) < 0x80; });
}

// Whether letters outside of ASCII are in UTF-8. Fields may end within one.
bool isMostlyUtf8(std::string_view text) {
    size_t letters = 0, others = 0;
    for (size_t i = 0, next; i < text.size(); i = next) {
        const auto first = static_cast<uint8_t>(text[i]);
        // The first byte tells how long the letter should be. "\xC3\xA4" is complete and counts as
        // a letter, whereas a Latin-1 "\xE4" before "r" lacks its two further bytes and counts
        // among `others`, as does a continuation byte on its own.
        const size_t size = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : first >= 0xC0 ? 2 : 1;
        for (next = i + 1; next < i + size && next < text.size() && (text[next] & 0xC0) == 0x80;) ++next;
        if (first >= 0x80) ++(size > 1 && next == i + size ? letters : others);
    }
    return letters > others;
}

}  // namespace

CodePage codePageOf(const std::string& path, std::string_view table) {
    std::string name;
    if (readFileIfThere(cpgOf(path), name)) {
        // If there are only blanks, npos + 1 is 0 and the whole name is erased.
        name.erase(name.find_last_not_of(" \t\r\n") + 1);
        if (const std::string page = codePageNamed(name); !page.empty()) return {page};
    }
    if (table.size() < 32) return {};  // there are no texts
    for (const auto& [page, marks] : markedPages)
        if (marks.find(table[29]) != std::string_view::npos) return {page};
    // The low byte comes first: 0x61 and 0x01 give 97 + 256 = 353. As `table` may be just the
    // beginning of the file, the size is limited to it; otherwise substr below could throw.
    const size_t headSize =
        std::min<size_t>(static_cast<uint8_t>(table[8]) + 256u * static_cast<uint8_t>(table[9]), table.size());
    std::string names;  // of the columns; tables of numbers have no other texts
    // Each column takes 32 bytes, with its name in the first 11 or up to a zero byte. A carriage
    // return ends the list.
    for (size_t at = 32; at + 32 <= headSize && table[at] != '\r'; at += 32)
        names.append(table.data() + at, strnlen(table.data() + at, 11));
    const std::string_view records = table.substr(headSize);
    if (isAscii(names) && isAscii(records)) return {};
    // Latin-1 is the last resort because it has a character for every byte.
    return {isMostlyUtf8(names) || isMostlyUtf8(records) ? Recoder::utf8 : "ISO-8859-1", true};
}

std::string cpgOf(const std::string& path) {
    const auto named = [&](const char* end) { return std::filesystem::path(path).replace_extension(end).string(); };
    // The lower-case path is also the answer when neither file exists.
    return !fileExists(named(".cpg")) && fileExists(named(".CPG")) ? named(".CPG") : named(".cpg");
}

}  // namespace vexa
