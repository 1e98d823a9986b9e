// SafeArray owns an array that is passed through interfaces, and gives typed access to its elements. The .cpp file also
// implements the array functions of automation.h.
#pragma once

#include <vexa/automation.h>

#include "platform/com/error.h"

#include <span>
#include <utility>
#include <vector>

namespace vexa {

template<class T> inline constexpr VARTYPE vartypeOf = VT_EMPTY;
template<> inline constexpr VARTYPE vartypeOf<int8_t> = VT_I1;
template<> inline constexpr VARTYPE vartypeOf<uint8_t> = VT_UI1;
template<> inline constexpr VARTYPE vartypeOf<int16_t> = VT_I2;
template<> inline constexpr VARTYPE vartypeOf<uint16_t> = VT_UI2;
template<> inline constexpr VARTYPE vartypeOf<int32_t> = VT_I4;
template<> inline constexpr VARTYPE vartypeOf<uint32_t> = VT_UI4;
template<> inline constexpr VARTYPE vartypeOf<int64_t> = VT_I8;
template<> inline constexpr VARTYPE vartypeOf<uint64_t> = VT_UI8;
template<> inline constexpr VARTYPE vartypeOf<float> = VT_R4;
template<> inline constexpr VARTYPE vartypeOf<double> = VT_R8;

uint32_t sizeOfVartype(VARTYPE type);         // size of one element; 0 for a type that arrays can't hold
size_t elementCount(const SAFEARRAY* array);  // over all dimensions

// An array over memory of another owner, such as a pixel block; without `data` it has its own memory. Elements may be
// larger than their type, as complex pixels are.
SAFEARRAY* newArrayHeader(VARTYPE type, uint32_t elementSize, uint32_t dimensions, const SAFEARRAYBOUND* bounds,
                          void* data);

class SafeArray {
public:
    SafeArray() = default;
    explicit SafeArray(SAFEARRAY* owned) : array_(owned) {}
    SafeArray(SafeArray&& other) noexcept : array_(other.detach()) {}
    SafeArray& operator=(SafeArray&& other) noexcept {
        std::swap(array_, other.array_);
        return *this;
    }
    ~SafeArray() { SafeArrayDestroy(array_); }

    // A one-dimensional array with the lower bound 0.
    template<class T> static SafeArray of(std::span<const T> values) {
        SafeArray made(SafeArrayCreateVector(vartypeOf<T>, 0, static_cast<uint32_t>(values.size())));
        if (!made.array_) fail(E_OUTOFMEMORY);
        std::copy(values.begin(), values.end(), static_cast<T*>(made.array_->data));
        return made;
    }

    SAFEARRAY* get() const { return array_; }
    SAFEARRAY* detach() { return std::exchange(array_, nullptr); }
    explicit operator bool() const { return array_ != nullptr; }

private:
    SAFEARRAY* array_ = nullptr;
};

// All elements in memory order. Raises DISP_E_TYPEMISMATCH unless the array has exactly this element type.
template<class T> std::span<T> elementsOf(const SAFEARRAY* array) {
    if (!array) return {};
    if (array->type != vartypeOf<T>) fail(DISP_E_TYPEMISMATCH, "The array holds another type of elements.");
    return {static_cast<T*>(array->data), elementCount(array)};
}

}  // namespace vexa
