// The XML and JSON forms of objects. Hosts turn objects into text and back with ToXML, FromXML, ToJSON and FromJSON,
// and build or read single JSON values through IJSONObject and IJSONArray.
#pragma once

#include <vexa/persist.h>

namespace vexa {

struct IPropertySet;
class XmlElement;  // internal to the libraries: platform/core/xml.h

// The place in an XML document where an object writes or reads itself.
struct IXMLSerializeData : IUnknown {
    static constexpr Guid iid{"5B1C8A54-0D0E-4E5B-8D57-2B5D1F6A7E11"};
    virtual XmlElement& element() = 0;
};

struct IXMLSerialize : IUnknown {
    static constexpr Guid iid{"C8545045-6615-48E3-AF27-52A0E5FC35E2"};
    virtual HRESULT Serialize(IXMLSerializeData* data) = 0;
    virtual HRESULT Deserialize(IXMLSerializeData* data) = 0;
};

struct IXMLVersionSupport : IUnknown {
    static constexpr Guid iid{"72CA65B9-13DE-48B7-8443-717B69B72A99"};
    virtual HRESULT get_MinNamespaceSupported(BSTR* name) = 0;
};

struct IJSONArray;

// A JSON object whose members keep their order. When there is no such member, a getter leaves its result unchanged and
// sets `found` to false. `found` may be null.
struct IJSONObject : IUnknown {
    static constexpr Guid iid{"EEA70515-FA6B-4DEE-AB79-D7935BF3A838"};
    virtual HRESULT ParseString(BSTR text) = 0;
    virtual HRESULT ToString(BSTR* text) = 0;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT GetMember(int32_t index, BSTR* name, VARIANT* value) = 0;
    virtual HRESULT GetValue(BSTR name, VARIANT* value, VARIANT_BOOL* found) = 0;
    virtual HRESULT GetBoolean(BSTR name, VARIANT_BOOL* value, VARIANT_BOOL* found) = 0;
    virtual HRESULT GetLong(BSTR name, int32_t* value, VARIANT_BOOL* found) = 0;
    virtual HRESULT GetDouble(BSTR name, double* value, VARIANT_BOOL* found) = 0;
    virtual HRESULT GetString(BSTR name, BSTR* value, VARIANT_BOOL* found) = 0;
    virtual HRESULT GetObject(BSTR name, IJSONObject** value, VARIANT_BOOL* found) = 0;
    virtual HRESULT GetArray(BSTR name, IJSONArray** value, VARIANT_BOOL* found) = 0;
    virtual HRESULT SetValue(BSTR name, const VARIANT* value) = 0;
    virtual HRESULT SetBoolean(BSTR name, VARIANT_BOOL value) = 0;
    virtual HRESULT SetLong(BSTR name, int32_t value) = 0;
    virtual HRESULT SetDouble(BSTR name, double value) = 0;
    virtual HRESULT SetString(BSTR name, BSTR value) = 0;
    virtual HRESULT SetObject(BSTR name, IJSONObject* value) = 0;  // copies it; later changes aren't seen
    virtual HRESULT SetArray(BSTR name, IJSONArray* value) = 0;
    virtual HRESULT Remove(BSTR name) = 0;
};

struct IJSONArray : IUnknown {
    static constexpr Guid iid{"4ABE3BC0-6D3C-4FBA-9C55-C9AC7C32D9B1"};
    virtual HRESULT ParseString(BSTR text) = 0;
    virtual HRESULT ToString(BSTR* text) = 0;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT GetValue(int32_t index, VARIANT* value) = 0;  // an object or array as IUnknown
    virtual HRESULT AddValue(const VARIANT* value) = 0;
    virtual HRESULT AddObject(IJSONObject* value) = 0;
    virtual HRESULT AddArray(IJSONArray* value) = 0;
};

struct IJSONObjectSerialize : IUnknown {
    static constexpr Guid iid{"6D7E3A0F-78EA-4859-AA1B-0D9245E9128C"};
    virtual HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* object) = 0;
    virtual HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObject* object) = 0;
};

// Answered by classes that write their type name into the text, so that an object can be created from the text alone.
struct IJSONRasterSerialize : IJSONObjectSerialize {
    using Base = IJSONObjectSerialize;
    static constexpr Guid iid{"09358410-A035-4691-9F6C-AE1FFAE4AFD4"};
    virtual HRESULT get_TypeName(BSTR* name) = 0;
};

struct IJSONArraySerialize : IUnknown {
    static constexpr Guid iid{"2E6D8F3B-7C44-4C0B-8E1F-6A0F3C9D5B72"};
    virtual HRESULT SerializeJSONArray(IPropertySet* options, IJSONArray* array) = 0;
    virtual HRESULT DeserializeJSONArray(IPropertySet* options, IJSONArray* array) = 0;
};

// Converts objects to JSON values and back. Class JSONObjectConverter.
struct IObjectJSONConverter : IUnknown {
    static constexpr Guid iid{"B069E5DA-F833-474A-A1F0-D9E77383963F"};
    virtual HRESULT WriteObject(IJSONObject* target, BSTR name, IUnknown* object) = 0;
    virtual HRESULT ReadObject(IJSONObject* source, BSTR name, BSTR defaultType, IUnknown** object) = 0;
    virtual HRESULT ToJSONObject(IUnknown* object, IJSONObject** json) = 0;
    virtual HRESULT FromJSONObject(IJSONObject* json, BSTR defaultType, IUnknown** object) = 0;
    virtual HRESULT putref_Options(IPropertySet* options) = 0;  // passed on to every object that is converted
};

HRESULT ToXML(IUnknown* object, vexaQuorinVersion version, BSTR* text);
HRESULT FromXML(BSTR text, IUnknown** object);
HRESULT ToJSON(IUnknown* object, BSTR* text);
HRESULT FromJSON(BSTR text, IUnknown** object);

namespace classes {
// Answers IJSONObject.
inline constexpr Guid JSONObject{"DB25E387-8D9F-4D79-B1DF-8F65694465F0"};
// Answers IJSONArray.
inline constexpr Guid JSONArray{"7F763998-814E-45BD-9EBD-28CDA2A10FC6"};
// Answers IObjectJSONConverter.
inline constexpr Guid JSONObjectConverter{"AC906933-870D-41BC-A78A-506389AB67BC"};
}  // namespace classes

}  // namespace vexa
