// Containers in which values and objects are passed around: property sets, arrays, ids. All of them can be stored,
// copied and converted to text, together with everything that they hold.
#pragma once

#include <vexa/automation.h>

namespace vexa {

// Named values in the order in which they were first set; letter case in names doesn't matter. Class PropertySet.
struct IPropertySet : IUnknown {
    static constexpr Guid iid{"F0BA6ABC-8E9F-11D0-B4AB-0000F8037368"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    // E_FAIL and an empty value when there is no such property.
    virtual HRESULT GetProperty(BSTR name, VARIANT* value) = 0;
    virtual HRESULT GetAllProperties(VARIANT* names, VARIANT* values) = 0;  // as two arrays, of texts and of VARIANTs
    virtual HRESULT SetProperty(BSTR name, VARIANT value) = 0;
    virtual HRESULT SetProperties(VARIANT names, VARIANT values) = 0;
};
struct IPropertySet2 : IPropertySet {
    using Base = IPropertySet;
    static constexpr Guid iid{"613C41D5-3325-11D4-8141-00C04F686238"};
    virtual HRESULT RemoveProperty(BSTR name) = 0;  // S_FALSE when there is none
    virtual HRESULT IsEqual(IPropertySet* other, VARIANT_BOOL* equal) = 0;
};

// The operations that all arrays share. Indices count from 0; one out of range gives E_INVALIDARG.
template<class Value> struct ISequence : IUnknown {
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Element(int32_t index, Value* value) = 0;
    virtual HRESULT put_Element(int32_t index, Value value) = 0;
    virtual HRESULT Add(Value value) = 0;
    virtual HRESULT Insert(int32_t index, Value value) = 0;
    virtual HRESULT Remove(int32_t index) = 0;
    virtual HRESULT RemoveAll() = 0;
};
struct IArray : ISequence<IUnknown*> {
    static constexpr Guid iid{"AAFB54D9-AAF8-11D2-87F3-0000F8751720"};
};
struct IUnknownArray : ISequence<IUnknown*> {
    static constexpr Guid iid{"93FC737F-8C92-4C92-B0D7-75E71FD753C9"};
};
struct IStringArray : ISequence<BSTR> {
    static constexpr Guid iid{"206216C9-7253-4A4D-92DD-60329FD9D792"};
};
struct ILongArray : ISequence<int32_t> {
    static constexpr Guid iid{"54F9FFB6-E91F-11D2-9F81-00C04F8ECE27"};
};
struct IDoubleArray : ISequence<double> {
    static constexpr Guid iid{"60C06CA6-E09E-11D2-9F7B-00C04F8ECE27"};
};
struct IVariantArray : ISequence<VARIANT> {
    static constexpr Guid iid{"3A10189D-0377-4DDF-8C05-A2672AF6A403"};
};

// The id of a class or category as an object. Class UID.
struct IUID : IUnknown {
    static constexpr Guid iid{"1714D59B-FB22-11D1-94A2-080009EEBECB"};
    virtual HRESULT get_Value(Guid* value) = 0;
    virtual HRESULT put_Value(const Guid& value) = 0;
};

namespace classes {
// Answers IPropertySet2.
inline constexpr Guid PropertySet{"588E5A11-D09B-11D1-AA7C-00C04FA33A15"};
// Answers IArray.
inline constexpr Guid Array{"8F2B6061-AB00-11D2-87F4-0000F8751720"};
// Answers IArray.
inline constexpr Guid ArgumentArray{"926DCB90-DA33-45A2-8A24-907B66367AA9"};
// Answers IUnknownArray.
inline constexpr Guid UnknownArray{"C94BBD8A-EC33-4921-8EC3-6AD4B33232C3"};
// Answers IStringArray.
inline constexpr Guid StringArray{"A7F92065-36CE-47B6-A463-4763DA947CC2"};
// Answers ILongArray.
inline constexpr Guid LongArray{"98BFB808-E91F-11D2-9F81-00C04F8ECE27"};
// Answers IDoubleArray.
inline constexpr Guid DoubleArray{"60C06CA7-E09E-11D2-9F7B-00C04F8ECE27"};
// Answers IVariantArray.
inline constexpr Guid VariantArray{"762F0474-ECA2-475B-99F4-26678D79436E"};
// Answers IUID.
inline constexpr Guid UID{"78FF7FA1-FB2F-11D1-94A2-080009EEBECB"};
}  // namespace classes

}  // namespace vexa
