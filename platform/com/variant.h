// Variant owns a VARIANT, which carries values of any type through interfaces. It is made from C++ values and read by
// type, with conversion between numbers and texts (in the C locale):
//     Variant value(2.5);  value.as<int32_t>();  value.text();  value.object<IPoint>();  value.list<double>();
#pragma once

#include <vexa/ref.h>

#include "platform/com/safe_array.h"
#include "platform/com/text.h"

#include <concepts>
#include <cstring>
#include <string>

namespace vexa {

class Variant {
public:
    Variant() = default;
    template<std::same_as<bool> T>  // bool alone: pointers and enumerations would convert to bool silently
    Variant(T value) {
        v_.vt = VT_BOOL;
        v_.boolean = value ? VARIANT_TRUE : VARIANT_FALSE;
    }
    template<class T>
    requires(vartypeOf<T> != VT_EMPTY) Variant(T value) {
        v_.vt = vartypeOf<T>;
        std::memcpy(&v_.i8, &value, sizeof value);
    }
    Variant(std::string_view text) {
        v_.text = Bstr(text).detach();
        v_.vt = VT_BSTR;
    }
    Variant(const char* text) : Variant(std::string_view(text)) {}
    Variant(const std::string& text) : Variant(std::string_view(text)) {}
    template<class I> Variant(const Ref<I>& object) {
        v_.vt = VT_UNKNOWN;
        v_.unknown = Ref<IUnknown>(object).detach();
    }
    Variant(SafeArray array) {
        v_.vt = VT_ARRAY | array.get()->type;
        v_.array = array.detach();
    }
    template<class T> Variant(const std::vector<T>& values) : Variant(SafeArray::of(std::span(values))) {}

    // Copies the value, also one behind a pointer.
    explicit Variant(const VARIANT& value) { check(VariantCopyInd(&v_, &value)); }
    Variant(const Variant& other) : Variant(other.v_) {}
    Variant(Variant&& other) noexcept : v_(std::exchange(other.v_, VARIANT{})) {}
    Variant& operator=(Variant other) noexcept {
        std::swap(v_, other.v_);
        return *this;
    }
    ~Variant() { VariantClear(&v_); }

    const VARIANT& get() const { return v_; }
    operator const VARIANT&() const { return v_; }
    VARIANT* out() {
        VariantClear(&v_);
        return &v_;
    }
    VARIANT detach() { return std::exchange(v_, VARIANT{}); }

    VARTYPE type() const { return v_.vt; }
    bool empty() const { return v_.vt == VT_EMPTY || v_.vt == VT_NULL; }
    bool isArray() const { return (v_.vt & VT_ARRAY) != 0; }
    bool isNumber() const;

    // Conversions raise DISP_E_TYPEMISMATCH or DISP_E_OVERFLOW when the value can't be converted.
    template<class T>
    requires std::is_arithmetic_v<T> T as()
    const {
        if constexpr (std::is_same_v<T, bool>) return convertedTo(VT_BOOL).v_.boolean != 0;
        else {
            T value;
            const Variant converted = convertedTo(vartypeOf<T>);
            std::memcpy(&value, &converted.v_.i8, sizeof value);
            return value;
        }
    }
    std::string text() const { return bstrToUtf8(convertedTo(VT_BSTR).v_.text); }
    template<class I = IUnknown> Ref<I> object() const {
        return v_.vt == VT_UNKNOWN ? queryAs<I>(v_.unknown) : Ref<I>();
    }
    template<class T> std::vector<T> list() const;  // from an array of any number type, or from a single number

    Variant convertedTo(VARTYPE type) const {
        Variant converted;
        check(VariantChangeType(&converted.v_, &v_, type), "The value is of another type.");
        return converted;
    }
    bool operator==(const Variant& other) const;  // compares type and value; NaN equals NaN; arrays element by element

private:
    VARIANT v_;
};

// Copies a value into a caller's VARIANT, which must be uninitialised or empty. See give.h.
inline HRESULT give(VARIANT* out, const Variant& value) {
    if (!out) return E_POINTER;
    *out = {};
    return VariantCopy(out, &value.get());
}

const SAFEARRAY* arrayOf(const VARIANT& value);  // also an array by reference; null when the value is no array

// Element `index` of an array in memory order; of other values the value itself.
Variant elementOf(const VARIANT& value, size_t index);
size_t countOf(const VARIANT& value);  // 1 for a single value, 0 for an empty one

template<class T> std::vector<T> Variant::list() const {
    if (const SAFEARRAY* array = arrayOf(v_); array && array->type == vartypeOf<T>) {
        const std::span<T> all = elementsOf<T>(array);
        return {all.begin(), all.end()};
    }
    std::vector<T> values;
    for (size_t i = 0, count = countOf(v_); i < count; ++i) values.push_back(elementOf(v_, i).template as<T>());
    return values;
}

}  // namespace vexa
