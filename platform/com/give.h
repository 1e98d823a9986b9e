// Helpers for getters, which check the out-pointer and hand over a value, for setters that only store one, and for
// lists that come as a count and arrays.
//     HRESULT get_Width(int32_t* out) override { return give(out, width_); }
//     HRESULT put_Name(BSTR name) override { return keep(name_, name); }
//     PROPERTY(int32_t, Width, width_);               // both at once: of a number, a flag, a text or a VARIANT
//     PROPERTY_OBJECT(ISpatialReference, Map, map_);  // get_Map and putref_Map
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

// Converts C++'s bool to VARIANT_TRUE or VARIANT_FALSE.
inline HRESULT give(VARIANT_BOOL* out, bool value) {
    if (!out) return E_POINTER;
    *out = value ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

// Answers twice: by the out-parameter, and by S_OK for yes and S_FALSE for no.
inline HRESULT tell(VARIANT_BOOL* out, bool yes) {
    const HRESULT given = give(out, yes);
    return given < 0 || yes ? given : S_FALSE;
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

// The caller gets a reference of its own. Null is a valid value.
template<class I, class D>
requires std::convertible_to<D*, I*> HRESULT give(I** out, const Ref<D>& object) {
    if (!out) return E_POINTER;
    *out = Ref<I>(object).detach();
    return S_OK;
}

// Whether a list of `count` elements lacks one of its arrays. An empty list needs none: its vector::data() may be null.
template<class... T> bool lacksArray(int32_t count, const T*... arrays) { return count != 0 && (!arrays || ...); }

inline HRESULT keep(std::string& own, BSTR text) {
    return guarded([&] { own = bstrToUtf8(text); });
}
template<class T, class V>
requires std::constructible_from<T, V> HRESULT keep(T& own, const V& value) {
    return guarded([&] { own = T(value); });
}

}  // namespace vexa

#define PROPERTY(Type, Name, member)                                         \
    HRESULT get_##Name(Type* value) override { return give(value, member); } \
    HRESULT put_##Name(Type value) override { return keep(member, value); }  \
    static_assert(true)
#define PROPERTY_OBJECT(Interface, Name, member)                                       \
    HRESULT get_##Name(Interface** object) override { return give(object, member); }   \
    HRESULT putref_##Name(Interface* object) override { return keep(member, object); } \
    static_assert(true)
