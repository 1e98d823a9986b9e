/*
 * Turns objects and errors into byte arrays in a VARIANT and back, by way of a stream in memory.
 * LoadErrorInfoFromBlob has to read mark, code and text in the order in which packError writes
 * them; the mark tells such bytes from a packed object. The base64 functions stand apart and share
 * one table of digits.
 */
#include "platform/core/pack.h"

#include "platform/core/stream.h"

namespace vexa {
namespace {

constexpr VARTYPE bytesType = VT_ARRAY | VT_UI1;
constexpr uint32_t errorMark = 0x52524545;  // no class id of this system begins with these bytes

constexpr char digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

}  // namespace

Ref<IBlobStream> newBlobStream(std::span<const uint8_t> bytes) {
    // SetBuffer takes a 32-bit count, so the cast below would cut a larger size.
    if (bytes.size() > UINT32_MAX) fail(E_OUTOFMEMORY);
    const Ref<IBlobStream> stream = newMemoryStream();
    check(stream->SetBuffer(bytes.data(), static_cast<uint32_t>(bytes.size())));
    return stream;
}
std::span<const uint8_t> bytesIn(IBlobStream& stream) {
    const uint8_t* bytes = nullptr;
    uint32_t count = 0;
    check(stream.GetBuffer(&bytes, &count));
    return {bytes, count};
}

Variant PackObject(IUnknown* object) {
    if (!object) return {};
    const Ref<IBlobStream> memory = newMemoryStream();
    SaveObject(object, memory.get());
    return SafeArray::of(bytesIn(*memory));
}

Ref<IUnknown> UnpackObject(const Variant& value) {
    if (value.empty()) return nullptr;
    if (value.type() == VT_UNKNOWN) return value.object();
    if (value.type() != bytesType) fail(E_INVALIDARG, "The value holds no object.");
    return loadAnyObject(newBlobStream(value.list<uint8_t>()).get());
}

Variant packError(HRESULT code, const std::string& text) {
    const Ref<IBlobStream> memory = newMemoryStream();
    StreamWriter out(memory.get());
    out.put(errorMark);
    out.put(code);
    out.text(text);
    return SafeArray::of(bytesIn(*memory));
}

HRESULT LoadErrorInfoFromBlob(const Variant& value) {
    // Mark and code take 4 bytes each and the text follows, so anything under 12 bytes counts as
    // no error and isn't read at all.
    if (value.type() != bytesType || countOf(value) < 12) return S_OK;
    const Ref<IBlobStream> memory = newBlobStream(value.list<uint8_t>());
    StreamReader in(memory.get());
    if (in.get<uint32_t>() != errorMark) return S_OK;
    const auto code = in.get<HRESULT>();
    setErrorText(code, in.text());
    return code;
}

std::string base64(std::span<const uint8_t> bytes) {
    std::string text;
    for (size_t i = 0; i < bytes.size(); i += 3) {
        uint32_t three = 0;
        for (size_t k = 0; k < 3; ++k) three = three << 8 | (i + k < bytes.size() ? bytes[i + k] : 0);
        // Digits that no input bit reaches become '='. The single byte 77 gives three = 77 << 16,
        // hence digits 19 and 16: "TQ==".
        for (size_t k = 0; k < 4; ++k) text += i + k > bytes.size() ? '=' : digits[three >> (18 - 6 * k) & 63];
    }
    return text;
}

std::vector<uint8_t> fromBase64(std::string_view text) {
    const size_t end = std::min(text.find('='), text.size());
    std::vector<uint8_t> bytes;
    uint32_t bitBuffer = 0;
    int bits = 0;
    for (const char c : text.substr(0, end)) {
        // strchr would find a zero character at the table's end, so it is ruled out first.
        const char* digit = c ? std::strchr(digits, c) : nullptr;
        if (!digit) fail(E_INVALIDARG, "The text doesn't stand for bytes.");
        bitBuffer = bitBuffer << 6 | static_cast<uint32_t>(digit - digits);
        // Used bits may run out at the top, as the cast keeps the lowest 8. For "TQ==", 19 << 6 |
        // 16 is 1232 with 12 bits, and 1232 >> 4 is 77 again.
        if ((bits += 6) >= 8) bytes.push_back(static_cast<uint8_t>(bitBuffer >> (bits -= 8)));
    }
    if (text.size() % 4 != 0 || text.size() - end > 2) fail(E_INVALIDARG, "The text doesn't stand for bytes.");
    return bytes;
}

}  // namespace vexa
