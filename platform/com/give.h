// What every getter does: test the out-pointer, then hand over the value.
//     HRESULT get_Width(int32_t* out) override { return give(out, width_); }
#pragma once

#include <vexa/ref.h>

#include "platform/com/error.h"
#include "platform/com/text.h"

#include <concepts>

namespace vexa {

template<class T, std::convertible_to<T> V>
requires std::is_arithmetic_v<T> HRESULT give(T* out, V value) {
    if (!out) return E_POINTER;
    *out = static_cast<T>(value);
    return S_OK;
}

// C++'s bool becomes VARIANT_TRUE or VARIANT_FALSE.
inline HRESULT give(VARIANT_BOOL* out, bool value) {
    if (!out) return E_POINTER;
    *out = value ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

inline HRESULT give(Guid* out, const Guid& value) {
    if (!out) return E_POINTER;
    *out = value;
    return S_OK;
}

inline HRESULT give(BSTR* out, std::string_view text) {
    if (!out) return E_POINTER;
    return guarded([&] { *out = Bstr(text).detach(); });
}

// An object comes with a reference of its own; a null one is a value too.
template<class I, class D>
requires std::convertible_to<D*, I*> HRESULT give(I** out, const Ref<D>& object) {
    if (!out) return E_POINTER;
    *out = Ref<I>(object).detach();
    return S_OK;
}

}  // namespace vexa
