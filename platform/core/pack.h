// Packs objects and errors as bytes in a VARIANT, which can cross to other threads and processes and be stored in
// property sets. An unpacked object equals the packed one. Bytes from outside are read as safely as record.h describes.
#pragma once

#include <vexa/persist.h>
#include <vexa/ref.h>

#include "platform/com/variant.h"

#include <string>

namespace vexa {

Variant PackObject(IUnknown* object);              // empty for null; raises for an object that can't be stored
Ref<IUnknown> UnpackObject(const Variant& value);  // also an object that wasn't packed; null for an empty value

// An error code with its text. Loading sets the text on the calling thread, as if the error had occurred there, and
// returns the code; S_OK when the value is no error.
Variant packError(HRESULT code, const std::string& text);
HRESULT LoadErrorInfoFromBlob(const Variant& value);

Ref<IBlobStream> newBlobStream(std::span<const uint8_t> bytes);  // in memory, with a copy of the bytes
std::span<const uint8_t> bytesIn(IBlobStream& stream);           // valid until the stream changes

std::string base64(std::span<const uint8_t> bytes);
std::vector<uint8_t> fromBase64(std::string_view text);  // raises E_INVALIDARG for any other text

}  // namespace vexa
