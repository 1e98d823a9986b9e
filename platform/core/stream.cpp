#include "platform/core/stream.h"

#include "platform/com/text.h"

#include <algorithm>

namespace vexa {

void StreamWriter::bytes(const void* data, size_t count) {
    auto* next = static_cast<const uint8_t*>(data);
    while (count > 0) {
        const auto piece = static_cast<uint32_t>(std::min<size_t>(count, 1u << 30));
        uint32_t written = 0;
        check(stream_->Write(next, piece, &written));
        if (written != piece) fail(STG_E_MEDIUMFULL, "The stream took only a part of what was written.");
        next += piece;
        count -= piece;
    }
}

void StreamWriter::text(std::string_view text) {
    const std::u16string wide = toUtf16(text);
    put(static_cast<int32_t>(wide.size()));
    bytes(wide.data(), wide.size() * 2);
}

void StreamReader::bytes(void* data, size_t count) {
    auto* next = static_cast<uint8_t*>(data);
    while (count > 0) {
        const auto piece = static_cast<uint32_t>(std::min<size_t>(count, 1u << 30));
        uint32_t read = 0;
        check(stream_->Read(next, piece, &read));
        if (read != piece) fail(E_FAIL, "The stored data ends too early.");
        next += piece;
        count -= piece;
    }
}

std::string StreamReader::text() {
    const size_t units = count(2);
    std::u16string wide(units, 0);
    bytes(wide.data(), units * 2);
    return toUtf8(wide);
}

size_t StreamReader::checked(int64_t count, size_t bytesEach) const {
    uint64_t size = 0, position = 0;
    check(stream_->GetSize(&size));
    check(stream_->Seek(0, IStream::FromCurrent, &position));
    const uint64_t left = size > position ? size - position : 0;
    if (count < 0 || (bytesEach > 0 && static_cast<uint64_t>(count) > left / bytesEach))
        fail(E_FAIL, "The stored data is damaged: it announces more than it holds.");
    return static_cast<size_t>(count);
}

}  // namespace vexa
