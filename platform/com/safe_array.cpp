/*
 * Creates, copies, reads, writes and frees safe arrays, which consist of a header with the bounds
 * and a separate block of elements. Bounds are stored in reverse, the last dimension first, while
 * callers list them from the first, so code that crosses between the two has to turn the order
 * around. Texts, objects and VARIANTs belong to the array and pass through copyElement and
 * clearElement; other elements are copied as bytes. A count of locks keeps an array from being
 * destroyed while its data is in use.
 */
#include "platform/com/safe_array.h"

#include <cstdlib>
#include <cstring>

namespace vexa {
namespace {

// Also sizes the bounds on the stack in SafeArrayCopy, which relies on newArrayHeader refusing
// more.
constexpr uint32_t mostDimensions = 60;

// Texts, objects and VARIANTs must be copied and freed one by one.
bool ownsElements(const SAFEARRAY* array) {
    return array->type == VT_BSTR || array->type == VT_UNKNOWN || array->type == VT_VARIANT;
}

// Treats the target as raw memory: what it held is overwritten, not freed. `size` matters for
// plain elements only.
HRESULT copyElement(VARTYPE type, uint32_t size, void* target, const void* source) {
    switch (type) {
        case VT_BSTR: {
            const BSTR text = *static_cast<const BSTR*>(source);
            // Takes the stored length instead of looking for a zero, so zeros inside the text
            // survive. A null text stays null and isn't a failure.
            const BSTR copy = text ? SysAllocStringLen(text, SysStringLen(text)) : nullptr;
            if (text && !copy) return E_OUTOFMEMORY;
            *static_cast<BSTR*>(target) = copy;
            return S_OK;
        }
        case VT_UNKNOWN: {
            IUnknown* object = *static_cast<IUnknown* const*>(source);
            if (object) object->AddRef();
            *static_cast<IUnknown**>(target) = object;
            return S_OK;
        }
        // The target may be uninitialized, like the buffer in SafeArrayPutElement, so it becomes
        // an empty VARIANT before VariantCopy sees it.
        case VT_VARIANT:
            *static_cast<VARIANT*>(target) = {};
            return VariantCopy(static_cast<VARIANT*>(target), static_cast<const VARIANT*>(source));
        default: std::memcpy(target, source, size); return S_OK;
    }
}

void clearElement(VARTYPE type, uint32_t size, void* element) {
    if (type == VT_BSTR) SysFreeString(*static_cast<BSTR*>(element));
    else if (type == VT_VARIANT) VariantClear(static_cast<VARIANT*>(element));
    else if (IUnknown* object = type == VT_UNKNOWN ? *static_cast<IUnknown**>(element) : nullptr) object->Release();
    // Leaves null or an empty VARIANT behind, so clearing the element again does nothing.
    std::memset(element, 0, size);
}

uint8_t* elementAt(const SAFEARRAY* array, size_t index) {
    return static_cast<uint8_t*>(array->data) + index * array->elementSize;
}

// The address of an element, or null when an index is out of bounds.
uint8_t* find(const SAFEARRAY* array, const int32_t* indices) {
    // The first index varies fastest. With counts 3 and 4, lower bounds 0 and indices {2, 1}, the
    // loop starts at the last dimension with 1 and then gets 1 * 3 + 2 = 5.
    size_t index = 0;
    for (uint32_t dimension = array->dimensions; dimension-- > 0;) {
        const SAFEARRAYBOUND& bound = array->bounds[array->dimensions - 1 - dimension];
        // In 64 bits, as an index of 2147483647 with a lower bound of -1 would overflow 32. A
        // dimension with count 0 has no valid place.
        const int64_t place = int64_t{indices[dimension]} - bound.lower;
        if (place < 0 || place >= bound.count) return nullptr;
        index = index * bound.count + static_cast<size_t>(place);
    }
    return elementAt(array, index);
}

}  // namespace

uint32_t sizeOfVartype(VARTYPE type) {
    switch (type) {
        case VT_I1:
        case VT_UI1: return 1;
        case VT_I2:
        case VT_UI2:
        case VT_BOOL: return 2;
        case VT_I4:
        case VT_UI4:
        case VT_INT:
        case VT_UINT:
        case VT_ERROR:
        case VT_R4: return 4;
        case VT_I8:
        case VT_UI8:
        case VT_R8:
        case VT_DATE: return 8;
        case VT_BSTR:
        case VT_UNKNOWN: return sizeof(void*);
        case VT_VARIANT: return sizeof(VARIANT);
        default: return 0;
    }
}

size_t elementCount(const SAFEARRAY* array) {
    // The product starts from 1; a null array gives 0, and so does an array with an empty
    // dimension.
    size_t count = array && array->dimensions > 0 ? 1 : 0;
    for (uint32_t i = 0; array && i < array->dimensions; ++i) count *= array->bounds[i].count;
    return count;
}

SAFEARRAY* newArrayHeader(VARTYPE type, uint32_t elementSize, uint32_t dimensions, const SAFEARRAYBOUND* bounds,
                          void* data) {
    if (elementSize == 0 || dimensions == 0 || dimensions > mostDimensions || !bounds) return nullptr;
    // The struct already has room for one bound, so three dimensions need two more. calloc also
    // starts the locks at 0.
    auto* array =
        static_cast<SAFEARRAY*>(std::calloc(1, sizeof(SAFEARRAY) + (dimensions - 1) * sizeof(SAFEARRAYBOUND)));
    if (!array) return nullptr;
    array->dimensions = static_cast<uint16_t>(dimensions);
    // FADF_STATIC marks memory of another owner: SafeArrayDestroy then frees the header alone.
    array->features = data ? FADF_STATIC | FADF_FIXEDSIZE : 0;
    array->elementSize = elementSize;
    array->type = type;
    array->data = data;
    for (uint32_t i = 0; i < dimensions; ++i) array->bounds[dimensions - 1 - i] = bounds[i];
    if (data) return array;

    // SIZE_MAX stands for an overflow and persists through further factors, except a count of 0,
    // which makes the array empty anyway.
    size_t bytes = elementSize;
    for (uint32_t i = 0; i < dimensions; ++i)
        if (__builtin_mul_overflow(bytes, size_t{bounds[i].count}, &bytes)) bytes = SIZE_MAX;
    // Zeroed memory means null texts and objects and empty VARIANTs, which can be cleared at any
    // time. An empty array still gets one byte, since null data means failure here.
    array->data = bytes < SIZE_MAX ? std::calloc(bytes > 0 ? bytes : 1, 1) : nullptr;
    if (array->data) return array;
    std::free(array);
    return nullptr;
}

// A type that sizeOfVartype doesn't know has size 0, for which the result is null.
SAFEARRAY* SafeArrayCreate(VARTYPE type, uint32_t dimensions, const SAFEARRAYBOUND* bounds) {
    return newArrayHeader(type, sizeOfVartype(type), dimensions, bounds, nullptr);
}

SAFEARRAY* SafeArrayCreateVector(VARTYPE type, int32_t lower, uint32_t count) {
    const SAFEARRAYBOUND bound{count, lower};
    return SafeArrayCreate(type, 1, &bound);
}

// A locked array stays alive and gives E_UNEXPECTED, so each SafeArrayAccessData needs its
// SafeArrayUnaccessData first.
HRESULT SafeArrayDestroy(SAFEARRAY* array) {
    if (!array) return S_OK;
    if (array->locks > 0) return E_UNEXPECTED;
    if (!(array->features & FADF_STATIC)) {
        if (ownsElements(array))
            for (size_t i = elementCount(array); i-- > 0;)
                clearElement(array->type, array->elementSize, elementAt(array, i));
        std::free(array->data);
    }
    std::free(array);
    return S_OK;
}

HRESULT SafeArrayCopy(SAFEARRAY* array, SAFEARRAY** copy) {
    if (!copy) return E_POINTER;
    *copy = nullptr;
    if (!array) return S_OK;
    SAFEARRAYBOUND bounds[mostDimensions];
    // Back to the caller's order, because newArrayHeader reverses the bounds again: stored {4, 3}
    // is passed as {3, 4}.
    for (uint32_t i = 0; i < array->dimensions; ++i) bounds[i] = array->bounds[array->dimensions - 1 - i];
    // The copy has its own memory even if the source borrows its data. On an early return
    // SafeArray frees it with the elements copied so far; the rest are still zero.
    SafeArray arrayCopy(newArrayHeader(array->type, array->elementSize, array->dimensions, bounds, nullptr));
    if (!arrayCopy) return E_OUTOFMEMORY;
    const size_t count = elementCount(array);
    if (!ownsElements(array)) {
        std::memcpy(arrayCopy.get()->data, array->data, count * array->elementSize);
    } else {
        for (size_t i = 0; i < count; ++i) {
            const HRESULT result =
                copyElement(array->type, array->elementSize, elementAt(arrayCopy.get(), i), elementAt(array, i));
            if (failed(result)) return result;
        }
    }
    *copy = arrayCopy.detach();
    return S_OK;
}

HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data) {
    if (!array || !data) return E_INVALIDARG;
    ++array->locks;
    *data = array->data;
    return S_OK;
}
HRESULT SafeArrayUnaccessData(SAFEARRAY* array) {
    if (!array || array->locks == 0) return E_UNEXPECTED;
    --array->locks;
    return S_OK;
}
uint32_t SafeArrayGetDim(const SAFEARRAY* array) { return array ? array->dimensions : 0; }
uint32_t SafeArrayGetElemsize(const SAFEARRAY* array) { return array ? array->elementSize : 0; }
HRESULT SafeArrayGetVartype(const SAFEARRAY* array, VARTYPE* type) {
    if (!array || !type) return E_INVALIDARG;
    *type = array->type;
    return S_OK;
}
HRESULT SafeArrayGetLBound(const SAFEARRAY* array, uint32_t dimension, int32_t* lower) {
    if (!array || !lower) return E_INVALIDARG;
    // Dimensions count from 1. Of two, dimension 1 is bounds[1] and dimension 2 is bounds[0].
    if (dimension < 1 || dimension > array->dimensions) return DISP_E_BADINDEX;
    *lower = array->bounds[array->dimensions - dimension].lower;
    return S_OK;
}
HRESULT SafeArrayGetUBound(const SAFEARRAY* array, uint32_t dimension, int32_t* upper) {
    const HRESULT result = SafeArrayGetLBound(array, dimension, upper);
    // Lower bound 1 and count 5 give 5; an empty dimension with lower bound 0 gives -1.
    if (succeeded(result)) *upper += static_cast<int32_t>(array->bounds[array->dimensions - dimension].count) - 1;
    return result;
}

// The caller gets a copy of its own, to free or release. `element` is overwritten without being
// freed first.
HRESULT SafeArrayGetElement(SAFEARRAY* array, const int32_t* indices, void* element) {
    if (!array || !indices || !element) return E_INVALIDARG;
    const uint8_t* found = find(array, indices);
    return found ? copyElement(array->type, array->elementSize, element, found) : DISP_E_BADINDEX;
}

// By the convention of safe arrays, `element` is the BSTR or object pointer itself, not its address.
HRESULT SafeArrayPutElement(SAFEARRAY* array, const int32_t* indices, const void* element) {
    if (!array || !indices) return E_INVALIDARG;
    uint8_t* slot = find(array, indices);
    if (!slot) return DISP_E_BADINDEX;
    // For these types null is a valid value to store. copyElement wants the address of the
    // pointer, hence `&element` below.
    const bool itself = array->type == VT_BSTR || array->type == VT_UNKNOWN;
    if (!element && !itself) return E_INVALIDARG;
    if (!ownsElements(array)) return copyElement(array->type, array->elementSize, slot, element);
    alignas(VARIANT) uint8_t copy[sizeof(VARIANT)];  // copied first, as the old element may own the new one
    const HRESULT result =
        copyElement(array->type, array->elementSize, copy, itself ? static_cast<const void*>(&element) : element);
    if (failed(result)) return result;
    // The old element goes only after the copy succeeded, so a failure leaves the slot as it was.
    clearElement(array->type, array->elementSize, slot);
    // Moves ownership from the buffer to the slot, which is why `copy` isn't cleared afterwards.
    std::memcpy(slot, copy, array->elementSize);
    return S_OK;
}

}  // namespace vexa
