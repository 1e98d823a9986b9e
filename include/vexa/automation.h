// Text, values of any type and arrays as they cross interfaces, with the functions that make and free them.
//
// Whoever receives a BSTR, VARIANT or SAFEARRAY from an out-argument owns it and frees it with the functions below.
// Inside the libraries, Bstr, Variant and SafeArray of platform/com do so automatically.
#pragma once

#include <vexa/unknown.h>

namespace vexa {

enum : VARTYPE {
    VT_EMPTY = 0,
    VT_NULL = 1,
    VT_I2 = 2,
    VT_I4 = 3,
    VT_R4 = 4,
    VT_R8 = 5,
    VT_DATE = 7,
    VT_BSTR = 8,
    VT_ERROR = 10,
    VT_BOOL = 11,
    VT_VARIANT = 12,
    VT_UNKNOWN = 13,
    VT_I1 = 16,
    VT_UI1 = 17,
    VT_UI2 = 18,
    VT_UI4 = 19,
    VT_I8 = 20,
    VT_UI8 = 21,
    VT_INT = 22,
    VT_UINT = 23,
    VT_ARRAY = 0x2000,  // added to an element type: `array` holds a SAFEARRAY
    VT_BYREF = 0x4000,  // added to a type: the VARIANT points to a value that somebody else owns
};

struct SAFEARRAYBOUND {
    uint32_t count;
    int32_t lower;
};

// An array of up to 60 dimensions. `bounds` are in reverse order: bounds[0] is the last dimension. The first
// dimension varies fastest in `data`.
struct SAFEARRAY {
    uint16_t dimensions;
    uint16_t features;
    uint32_t elementSize;
    uint32_t locks;
    VARTYPE type;
    void* data;
    SAFEARRAYBOUND bounds[1];
};
// FADF_STATIC: the array doesn't own its data; FADF_FIXEDSIZE: it can't be resized.
enum : uint16_t { FADF_STATIC = 0x0002, FADF_FIXEDSIZE = 0x0010 };

struct VARIANT {
    VARTYPE vt = VT_EMPTY;
    union {
        int8_t i1;
        uint8_t u1;
        int16_t i2;
        uint16_t u2;
        int32_t i4;
        uint32_t u4;
        int64_t i8 = 0;
        uint64_t u8;
        float r4;
        double r8;
        VARIANT_BOOL boolean;
        BSTR text;
        IUnknown* unknown;
        SAFEARRAY* array;
        SAFEARRAY** arrayRef;  // VT_BYREF | VT_ARRAY
        VARIANT* variantRef;   // VT_BYREF | VT_VARIANT
        void* ref;             // any other VT_BYREF
    };
};
static_assert(sizeof(VARIANT) == 16);

BSTR SysAllocString(const char16_t* text);                     // null gives null
BSTR SysAllocStringLen(const char16_t* text, uint32_t count);  // a null text gives room for `count` characters
void SysFreeString(BSTR text);
uint32_t SysStringLen(BSTR text);

void VariantInit(VARIANT* value);
HRESULT VariantClear(VARIANT* value);
HRESULT VariantCopy(VARIANT* target, const VARIANT* source);                      // copies arrays and texts, too
HRESULT VariantCopyInd(VARIANT* target, const VARIANT* source);                   // also follows VT_BYREF
HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, VARTYPE type);  // texts are in the C locale

// `bounds` begin with the first dimension.
SAFEARRAY* SafeArrayCreate(VARTYPE type, uint32_t dimensions, const SAFEARRAYBOUND* bounds);
SAFEARRAY* SafeArrayCreateVector(VARTYPE type, int32_t lower, uint32_t count);
HRESULT SafeArrayDestroy(SAFEARRAY* array);
HRESULT SafeArrayCopy(SAFEARRAY* array, SAFEARRAY** copy);
HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data);
HRESULT SafeArrayUnaccessData(SAFEARRAY* array);
uint32_t SafeArrayGetDim(const SAFEARRAY* array);
uint32_t SafeArrayGetElemsize(const SAFEARRAY* array);
HRESULT SafeArrayGetVartype(const SAFEARRAY* array, VARTYPE* type);
HRESULT SafeArrayGetLBound(const SAFEARRAY* array, uint32_t dimension, int32_t* lower);  // dimensions count from 1
HRESULT SafeArrayGetUBound(const SAFEARRAY* array, uint32_t dimension, int32_t* upper);
HRESULT SafeArrayGetElement(SAFEARRAY* array, const int32_t* indices, void* element);
HRESULT SafeArrayPutElement(SAFEARRAY* array, const int32_t* indices, const void* element);

}  // namespace vexa
