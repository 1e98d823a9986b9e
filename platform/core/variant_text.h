// VARIANTs in XML and JSON. The type code is stored beside the value, so that it is read back with the same type.
#pragma once

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/depth.h"
#include "platform/core/json.h"

#include <cstring>
#include <span>

namespace vexa {

template<class Element> void storeText(Element& element, const char* name, const Variant& value) {
    const DepthGuard here;
    Element place = element.add(name);
    place.set("Kind", static_cast<int64_t>(value.type()));
    const auto kind = static_cast<VARTYPE>(value.type() & ~VT_ARRAY);
    const bool isReal = kind == VT_R4 || kind == VT_R8 || kind == VT_DATE;
    const bool isText = kind == VT_BSTR || kind == VT_UI8;  // these are written as text; numbers in texts are signed
    if (value.empty()) return;
    if (kind == VT_VARIANT)
        for (size_t i = 0; i < countOf(value.get()); ++i) storeText(place, "Items", elementOf(value.get(), i));
    else if (kind == VT_UNKNOWN && value.isArray())
        fail(E_FAIL, "An array of objects has no text form; use an Array object.");
    else if (kind == VT_UNKNOWN) {
        place.set("Object", value.object().get());
        if constexpr (std::is_same_v<Element, JsonElement>)
            if (const auto list = value.object<IJSONArraySerialize>().template query<IPersist>()) {
                Guid classId;  // lists don't name their type in JSON
                check(list->GetClassID(&classId));
                place.setTypeName(toText(classId));
            }
    } else if (isText && value.isArray()) {
        std::vector<std::string> texts;
        for (size_t i = 0; i < countOf(value.get()); ++i) texts.push_back(elementOf(value.get(), i).text());
        place.set("Texts", std::span<const std::string>(texts));
    } else if (isText) place.set("Text", std::string_view(value.text()));
    else if (value.isArray() && isReal) place.set("Numbers", std::span<const double>(value.list<double>()));
    else if (value.isArray()) place.set("Numbers", std::span<const int64_t>(value.list<int64_t>()));
    else if (isReal) place.set("Number", value.as<double>());
    else place.set("Number", value.as<int64_t>());
}

template<class Element> Variant textValue(const Element& place) {
    const DepthGuard here;
    int64_t code = VT_EMPTY;
    place.get("Kind", code);
    const auto type = static_cast<VARTYPE>(code), kind = static_cast<VARTYPE>(code & ~VT_ARRAY);
    const bool isReal = kind == VT_R4 || kind == VT_R8 || kind == VT_DATE;
    const auto arrayOf = [&](const auto& values) {
        SafeArray array(SafeArrayCreateVector(kind, 0, static_cast<uint32_t>(values.size())));
        if (!array) fail(E_FAIL, "The stored value is of an unknown type.");
        for (size_t i = 0; i < values.size(); ++i) {
            VARIANT item = Variant(values[i]).convertedTo(kind).detach();
            std::memcpy(static_cast<uint8_t*>(array.get()->data) + i * array.get()->elementSize, &item.i8,
                        array.get()->elementSize);
        }
        return Variant(std::move(array));
    };
    std::string text;
    double number = 0;
    int64_t integer = 0;
    Ref<IUnknown> object;
    std::vector<std::string> texts;
    std::vector<double> numbers;
    std::vector<int64_t> wholes;
    if (type == VT_EMPTY || type == VT_NULL) return {};
    if (kind == VT_VARIANT) {
        const std::vector<Element> items = place.children("Items");
        SafeArray array(SafeArrayCreateVector(VT_VARIANT, 0, static_cast<uint32_t>(items.size())));
        for (size_t i = 0; i < items.size(); ++i)
            static_cast<VARIANT*>(array.get()->data)[i] = textValue(items[i]).detach();
        return Variant(std::move(array));
    }
    if (kind == VT_UNKNOWN) return place.get("Object", object, place.typeName()), Variant(object);
    if (place.get("Texts", texts)) return arrayOf(texts);
    if (place.get("Text", text)) return Variant(text).convertedTo(type);
    if (type & VT_ARRAY)
        return isReal ? (place.get("Numbers", numbers), arrayOf(numbers))
                      : (place.get("Numbers", wholes), arrayOf(wholes));
    return isReal ? (place.get("Number", number), Variant(number).convertedTo(type))
                  : (place.get("Number", integer), Variant(integer).convertedTo(type));
}

template<class Element> bool loadText(const Element& element, const char* name, Variant& value) {
    const std::vector<Element> found = element.children(name);
    if (!found.empty()) value = textValue(found.front());
    return !found.empty();
}

}  // namespace vexa
