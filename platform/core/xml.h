// XmlElement is the element of an XML document that holds one object; JsonElement (json.h) has the same operations, so
// that one field list serves both. When there is no such child, getters answer false and leave the result alone.
//
// The element of an object contains the name of its type (xsi:type), and its fields are child elements. The document's
// version is part of the XML namespace.
#pragma once

#include <vexa/text_forms.h>
#include <vexa/ref.h>

#include <functional>
#include <span>
#include <string>
#include <vector>

namespace pugi {
struct xml_node_struct;
}

namespace vexa {

class XmlElement {
public:
    XmlElement(pugi::xml_node_struct* node, vexaQuorinVersion version) : node_(node), version_(version) {}
    vexaQuorinVersion version() const { return version_; }
    bool option(std::string_view name) const;  // a switch of the calling thread's raster environment

    std::string typeName() const;
    void setTypeName(std::string_view type);

    void set(std::string_view name, bool value);
    void set(std::string_view name, int64_t value);
    void set(std::string_view name, double value);
    void set(std::string_view name, std::string_view text);
    void set(std::string_view name, std::span<const double> numbers);
    void set(std::string_view name, std::span<const int64_t> numbers);
    void set(std::string_view name, std::span<const std::string> texts);
    void set(std::string_view name, IUnknown* object);  // the object must have an XML form; null writes nothing
    XmlElement add(std::string_view name);              // adds another child of this name

    bool get(std::string_view name, bool& value) const;
    bool get(std::string_view name, int64_t& value) const;
    bool get(std::string_view name, double& value) const;
    bool get(std::string_view name, std::string& text) const;
    bool get(std::string_view name, std::vector<double>& numbers) const;
    bool get(std::string_view name, std::vector<int64_t>& numbers) const;
    bool get(std::string_view name, std::vector<std::string>& texts) const;
    bool get(std::string_view name, Ref<IUnknown>& object, std::string_view defaultType = {}) const;
    std::vector<XmlElement> children(std::string_view name = {}) const;  // all children when no name is given

    // Reads this element itself as an object.
    Ref<IUnknown> object(std::string_view defaultType = {}) const;
    void setObject(IUnknown* object);

private:
    pugi::xml_node_struct* node_;
    vexaQuorinVersion version_;
};

std::string toXml(IUnknown* object, vexaQuorinVersion version = currentDocumentVersion);
Ref<IUnknown> fromXml(std::string_view text);
// Calls `work` with the outermost element of a document that holds no object. Raises E_FAIL for text that isn't XML.
void readDocument(std::string_view text, const std::function<void(const XmlElement&)>& work);

// "urn:vexa:document:0004": the names sort in the order of the versions.
std::string namespaceOf(vexaQuorinVersion version);

}  // namespace vexa
