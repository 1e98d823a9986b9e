#include "platform/core/xml.h"

#include "platform/com/activation.h"
#include "platform/com/give.h"
#include "platform/com/object.h"
#include "platform/core/containers.h"
#include "platform/core/depth.h"
#include "platform/core/pack.h"
#include "platform/com/numbers.h"
#include "platform/core/xml_text.h"

namespace vexa {
namespace {

constexpr char namespaceStart[] = "urn:vexa:document:", packedType[] = "StoredObject";

class XmlData final : public Object<XmlData, IXMLSerializeData> {
public:
    explicit XmlData(XmlElement element) : element_(element) {}
    XmlElement& element() override { return element_; }

private:
    XmlElement element_;
};

pugi::xml_node node(pugi::xml_node_struct* handle) { return pugi::xml_node(handle); }

pugi::xml_node addChild(pugi::xml_node_struct* parent, std::string_view name) {
    const pugi::xml_node child = node(parent).append_child(std::string(name).c_str());
    if (!child) fail(E_OUTOFMEMORY);
    return child;
}

void setType(pugi::xml_node element, std::string_view type) {
    pugi::xml_attribute attribute = element.attribute("xsi:type");
    if (!attribute) attribute = element.append_attribute("xsi:type");
    attribute.set_value(("vexa:" + std::string(type)).c_str());
}

template<class T, class Text>
void writeList(pugi::xml_node_struct* parent, std::string_view name, const char* item, std::span<const T> values,
               Text text) {
    pugi::xml_node list = addChild(parent, name);
    setType(list, std::string("ArrayOf") + item);
    for (const T& value : values) list.append_child(item).text().set(text(value).c_str());
}

template<class T, class Parse>
bool readList(pugi::xml_node_struct* parent, std::string_view name, std::vector<T>& values, Parse parse) {
    const pugi::xml_node list = node(parent).child(std::string(name).c_str());
    if (!list) return false;
    std::vector<T> read;
    for (const pugi::xml_node item : list.children())
        if (item.type() == pugi::node_element) read.push_back(parse(item.text().get()));
    values = std::move(read);
    return true;
}

}  // namespace

std::string namespaceOf(vexaQuorinVersion version) {
    std::string digits = std::to_string(version);
    if (digits.size() < 4) digits.insert(0, 4 - digits.size(), '0');
    return namespaceStart + digits;
}

bool XmlElement::option(std::string_view name) const { return threadOption(name); }

std::string XmlElement::typeName() const {
    const std::string_view type = node(node_).attribute("xsi:type").value();
    return std::string(type.substr(type.find(':') + 1));
}
void XmlElement::setTypeName(std::string_view type) { setType(node(node_), type); }

void XmlElement::set(std::string_view name, bool value) { addChild(node_, name).text().set(value ? "true" : "false"); }
void XmlElement::set(std::string_view name, int64_t value) {
    addChild(node_, name).text().set(numberText(value).c_str());
}
void XmlElement::set(std::string_view name, double value) {
    addChild(node_, name).text().set(numberText(value).c_str());
}
void XmlElement::set(std::string_view name, std::string_view text) {
    addChild(node_, name).text().set(std::string(text).c_str());
}
void XmlElement::set(std::string_view name, std::span<const double> numbers) {
    writeList(node_, name, "Double", numbers, [](double value) { return numberText(value); });
}
void XmlElement::set(std::string_view name, std::span<const int64_t> numbers) {
    writeList(node_, name, "Int", numbers, [](int64_t value) { return numberText(value); });
}
void XmlElement::set(std::string_view name, std::span<const std::string> texts) {
    writeList(node_, name, "String", texts, [](const std::string& text) -> const std::string& { return text; });
}
void XmlElement::set(std::string_view name, IUnknown* object) {
    if (!object) return;
    XmlElement member = add(name);
    if (queryAs<IXMLSerialize>(object) || !queryAs<IPersistStream>(object)) return member.setObject(object);
    // Objects without an XML form are stored as the bytes of their stream form.
    node(member.node_).text().set(base64(PackObject(object).list<uint8_t>()).c_str());
    member.setTypeName(packedType);
}
XmlElement XmlElement::add(std::string_view name) { return {addChild(node_, name).internal_object(), version_}; }

bool XmlElement::get(std::string_view name, std::string& text) const {
    const pugi::xml_node child = node(node_).child(std::string(name).c_str());
    if (!child) return false;
    text = child.text().get();
    return true;
}
bool XmlElement::get(std::string_view name, bool& value) const {
    std::string text;
    if (!get(name, text)) return false;
    if (text == "true" || text == "1") value = true;
    else if (text == "false" || text == "0") value = false;
    else fail(E_FAIL, "\"" + text + "\" is neither true nor false.");
    return true;
}
bool XmlElement::get(std::string_view name, int64_t& value) const {
    std::string text;
    return get(name, text) && (value = parseInteger(text), true);
}
bool XmlElement::get(std::string_view name, double& value) const {
    std::string text;
    return get(name, text) && (value = parseNumber(text), true);
}
bool XmlElement::get(std::string_view name, std::vector<double>& numbers) const {
    return readList(node_, name, numbers, [](const char* text) { return parseNumber(text); });
}
bool XmlElement::get(std::string_view name, std::vector<int64_t>& numbers) const {
    return readList(node_, name, numbers, [](const char* text) { return parseInteger(text); });
}
bool XmlElement::get(std::string_view name, std::vector<std::string>& texts) const {
    return readList(node_, name, texts, [](const char* text) { return std::string(text); });
}
bool XmlElement::get(std::string_view name, Ref<IUnknown>& object, std::string_view defaultType) const {
    const pugi::xml_node child = node(node_).child(std::string(name).c_str());
    if (!child) return false;
    object = XmlElement(child.internal_object(), version_).object(defaultType);
    return true;
}
std::vector<XmlElement> XmlElement::children(std::string_view name) const {
    std::vector<XmlElement> all;
    for (const pugi::xml_node child : node(node_).children())
        if (child.type() == pugi::node_element && (name.empty() || name == child.name()))
            all.emplace_back(child.internal_object(), version_);
    return all;
}

void XmlElement::setObject(IUnknown* object) {
    const auto form = queryAs<IXMLSerialize>(object);
    if (!form) fail(E_FAIL, "The object has no XML form.");
    const DepthGuard here;
    check(form->Serialize(make<XmlData>(*this).get()));
}

Ref<IUnknown> XmlElement::object(std::string_view defaultType) const {
    const std::string own = typeName();
    const std::string_view type = own.empty() ? defaultType : std::string_view(own);
    if (type.empty() && children().empty()) return nullptr;
    const DepthGuard here;
    if (type == packedType) return UnpackObject(Variant(fromBase64(node(node_).text().get())));
    const Ref<IXMLSerialize> object = newOfType(type).query<IXMLSerialize>();
    if (!object) fail(E_FAIL, "The type " + std::string(type) + " has no XML form.");
    check(object->Deserialize(make<XmlData>(*this).get()));
    return object;
}

std::string toXml(IUnknown* object, vexaQuorinVersion version) {
    pugi::xml_document document;
    pugi::xml_node root = document.append_child("Object");
    root.append_attribute("xmlns:xsi") = "http://www.w3.org/2001/XMLSchema-instance";
    root.append_attribute("xmlns:vexa") = namespaceOf(version).c_str();
    XmlElement element(root.internal_object(), version);
    element.setObject(object);
    if (const std::string type = element.typeName(); !type.empty()) root.set_name(type.c_str());
    return textOf(document, " ");
}

void readDocument(std::string_view text, const std::function<void(const XmlElement&)>& work) {
    pugi::xml_document document;
    const pugi::xml_parse_result result =
        document.load_buffer(text.data(), text.size(), pugi::parse_default | pugi::parse_ws_pcdata_single);
    if (!result) fail(E_FAIL, "The XML text can't be read: " + std::string(result.description()) + ".");
    const pugi::xml_node root = document.document_element();
    const std::string_view space = root.attribute("xmlns:vexa").value();
    vexaQuorinVersion version = currentDocumentVersion;
    if (space.starts_with(namespaceStart))
        version = static_cast<vexaQuorinVersion>(parseInteger(space.substr(sizeof namespaceStart - 1)));
    work(XmlElement(root.internal_object(), version));
}
Ref<IUnknown> fromXml(std::string_view text) {
    Ref<IUnknown> object;
    readDocument(text, [&](const XmlElement& root) { object = root.object(); });
    return object;
}

HRESULT ToXML(IUnknown* object, vexaQuorinVersion version, BSTR* text) {
    if (!object || !text) return E_POINTER;
    return guarded([&] { return give(text, toXml(object, version)); });
}
HRESULT FromXML(BSTR text, IUnknown** object) {
    if (!object) return E_POINTER;
    return guarded([&] { return give(object, fromXml(bstrToUtf8(text))); });
}

}  // namespace vexa
