// Objects and errors as bytes in a VARIANT, which crosses to other threads and processes and into property sets. What was
// unpacked equals what was packed. Packed bytes may come from outside: reading them is as safe as record.h says.
#pragma once

#include <vexa/ref.h>

#include "platform/com/variant.h"

#include <string>

namespace vexa {

Variant PackObject(IUnknown* object);              // empty for null; raises for one that can't be stored
Ref<IUnknown> UnpackObject(const Variant& value);  // also an object that wasn't packed; null for an empty value

// A failure with its text. Loading puts the text on the calling thread, as if the failure had happened there, and gives
// the code; S_OK for a value that is no error.
Variant packError(HRESULT code, const std::string& text);
HRESULT LoadErrorInfoFromBlob(const Variant& value);

std::string base64(std::span<const uint8_t> bytes);
std::vector<uint8_t> fromBase64(std::string_view text);  // raises E_INVALIDARG for any other text

}  // namespace vexa
