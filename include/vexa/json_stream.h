// Writes and reads JSON texts element by element, for texts that are too large to be held in memory.
//
//     const auto writer = create<IJSONWriter>(classes::JSONWriter);
//     check(writer->SetStream(text.get()));
//     check(writer->StartObject(nullptr)), check(writer->StartArray(Bstr("images")));
//     for (const auto& image : images) check(writer->WriteObject(nullptr, image.get()));
//     check(writer->EndArray()), check(writer->EndObject());
//
// Reading the text again:
//
//     const auto reader = create<IJSONReader>(classes::JSONReader);
//     check(text->Seek(0, 0, nullptr));  // to the start
//     check(reader->SetStream(text.get()));
//     check(reader->Advance());  // into the object
//     VARIANT value{};
//     for (Bstr name; check(reader->NextMember(name.out())) == S_OK;) {
//         if (name.str() == "images") {
//             VARIANT_BOOL isEnd = VARIANT_FALSE;
//             for (check(reader->Advance()); check(reader->get_IsArrayEnd(&isEnd)), !isEnd; VariantClear(&value))
//                 check(reader->ReadValue(&value));
//             check(reader->Advance());  // out of the array
//         } else check(reader->ReadValue(&value)), VariantClear(&value);
//     }
#pragma once

#include <vexa/text_forms.h>

namespace vexa {

// A value needs a name within an object; elsewhere its name is null. A value that isn't allowed at the current place is
// refused with E_INVALIDARG, and the text stays as it was. The stream holds the complete text when the outermost object
// or array has ended. Class JSONWriter.
struct IJSONWriter : IUnknown {
    static constexpr Guid iid{"408CD30C-B7A6-4793-A07C-4181035C66E7"};
    virtual HRESULT SetStream(IStream* stream) = 0;
    virtual HRESULT put_Indented(VARIANT_BOOL indented) = 0;  // a line for each value
    virtual HRESULT StartObject(BSTR name) = 0;
    virtual HRESULT EndObject() = 0;
    virtual HRESULT StartArray(BSTR name) = 0;
    virtual HRESULT EndArray() = 0;
    virtual HRESULT WriteString(BSTR name, BSTR value) = 0;
    virtual HRESULT WriteLong(BSTR name, int32_t value) = 0;
    virtual HRESULT WriteDouble(BSTR name, double value) = 0;
    virtual HRESULT WriteObject(BSTR name, IJSONObject* value) = 0;
    virtual HRESULT WriteArray(BSTR name, IJSONArray* value) = 0;
    virtual HRESULT WriteStringElement(BSTR value) = 0;
    virtual HRESULT WriteDoubleElement(double value) = 0;
};

// The reader stands at a value, or at the end of an object or array. Class JSONReader.
struct IJSONReader : IUnknown {
    static constexpr Guid iid{"48105A80-E0DC-4D69-BB61-3DF74CAFA52C"};
    virtual HRESULT SetStream(IStream* stream) = 0;
    virtual HRESULT get_IsObjectStart(VARIANT_BOOL* is) = 0;
    virtual HRESULT get_IsArrayStart(VARIANT_BOOL* is) = 0;
    virtual HRESULT get_IsArrayEnd(VARIANT_BOOL* is) = 0;
    virtual HRESULT Advance() = 0;  // moves into an object or array, out of it at its end, past any other value
    // Moves to the value of the next member. At the end of the object the name is empty, the answer is S_FALSE, and the
    // reader has left the object.
    virtual HRESULT NextMember(BSTR* name) = 0;
    // Reads the whole value and moves past it. An object or array comes as IJSONObject or IJSONArray.
    virtual HRESULT ReadValue(VARIANT* value) = 0;
};

namespace classes {
// Answers IJSONWriter.
inline constexpr Guid JSONWriter{"BEC303DC-37AE-4EB3-92F5-397E5B6E7509"};
// Answers IJSONReader.
inline constexpr Guid JSONReader{"B4578901-05DE-4BDA-AAEB-849EC52102B1"};
}  // namespace classes

}  // namespace vexa
