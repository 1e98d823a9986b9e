/*
 * Copies, clears, converts and compares VARIANTs. A conversion starts in VariantChangeType, which
 * takes a copy free of references; `convert` then reads that into a Number and stores it in the
 * wanted type with a range check. Results are built aside and reach the target last, so a failed
 * copy or conversion leaves the target as it was. A VARIANT owns its text, array or object, except
 * under VT_BYREF, where the memory belongs to somebody else.
 */
#include "platform/com/variant.h"

#include "platform/com/numbers.h"

#include <cmath>

namespace vexa {
namespace {

bool isNumeric(VARTYPE type) {
    return type != VT_BSTR && type != VT_UNKNOWN && type != VT_VARIANT && sizeOfVartype(type) > 0;
}

// A number as a 64-bit integer or a double, so that no type loses digits.
struct Number {
    // Tells which field is exact. `realValue` is filled for whole numbers too, but rounded where a
    // double lacks the digits, beyond 2^53.
    bool isWhole;
    int64_t integer;  // see `isLarge` for unsigned 64-bit values above its range
    double realValue;
    bool isLarge = false;
};

// UINT64_MAX becomes the integer -1 with `isLarge` set; a cast back to uint64_t restores it.
template<std::integral T> Number wholeNumber(T value) {
    return {true, static_cast<int64_t>(value), static_cast<double>(value), !std::in_range<int64_t>(value)};
}

bool readNumeric(const VARIANT& value, Number& number) {
    switch (value.vt) {
        case VT_EMPTY: number = wholeNumber(0); return true;
        case VT_I1: number = wholeNumber(value.i1); return true;
        case VT_UI1: number = wholeNumber(value.u1); return true;
        case VT_I2: number = wholeNumber(value.i2); return true;
        case VT_UI2: number = wholeNumber(value.u2); return true;
        // True is stored as -1 and keeps that value as a number.
        case VT_BOOL: number = wholeNumber(value.boolean); return true;
        case VT_I4:
        case VT_INT:
        case VT_ERROR: number = wholeNumber(value.i4); return true;
        case VT_UI4:
        case VT_UINT: number = wholeNumber(value.u4); return true;
        case VT_I8: number = wholeNumber(value.i8); return true;
        case VT_UI8: number = wholeNumber(value.u8); return true;
        case VT_R4: number = {false, 0, value.r4}; return true;
        case VT_R8:
        case VT_DATE: number = {false, 0, value.r8}; return true;
        case VT_BSTR: {
            const std::string text = bstrToUtf8(value.text);
            int64_t integer;
            // Whole numbers are tried first, because a double would lose digits of long ones.
            // "18446744073709551615" fails as int64_t, fits uint64_t and is marked large; "1.5"
            // fails both and is read as a double.
            if (readInteger(text, integer)) return number = wholeNumber(integer), true;
            uint64_t large;
            if (readInteger(text, large)) return number = wholeNumber(large), true;
            number = {false, 0, 0};
            return readNumber(text, number.realValue);
        }
        // VT_NULL, objects and arrays end here, unlike VT_EMPTY, which counts as 0.
        default: return false;
    }
}

template<class T> HRESULT store(const Number& number, T& target) {
    if constexpr (std::is_floating_point_v<T>) {
        target = static_cast<T>(number.realValue);
        // A finite number that becomes infinite was too large, such as 1e39 for a float. Infinity
        // itself and NaN pass.
        return std::isinf(target) && !std::isinf(number.realValue) ? DISP_E_OVERFLOW : S_OK;
    } else {
        if (number.isWhole) {
            if (number.isLarge) {
                // A large value exceeds the range of int64_t, so no other integer type can hold
                // it.
                if constexpr (std::is_same_v<T, uint64_t>) return target = static_cast<uint64_t>(number.integer), S_OK;
                return DISP_E_OVERFLOW;
            }
            if (!std::in_range<T>(number.integer)) return DISP_E_OVERFLOW;
            target = static_cast<T>(number.integer);
            return S_OK;
        }
        const double rounded = std::nearbyint(number.realValue);  // halves are rounded to even
        // Written as a negation so that NaN, for which both comparisons are false, is refused. The
        // upper limit is a power of two because a double holds it exactly, unlike the largest
        // int64_t: for uint8_t it is 256, so 255.4 gives 255, but 255.5 rounds to 256 and
        // overflows.
        if (!(rounded >= static_cast<double>(std::numeric_limits<T>::min()) &&
              rounded < std::ldexp(1.0, std::numeric_limits<T>::digits)))
            return DISP_E_OVERFLOW;
        target = static_cast<T>(rounded);
        return S_OK;
    }
}

// VariantChangeType doesn't convert a text to a text, so a large number can only come from VT_UI8
// and `u8` holds it in full. Floats are written from `r4`: widened to double, 0.1f would show
// digits beyond "0.1".
HRESULT toText(const VARIANT& value, BSTR& text) {
    Number number;
    if (value.vt == VT_BOOL) text = Bstr(value.boolean ? "True" : "False").detach();
    else if (value.vt == VT_EMPTY) text = Bstr("").detach();
    else if (!readNumeric(value, number)) return DISP_E_TYPEMISMATCH;
    else if (number.isLarge) text = Bstr(std::to_string(value.u8)).detach();
    else if (value.vt == VT_R4) text = Bstr(numberText(value.r4)).detach();
    else text = Bstr(number.isWhole ? numberText(number.integer) : numberText(number.realValue)).detach();
    return S_OK;
}

HRESULT toBoolean(const VARIANT& value, VARIANT_BOOL& result) {
    if (value.vt == VT_BSTR) {
        const std::string text = bstrToUtf8(value.text);
        if (equalNoCase(text, "true")) return result = VARIANT_TRUE, S_OK;
        if (equalNoCase(text, "false")) return result = VARIANT_FALSE, S_OK;
    }
    Number number;
    if (!readNumeric(value, number)) return DISP_E_TYPEMISMATCH;
    // `realValue` is set for whole numbers as well, so one test serves both. The text "0" gives
    // False, "2" gives True.
    result = number.realValue != 0 ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

// Fills only the value; the caller sets `vt` after success. Until then a failed target still
// counts as empty.
HRESULT convert(VARIANT& target, const VARIANT& source, VARTYPE type) {
    if (type == VT_BSTR) return toText(source, target.text);
    if (type == VT_BOOL) return toBoolean(source, target.boolean);
    // Reads the float directly, since rounding to double first and then to float can end one step
    // off. If this fails, the path below tells an overflow ("1e39") from a text that is no number
    // ("1.5x").
    if (type == VT_R4 && source.vt == VT_BSTR && readNumber(bstrToUtf8(source.text), target.r4)) return S_OK;
    Number number;
    if (!readNumeric(source, number)) return DISP_E_TYPEMISMATCH;
    switch (type) {
        case VT_I1: return store(number, target.i1);
        case VT_UI1: return store(number, target.u1);
        case VT_I2: return store(number, target.i2);
        case VT_UI2: return store(number, target.u2);
        case VT_I4:
        case VT_INT:
        case VT_ERROR: return store(number, target.i4);
        case VT_UI4:
        case VT_UINT: return store(number, target.u4);
        case VT_I8: return store(number, target.i8);
        case VT_UI8: return store(number, target.u8);
        case VT_R4: return store(number, target.r4);
        case VT_R8:
        case VT_DATE: return store(number, target.r8);
        default: return DISP_E_TYPEMISMATCH;
    }
}

}  // namespace

void VariantInit(VARIANT* value) {
    // Releases nothing, so a value held here before would leak; VariantClear is for those.
    if (value) *value = {};
}

HRESULT VariantClear(VARIANT* value) {
    if (!value) return E_INVALIDARG;
    // Emptied before anything is released: code that runs in Release() and comes back to this
    // VARIANT finds it empty, not half destroyed.
    const VARIANT old = std::exchange(*value, VARIANT{});
    if (old.vt & VT_BYREF) return S_OK;
    if (old.vt & VT_ARRAY) return SafeArrayDestroy(old.array);
    if (old.vt == VT_BSTR) SysFreeString(old.text);
    if (old.vt == VT_UNKNOWN && old.unknown) old.unknown->Release();
    return S_OK;
}

HRESULT VariantCopy(VARIANT* target, const VARIANT* source) {
    if (!target || !source) return E_INVALIDARG;
    if (target == source) return S_OK;
    // Under VT_BYREF this plain copy is the whole result, and both then point to the same memory.
    VARIANT copy = *source;
    if (!(source->vt & VT_BYREF)) {
        if (source->vt & VT_ARRAY) {
            const HRESULT result = SafeArrayCopy(source->array, &copy.array);
            if (failed(result)) return result;
        } else if (source->vt == VT_BSTR && source->text) {
            copy.text = SysAllocStringLen(source->text, SysStringLen(source->text));
            if (!copy.text) return E_OUTOFMEMORY;
        } else if (source->vt == VT_UNKNOWN && source->unknown) {
            source->unknown->AddRef();
        }
    }
    // Cleared only after the copy is complete, because the source may lie inside the target's own
    // array or share its object.
    VariantClear(target);
    *target = copy;
    return S_OK;
}

HRESULT VariantCopyInd(VARIANT* target, const VARIANT* source) {
    if (!target || !source) return E_INVALIDARG;
    if (!(source->vt & VT_BYREF)) return VariantCopy(target, source);
    if (!source->ref) return E_INVALIDARG;
    const auto type = static_cast<VARTYPE>(source->vt & ~VT_BYREF);
    // A reference to a VARIANT is followed once. What it leads to may refer to a number or an
    // array, but not to a further VARIANT, so a VARIANT that points to itself can't recurse
    // endlessly.
    if (type == VT_VARIANT)
        return source->variantRef->vt == (VT_BYREF | VT_VARIANT) ? E_INVALIDARG
                                                                 : VariantCopyInd(target, source->variantRef);
    // `direct` only borrows the text, array or object; VariantCopy makes the owned copy. It must
    // therefore never be cleared.
    VARIANT direct;
    direct.vt = type;
    if (type & VT_ARRAY) direct.array = *source->arrayRef;
    else if (const uint32_t size = sizeOfVartype(type)) std::memcpy(&direct.i8, source->ref, size);
    else return E_INVALIDARG;
    return VariantCopy(target, &direct);
}

HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, VARTYPE type) {
    if (!target || !source) return E_INVALIDARG;
    VARIANT direct;
    // With a copy of its own, the function also works when target and source are the same.
    HRESULT result = VariantCopyInd(&direct, source);
    if (failed(result)) return result;
    if (direct.vt != type) {
        VARIANT converted;
        // Strings made during conversion can throw; `guarded` turns that into a result, so that
        // `direct` is still cleared.
        result = guarded([&] { return convert(converted, direct, type); });
        VariantClear(&direct);
        if (failed(result)) return result;
        direct = converted;
        direct.vt = type;
    }
    VariantClear(target);
    *target = direct;
    return S_OK;
}

bool Variant::isNumber() const { return isNumeric(v_.vt); }

const SAFEARRAY* arrayOf(const VARIANT& value) {
    if (!(value.vt & VT_ARRAY)) return nullptr;
    if (!(value.vt & VT_BYREF)) return value.array;
    return value.arrayRef ? *value.arrayRef : nullptr;
}

size_t countOf(const VARIANT& value) {
    if (!(value.vt & VT_ARRAY)) return value.vt == VT_EMPTY || value.vt == VT_NULL ? 0 : 1;
    return elementCount(arrayOf(value));
}

Variant elementOf(const VARIANT& value, size_t index) {
    if (!(value.vt & VT_ARRAY)) return Variant(value);
    const SAFEARRAY* array = arrayOf(value);
    if (index >= elementCount(array)) fail(DISP_E_BADINDEX);
    VARIANT element;
    element.vt = static_cast<VARTYPE>(VT_BYREF | array->type);
    // Points into the array, and the Variant made from it copies what is there. With elements of 8
    // bytes, index 2 starts at byte 16.
    element.ref = static_cast<uint8_t*>(array->data) + index * array->elementSize;
    return Variant(element);
}

bool Variant::operator==(const Variant& other) const {
    if (v_.vt != other.v_.vt) return false;
    if (isArray()) {
        // Elements are compared in memory order without regard to bounds: 2 by 3 equals 3 by 2 if
        // the sequence is the same.
        const size_t count = countOf(v_);
        if (count != countOf(other.v_)) return false;
        for (size_t i = 0; i < count; ++i)
            if (!(elementOf(v_, i) == elementOf(other.v_, i))) return false;
        return true;
    }
    if (v_.vt == VT_BSTR) return text() == other.text();
    if (v_.vt == VT_UNKNOWN) return v_.unknown == other.v_.unknown || sameObject(v_.unknown, other.v_.unknown);
    // Floating-point values aren't compared by bytes, as 0.0 and -0.0 differ there. Without the
    // test for NaN, such a value would not even equal its own copy.
    const auto same = [](auto a, auto b) { return a == b || (std::isnan(a) && std::isnan(b)); };
    if (v_.vt == VT_R4) return same(v_.r4, other.v_.r4);
    if (v_.vt == VT_R8 || v_.vt == VT_DATE) return same(v_.r8, other.v_.r8);
    // Only the bytes that the type uses count; the rest of the union may hold anything.
    return std::memcmp(&v_.i8, &other.v_.i8, sizeOfVartype(v_.vt)) == 0;
}

}  // namespace vexa
